/** The values that a statement's text names: variables of the batch and what the server supplies itself. */
import { hostname } from 'node:os';
import { serverValues, variableKey } from '../check/variables.ts';
import type { ExecutionContext } from '../context.ts';
import type { StoredValue } from '../types.ts';

const computer = hostname();

let running: ExecutionContext | null = null;

/** The context whose statement SQLite is running now; statements never overlap. */
export function runningContext(): ExecutionContext {
  if (!running) throw new Error('no statement is running');
  return running;
}

/** Call it right before each run of a text made by the checks: functions in the text ask `runningContext`. */
export function bindings(context: ExecutionContext): Record<string, StoredValue> {
  running = context;
  const now = new Date();
  const values: Record<string, StoredValue> = {
    [keyOf(serverValues.utcNow)]: instant(now.getTime()),
    [keyOf(serverValues.now)]: instant(now.getTime() - now.getTimezoneOffset() * 60_000),
    [keyOf(serverValues.rowCount)]: context.rowCount,
    [keyOf(serverValues.transactionCount)]: BigInt(context.transactionCount),
    [keyOf(serverValues.serverName)]: computer,
    [keyOf(serverValues.database)]: context.database.name,
    [keyOf(serverValues.login)]: context.session.login,
  };
  for (const [name, variable] of context.variables) values[variableKey(name)] = variable.value;
  return values;
}

function keyOf(parameter: string): string {
  return parameter.slice(1);
}

function instant(milliseconds: number): string {
  return `${new Date(milliseconds).toISOString().replace('T', ' ').slice(0, -1)}0000`;
}
