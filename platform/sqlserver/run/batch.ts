/**
 * The flow of a batch. All its statements are compiled before the first runs; each becomes a step that takes its
 * locks and runs. A table that is missing stops the batch only where it is reached.
 */
import type { TableInfo } from '../check/catalogue.ts';
import { findObject } from '../check/names.ts';
import type {
  CompileContext,
  ExecutionContext,
  OpenDatabase,
  Plan,
  SessionState,
  Variable,
} from '../context.ts';
import { Cancelled } from '../locks.ts';
import { forsakeTables, type Waiting } from '../transactions.ts';
import { parseBatch } from '../tree/parse.ts';
import { someNode } from '../tree/walk.ts';
import type { ObjectName, Statement } from '../tree/nodes.ts';
import { SqlError, type Parameter, type SqlType, type StoredValue } from '../types.ts';
import { planCondition, planQuery, planValue } from './query.ts';
import { newRunning, type ContextParts, type Running } from './running.ts';
import { declareTable, describeTable, runSchema } from './schema.ts';
import { setOption } from './options.ts';
import { callProcedure } from './server/procedures.ts';
import { runServerStatement } from './server/statements.ts';
import { planWriting } from './writing.ts';
import { changedTables } from './writing/triggers.ts';

export type Step = (running: Running) => Waiting;

export interface CompiledBatch {
  steps: Step[];
  variables: { name: string; type: SqlType }[];
  version: number;
  /** May be run again by any session of this database while the schema stays. */
  kept: boolean;
  /** Its table variables. They are the batch's own, so it is taken out of the kept ones while it runs. */
  tables: TableInfo[];
}

/** After these the statement is undone and the batch goes on; any other error ends the batch. */
const endsStatementOnly: ReadonlySet<number> = new Set([
  220, 512, 515, 544, 545, 547, 2601, 2627, 2628, 8115, 8134, 1222,
]);
/** These take the whole transaction with them. */
const endsTransaction: ReadonlySet<number> = new Set([241, 242, 245, 248, 1205, 8114]);

const failedInTrigger = new WeakSet<Error>();

// ── compiling ────────────────────────────────────────────────────────────────────────────────────────────────

const keptBatches = new WeakMap<OpenDatabase, Map<string, CompiledBatch>>();
const mostKept = 3000;
const longestKept = 50_000;

const typeKey = ({ name, type }: Parameter): string =>
  `${name}:${type.name}${'length' in type ? type.length : ''}${'scale' in type ? `${type.precision},${type.scale}` : ''}`;

/**
 * The driver declares each text as long as it happens to be. Only what keeps the length needs it; for all other
 * batches a parameter of any length is the same.
 */
function ofAnyLength(parameter: Parameter): Parameter {
  const { type } = parameter;
  return type.name === 'nvarchar' && type.length !== 'max'
    ? { ...parameter, type: { ...type, length: 4000 } }
    : parameter;
}

function keepsLengths(statements: Statement[], parameters: Parameter[]): boolean {
  const texts = parameters.filter((one) => ofAnyLength(one) !== one).map((one) => one.name.toLowerCase());
  if (!texts.length) return false;
  return someNode(statements, (node) => {
    const { kind, name, variable, into } = node as {
      kind?: string;
      name?: unknown;
      variable?: string;
      into?: unknown;
    };
    if (kind === 'select') return Boolean(into);
    const assigned = kind === 'set-variable' ? name : kind === 'assign' ? variable : null;
    return typeof assigned === 'string' && texts.includes(assigned.toLowerCase());
  });
}

const keyOf = (text: string, parameters: Parameter[]): string =>
  `${text}\0${parameters.map(ofAnyLength).map(typeKey).join()}`;

const variableMap = (parameters: Parameter[]): Map<string, Variable> =>
  new Map(parameters.map((one) => [one.name.toLowerCase(), { ...one }]));

export function compileBatch(text: string, parameters: Parameter[], parts: ContextParts): CompiledBatch {
  const { database } = parts;
  const kept = keptBatches.get(database);
  const key = keyOf(text, parameters);
  const known = kept?.get(key);
  if (known?.version === database.catalogue.version) {
    if (known.tables.length) kept!.delete(key);
    return known;
  }
  if (known) forsakeBatch(key, database);
  const { statements } = parseBatch(text);
  const exact = keepsLengths(statements, parameters);
  const variables = variableMap(exact ? parameters : parameters.map(ofAnyLength));
  const compiled = compileStatements(statements, { ...parts, variables });
  // A #table means another table in each session.
  if (exact || text.length > longestKept || text.includes('#')) compiled.kept = false;
  if (compiled.kept && !compiled.tables.length) keepBatch(compiled, key, database);
  return compiled;
}

function keepBatch(compiled: CompiledBatch, key: string, database: OpenDatabase): void {
  let kept = keptBatches.get(database);
  if (!kept) keptBatches.set(database, (kept = new Map<string, CompiledBatch>()));
  if (kept.has(key)) forsakeBatch(key, database);
  if (kept.size >= mostKept) forsakeBatch(kept.keys().next().value!, database);
  kept.set(key, compiled);
}

function forsakeBatch(key: string, database: OpenDatabase): void {
  const kept = keptBatches.get(database)!;
  forsakeTables(database, kept.get(key)!.tables);
  kept.delete(key);
}

export function compileStatements(statements: Statement[], parts: ContextParts): CompiledBatch {
  let kept = true;
  const given = new Set(parts.variables.keys());
  const variables = new Map(parts.variables);
  const tables = new Map<string, TableInfo>();
  const compile = newRunning({
    ...parts,
    variables,
    tables,
    foreign: () => (kept = false),
  }).context;
  const version = parts.database.catalogue.version;
  const steps = statements.map((statement) => compileStatement(statement, compile));
  const declared = [...variables.values()].filter((variable) => !given.has(variable.name.toLowerCase()));
  return { steps, variables: declared, version, kept, tables: [...tables.values()] };
}

/** Compiles now, and again when the schema has changed before the statement is reached. */
function planned<T extends { reads: Plan['reads'] }>(
  compile: (context: CompileContext) => T,
  context: CompileContext,
): (running: Running) => Waiting<T> {
  const { catalogue } = context.database;
  let version = catalogue.version;
  let plan: T | null = null;
  try {
    plan = compile(context);
  } catch (error) {
    if (!(error instanceof SqlError && error.number === 208)) throw error;
  }
  return function* (running) {
    for (;;) {
      if (!plan || version !== catalogue.version) {
        version = catalogue.version;
        plan = compile(running.context);
      }
      yield* running.transactions.read(plan.reads, running.context.session.lockTimeout);
      if (version === catalogue.version) return plan;
    }
  };
}

function planStep(
  compile: (context: CompileContext) => Plan,
  context: CompileContext,
  target: ObjectName | null,
): Step {
  const ready = planned(compile, context);
  return function* (running) {
    const plan = yield* ready(running);
    if (!plan.writes) return plan.run(running.context);
    const { catalogue } = running.context.database;
    const { version } = catalogue;
    yield* writing(running, target, () => {
      (catalogue.version === version ? plan : compile(running.context)).run(running.context);
    });
  };
}

/** Inside a trigger the outer statement holds the turn and undoes everything. */
function* writing(running: Running, target: ObjectName | null, work: () => void): Waiting {
  const { context, transactions } = running;
  if (context.triggerLevel > 0) return work();
  const databases = [context.database];
  const named = target && target.parts.length === 3 && target.parts[0];
  const other = named ? context.findDatabase(named) : null;
  if (other && other !== context.database) databases.push(other);
  yield* transactions.write(databases, context.session.lockTimeout, work);
}

function schemaTarget(statement: Statement): ObjectName | null {
  if ('table' in statement) return statement.table;
  if ('names' in statement && typeof statement.names[0] === 'object') return statement.names[0];
  return 'name' in statement && typeof statement.name === 'object' ? statement.name : null;
}

/** Variables and table variables share their names. Answers the name as the maps keep it. */
function newVariable(context: CompileContext, name: string): string {
  const key = name.toLowerCase();
  if (!context.variables.has(key) && !context.tables.has(key)) return key;
  throw new SqlError(
    134,
    `The variable name '${name}' has already been declared. Variable names must be unique within a query batch or stored procedure.`,
    15,
  );
}

function requireVariable(context: CompileContext, name: string): Variable {
  const variable = context.variables.get(name.toLowerCase());
  if (!variable) throw new SqlError(137, `Must declare the scalar variable "${name}".`, 15);
  return variable;
}

function compileStatement(statement: Statement, context: CompileContext): Step {
  switch (statement.kind) {
    case 'select':
      return planStep((now) => planQuery(statement.query, now), context, null);
    case 'insert':
    case 'update':
    case 'delete':
    case 'merge':
      return planStep((now) => planWriting(statement, now), context, statement.target);

    case 'declare': {
      const steps = statement.variables.map(({ name, type, value }) => {
        context.variables.set(newVariable(context, name), { name, type, value: null });
        return value && assignment(context, name, type, value);
      });
      return function* (running) {
        for (const step of steps) if (step) yield* step(running);
      };
    }
    case 'set-variable': {
      const { type } = requireVariable(context, statement.name);
      return assignment(context, statement.name, type, statement.value);
    }
    case 'declare-table': {
      context.tables.set(newVariable(context, statement.name), describeTable(statement, context));
      return function* (running) {
        yield* writing(running, null, () => declareTable(statement, running.context));
      };
    }
    case 'set-option':
      return function* (running) {
        setOption(statement, running.context);
      };

    case 'if': {
      const condition = planned((now) => planCondition(statement.condition, now), context);
      const then = compileStatement(statement.then, context);
      const otherwise = statement.otherwise && compileStatement(statement.otherwise, context);
      return function* (running) {
        const ready = yield* condition(running);
        if (ready.holds(running.context)) yield* then(running);
        else if (otherwise) yield* otherwise(running);
      };
    }
    case 'block': {
      const steps = statement.statements.map((inner) => compileStatement(inner, context));
      return (running) => runSteps(steps, running);
    }
    case 'print': {
      const value = planned(
        (now) => planValue(statement.value, now, { name: 'nvarchar', length: 4000 }),
        context,
      );
      return function* (running) {
        const ready = yield* value(running);
        running.context.output.message(String(ready.value(running.context) ?? ' '));
      };
    }

    case 'exec-text': {
      const text = planned(
        (now) => planValue(statement.text, now, { name: 'nvarchar', length: 'max' }),
        context,
      );
      return function* (running) {
        const ready = yield* text(running);
        yield* runText(String(ready.value(running.context) ?? ''), [], running);
      };
    }
    case 'exec-procedure': {
      const given = statement.arguments.map((argument) => ({
        ...argument,
        ready: planned((now) => planValue(argument.value, now), context),
      }));
      const result = statement.result === null ? null : requireVariable(context, statement.result).name;
      return function* (running) {
        const values: Parameter[] = [];
        for (const { name, ready } of given) {
          const planned = yield* ready(running);
          values.push({ name: name ?? '', type: planned.type, value: planned.value(running.context) });
        }
        const returned = yield* callProcedure(statement.procedure, values, running);
        if (result !== null) {
          const variable = running.context.variables.get(result.toLowerCase())!;
          variable.value = BigInt(returned);
        }
      };
    }

    case 'create-database':
    case 'drop-database':
    case 'alter-database-access':
    case 'backup-database':
    case 'restore-database':
    case 'dbcc':
    case 'create-login':
    case 'alter-login':
    case 'add-role-member':
    case 'alter-authorization':
      return (running) => runServerStatement(statement, running);

    default: {
      const target = schemaTarget(statement);
      return (running) =>
        writing(running, target, () => {
          runSchema(statement, running.context);
          if ('events' in statement) checkTrigger(statement.table, statement.body, running);
        });
    }
  }
}

function assignment(
  context: CompileContext,
  name: string,
  type: SqlType,
  value: Parameters<typeof planValue>[0],
): Step {
  const ready = planned((now) => planValue(value, now, type), context);
  const key = name.toLowerCase();
  return function* (running) {
    const plan = yield* ready(running);
    running.context.variables.get(key)!.value = plan.value(running.context);
  };
}

// ── running ──────────────────────────────────────────────────────────────────────────────────────────────────

function* runSteps(steps: Step[], running: Running): Waiting {
  for (const step of steps) {
    try {
      yield* step(running);
    } catch (error) {
      if (running.context.triggerLevel > 0 || !goesOnAfter(error, running)) throw error;
      running.context.rowCount = 0n;
      running.context.output.error(error);
    }
  }
}

function goesOnAfter(error: unknown, { context }: Running): error is SqlError {
  return (
    error instanceof SqlError &&
    endsStatementOnly.has(error.number) &&
    !failedInTrigger.has(error) &&
    !context.session.options.has('XACT_ABORT')
  );
}

/** Whether an error that ended the batch ends the session's transaction too. */
export function takesTransaction(error: SqlError, options: ReadonlySet<string>): boolean {
  return endsTransaction.has(error.number) || failedInTrigger.has(error) || options.has('XACT_ABORT');
}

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
  const compiled = compileBatch(text, parameters, parts);
  const running = newRunning({ ...parts, variables: variablesOf(compiled, given.values()) });
  try {
    yield* runSteps(compiled.steps, running);
  } finally {
    if (compiled.tables.length) {
      if (compiled.kept) keepBatch(compiled, keyOf(text, parameters), parts.database);
      else forsakeTables(parts.database, compiled.tables);
    }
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

/** EXEC and sp_executesql: a batch of its own, whose SET options and temporary tables end with it. */
export function* runText(text: string, parameters: Parameter[], outer: Running): Waiting {
  const { context, server, owner, transactions } = outer;
  const session = { ...context.session, options: new Set(context.session.options) };
  const parts: ContextParts = {
    server,
    owner,
    transactions,
    session,
    database: context.database,
    output: context.output,
    variables: new Map(),
    tables: new Map(),
    changed: null,
    triggerLevel: context.triggerLevel,
    runBody,
  };
  const inner = yield* withOwnTables(session, context.database, () => runBatch(text, parameters, parts));
  context.rowCount = inner.rowCount;
}

function bodyParts(changed: ContextParts['changed'], outer: Running): ContextParts {
  const { context, server, owner, transactions } = outer;
  return {
    server,
    owner,
    transactions,
    session: { ...context.session, options: new Set(context.session.options) },
    database: context.database,
    output: context.output,
    variables: new Map(),
    tables: new Map(),
    changed,
    triggerLevel: context.triggerLevel + 1,
    runBody,
  };
}

/** A new trigger is compiled once, so that a wrong name in it is refused now and not at the next save. */
function checkTrigger(name: ObjectName, body: Statement[], running: Running): void {
  const table = findObject(name, running.context) as TableInfo;
  compileStatements(body, bodyParts(changedTables(table, running.context), running));
}

const compiledBodies = new WeakMap<TableInfo, Map<Statement[], CompiledBatch>>();

/** A trigger's statements, at once: the statement that fired it holds the write turn. */
export const runBody: ContextParts['runBody'] = (body, changed, _name, outer) => {
  const { context } = outer;
  const parts = bodyParts(changed, outer);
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
    if (error instanceof Error && !(error instanceof Cancelled)) failedInTrigger.add(error);
    throw error;
  }
};
