/** The values that a statement's text names: variables of the batch and what the server supplies itself. */
import { hostname } from 'node:os';
import { serverValues, variableKey } from '../check/variables.ts';
import type { ExecutionContext } from '../context.ts';
import type { StoredValue } from '../types.ts';

const computer = hostname();
const keyOf = (parameter: string): string => parameter.slice(1);
const utcNow = keyOf(serverValues.utcNow);
const localNow = keyOf(serverValues.now);
const rowCount = keyOf(serverValues.rowCount);
const transactionCount = keyOf(serverValues.transactionCount);
const serverName = keyOf(serverValues.serverName);
const database = keyOf(serverValues.database);
const login = keyOf(serverValues.login);

let running: ExecutionContext | null = null;

/** The context whose statement SQLite is running now; statements never overlap. */
export function runningContext(): ExecutionContext {
  if (!running) throw new Error('no statement is running');
  return running;
}

/** Call it right before each run of a text made by the checks: functions in the text ask `runningContext`. */
export function bindings(context: ExecutionContext): Record<string, StoredValue> {
  running = context;
  let moment: Date | null = null;
  const now = (): Date => (moment ??= new Date());
  // Few statements ask for the time, and writing it out is dear.
  const values: Record<string, StoredValue> = {
    get [utcNow]() {
      return instant(now().getTime());
    },
    get [localNow]() {
      return instant(now().getTime() - now().getTimezoneOffset() * 60_000);
    },
    [rowCount]: context.rowCount,
    [transactionCount]: BigInt(context.transactionCount),
    [serverName]: computer,
    [database]: context.database.name,
    [login]: context.session.login,
  };
  for (const [name, variable] of context.variables) values[variableKey(name)] = variable.value;
  return values;
}

function instant(milliseconds: number): string {
  return `${new Date(milliseconds).toISOString().replace('T', ' ').slice(0, -1)}0000`;
}
