/** Runs batches: the client's, texts inside them, and the bodies of triggers. */
import type { TableInfo } from '../check/catalogue.ts';
import type { ExecutionContext, OpenDatabase, SessionState, Variable } from '../context.ts';
import { forsakeTables, type Waiting } from '../transactions.ts';
import type { Statement } from '../tree/nodes.ts';
import { SqlError, type Parameter, type StoredValue } from '../types.ts';
import { compileStatements, type CompiledBatch } from './compile.ts';
import { compileBatch, giveBack, variableMap } from './kept-batches.ts';
import { innerParts, newRunning, type ContextParts, type Running } from './running.ts';
import { failInTrigger, runSteps } from './steps.ts';

/** The variables of one run: parameters with their values, declared ones still NULL. */
function variablesOf(compiled: CompiledBatch, parameters: Iterable<Variable>): Map<string, Variable> {
  const variables = new Map<string, Variable>();
  for (const { name, type, value } of parameters) variables.set(name.toLowerCase(), { name, type, value });
  for (const { name, type } of compiled.variables) {
    variables.set(name.toLowerCase(), { name, type, value: null as StoredValue });
  }
  return variables;
}

/** Compiles and runs a text in the session state of `parts`. Errors that end the batch are thrown. */
export function* runBatch(
  text: string,
  parameters: Parameter[],
  parts: ContextParts,
): Waiting<ExecutionContext> {
  const given = variableMap(parameters);
  const compiled = yield* parts.transactions.compiled(
    () => compileBatch(text, parameters, parts),
    parts.session.lockTimeout,
  );
  const running = newRunning({ ...parts, variables: variablesOf(compiled, given.values()) });
  try {
    yield* runSteps(compiled.steps, running);
  } finally {
    giveBack(compiled, text, parameters, parts.database);
  }
  return running.context;
}

/** Temporary tables that were made inside `work` end with it. */
export function* withOwnTables<T>(
  { temporary }: SessionState,
  database: OpenDatabase,
  work: () => Waiting<T>,
): Waiting<T> {
  const outer = new Set(temporary.values());
  try {
    return yield* work();
  } finally {
    const made = [...temporary].filter(([, table]) => !outer.has(table));
    for (const [name] of made) temporary.delete(name);
    if (made.length)
      forsakeTables(
        database,
        made.map(([, table]) => table),
      );
  }
}

/** EXEC: a batch of its own, whose SET options and temporary tables end with it. */
function* runText(text: string, outer: Running): Waiting {
  const parts = innerParts(outer, null);
  const inner = yield* withOwnTables(parts.session, parts.database, () => runBatch(text, [], parts));
  outer.context.rowCount = inner.rowCount;
}

const compiledBodies = new WeakMap<TableInfo, Map<Statement[], CompiledBatch>>();

/** A trigger's statements, at once: the statement that fired it holds the write turn. */
const runBody: ContextParts['runBody'] = (body, changed, outer) => {
  const { context } = outer;
  const parts = innerParts(outer, changed);
  try {
    let bodies = compiledBodies.get(changed.inserted);
    if (!bodies) compiledBodies.set(changed.inserted, (bodies = new Map<Statement[], CompiledBatch>()));
    let compiled = bodies.get(body);
    if (compiled?.version !== context.database.catalogue.version) {
      compiled = compileStatements(body, parts);
      if (compiled.kept) bodies.set(body, compiled);
    }
    const running = newRunning({ ...parts, variables: variablesOf(compiled, []) });
    const step = runSteps(compiled.steps, running).next();
    if (!step.done) throw new SqlError(1222, 'Lock request time out period exceeded.');
  } catch (error) {
    failInTrigger(error);
    throw error;
  }
};

/** What the statements of a batch may run inside it. */
export const insideBatches = { runText, runBody };
