/**
 * Compiles the statements of a batch, all before the first one runs. A table that is missing stops the batch only
 * where it is reached.
 */
import type { TableInfo } from '../check/catalogue.ts';
import { findObject } from '../check/names.ts';
import { undeclaredVariable } from '../check/variables.ts';
import type { CompileContext, Variable } from '../context.ts';
import type { ObjectName, Statement } from '../tree/nodes.ts';
import { SqlError, type Parameter, type SqlType } from '../types.ts';
import { setOption } from './options.ts';
import { planCondition, planQuery, planValue } from './query.ts';
import { innerParts, newRunning, type ContextParts, type Running } from './running.ts';
import { declareTable, describeTable, runSchema } from './schema.ts';
import { callProcedure } from './server/procedures.ts';
import { runServerStatement } from './server/statements.ts';
import { planned, planStep, runSteps, writing, type Step } from './steps.ts';
import { planWriting } from './writing.ts';
import { changedTables } from './writing/triggers.ts';

/**
 * What can be run many times: the steps hold plans but no values of a run. Those live in the
 * `Running` handed to each step.
 */
export interface CompiledBatch {
  steps: Step[];
  /**
   * Declared variables without the parameters. Each run makes new ones from this list, all
   * starting as NULL.
   */
  variables: { name: string; type: SqlType }[];
  /**
   * The catalogue's version at compile time. Once the catalogue has moved on, the batch is
   * compiled anew instead of being used again.
   */
  version: number;
  /** May be run again by any session of this database while the schema stays. */
  kept: boolean;
  /** Its table variables. They are the batch's own, so it is taken out of the kept ones while it runs. */
  tables: TableInfo[];
}

/**
 * Walks the statements in order with one shared compile context, which collects variables and
 * table variables as they are declared. Nothing is executed here; the steps returned do that
 * later.
 */
export function compileStatements(statements: Statement[], parts: ContextParts): CompiledBatch {
  let kept = true;
  const given = new Set(parts.variables.keys());
  // A copy, so that the declarations of this batch do not end up in the caller's map.
  const variables = new Map(parts.variables);
  const tables = new Map<string, TableInfo>();
  const compile = newRunning({
    ...parts,
    variables,
    tables,
    // Planning calls this for what ties the plan to more than this database; `kept` is therefore
    // read after all statements are compiled.
    foreign: () => (kept = false),
  }).context;
  // Read before compiling: should the version move meanwhile, the batch counts as outdated rather
  // than as current.
  const version = parts.database.catalogue.version;
  const steps = statements.map((statement) => compileStatement(statement, compile));
  const declared = [...variables.values()].filter((variable) => !given.has(variable.name.toLowerCase()));
  return { steps, variables: declared, version, kept, tables: [...tables.values()] };
}

/**
 * The object that a schema statement is about. `table` is asked first, so a statement with both a
 * table and a name of its own, such as a trigger, answers its table. Names that are plain strings
 * do not count.
 */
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

/**
 * Variables enter the context in the order of the text, so one used above its DECLARE is refused
 * while compiling, before any statement has run.
 */
function requireVariable(context: CompileContext, name: string): Variable {
  const variable = context.variables.get(name.toLowerCase());
  if (!variable) throw undeclaredVariable(name);
  return variable;
}

/**
 * Turns one statement into a step, calling itself for the parts of IF and blocks. A step must take
 * variables and session from `running`: `context` belongs to compiling, while a kept batch runs
 * again with other values.
 */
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
      // The names of one DECLARE are known only after it.
      const steps = statement.variables.map(
        ({ name, type, value }) => value && assignment(context, name, type, value),
      );
      // Added one by one, so that a name repeated within the same DECLARE is refused too.
      for (const { name, type } of statement.variables) {
        context.variables.set(newVariable(context, name), { name, type, value: null });
      }
      // Without a first value there is nothing to do at run time, since the variable already
      // exists as NULL, even if its DECLARE stands in a branch that is skipped.
      return function* (running) {
        for (const step of steps) if (step) yield* step(running);
      };
    }
    case 'set-variable': {
      const { type } = requireVariable(context, statement.name);
      return assignment(context, statement.name, type, statement.value);
    }
    case 'declare-table': {
      // Described now, so that the statements after it can be compiled against its columns; the
      // step below makes the table when it is reached.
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
      // Both branches are compiled whichever one is taken later, so a variable declared in either
      // is known to everything after the IF.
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
      // A block has no scope of its own: it shares the context, and what it declares stays visible
      // after its end.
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
        // NULL is printed as a single space.
        running.context.output.message(String(ready.value(running.context) ?? ' '));
        running.context.rowCount = 0n;
      };
    }

    case 'exec-text': {
      const text = planned(
        (now) => planValue(statement.text, now, { name: 'nvarchar', length: 'max' }),
        context,
      );
      return function* (running) {
        const ready = yield* text(running);
        // The text runs as a batch without parameters, so it does not see the variables of this
        // one. `runText` brings its row count back.
        yield* running.parts.runText(String(ready.value(running.context) ?? ''), running);
      };
    }
    case 'exec-procedure': {
      const given = statement.arguments.map((argument) => ({
        ...argument,
        ready: planned((now) => planValue(argument.value, now), context),
      }));
      // Checked now, but kept by name: the variable found here is the compile context's, and each
      // run has its own.
      const result = statement.result === null ? null : requireVariable(context, statement.result).name;
      return function* (running) {
        // All arguments are worked out in their order before the call, each with the type its own
        // plan found.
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
    case 'allow-snapshots':
    case 'keep-database-settings':
    case 'backup-database':
    case 'restore-database':
    case 'dbcc':
    case 'create-login':
    case 'alter-login':
    case 'add-role-member':
    case 'alter-authorization':
      // Nothing is planned ahead for these; the statement is passed on as parsed once it is
      // reached.
      return (running) => runServerStatement(statement, running);

    default: {
      const target = schemaTarget(statement);
      return (running) =>
        writing(running, target, () => {
          runSchema(statement, running.context);
          // The check comes after the trigger is made but inside the same `writing`, so an error
          // in the body is thrown as part of the statement that creates it.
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
    running.context.rowCount = 1n;
  };
}

/** A new trigger is compiled once, so that a wrong name in it is refused now and not at the next save. */
function checkTrigger(name: ObjectName, body: Statement[], running: Running): void {
  const table = findObject(name, running.context) as TableInfo;
  // The result is dropped, as only the errors matter here. `changedTables` supplies the tables of
  // changed rows that the body may name; `runBody` compiles it again when the trigger fires.
  compileStatements(body, innerParts(running, changedTables(table, running.context)));
}
