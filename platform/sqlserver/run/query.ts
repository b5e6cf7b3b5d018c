/** Reading statements and single values as plans: one prepared SQLite statement each. */
import { convertTo } from '../check/conversion.ts';
import { checkExpression } from '../check/expression.ts';
import { checkQuery, newScope } from '../check/query.ts';
import type { CheckedQuery } from '../check/scope.ts';
import type { CompileContext, ExecutionContext, LongRead, Plan, PlannedValue } from '../context.ts';
import type { Condition, Expression, ObjectName, Query, QueryBody, SelectItem } from '../tree/nodes.ts';
import { someNode } from '../tree/walk.ts';
import { SqlError, type ResultColumn, type SqlType, type StoredValue } from '../types.ts';
import { writeCounters } from './counters.ts';
import { reader } from './reader.ts';
import { planSelectInto } from './writing.ts';

/**
 * SELECT INTO is planned as a write. For the rest, the query is checked once and becomes either a
 * plan that answers rows or one that assigns variables.
 */
export function planQuery(query: Query, context: CompileContext): Plan {
  const into = intoOf(query.body);
  if (into) return planSelectInto(query, into, context);
  const scope = newScope(context);
  const checked = checkQuery(query, scope);
  // Taken out only after `checkQuery`, which fills the compilation while it walks the query.
  const { reads, exclusive, draws } = scope.compilation;
  const reading = checked.assigned
    ? assigning(query, checked, checked.assigned, context)
    : answering(checked, resultColumns(checked));
  // The later `run` replaces the one from `reading`, so a query that draws numbers also stores the
  // counters. `long` stays as it was.
  return { reads, writes: exclusive, ...reading, ...(draws && { run: drawing(reading.run) }) };
}

/**
 * The counters are written after the run has come back; if it throws, they aren't written here.
 */
function drawing<Result>(run: (context: ExecutionContext) => Result): (context: ExecutionContext) => Result {
  return (context) => {
    const result = run(context);
    writeCounters(context);
    return result;
  };
}

/**
 * In a union or the like only the leftmost SELECT can carry the INTO: for three joined queries
 * this goes left twice.
 */
function intoOf(body: QueryBody): ObjectName | null {
  return body.kind === 'select' ? body.into : intoOf(body.left);
}

/** A column that holds the bare NULL only is an INT. */
function resultColumns(checked: CheckedQuery): ResultColumn[] {
  return checked.columns.map(({ name, type, nullable, identity }) => ({
    name,
    type: type ?? { name: 'int' },
    nullable,
    ...(identity && { identity }),
  }));
}

/**
 * `run` reads here, `long` holds what a thread needs for the same text. Both end in `endReading`,
 * so the count comes out the same way.
 */
function answering({ sql }: CheckedQuery, columns: ResultColumn[]): Pick<Plan, 'run' | 'long'> {
  const read = reader(sql);
  return {
    run(context) {
      // All rows are fetched before the columns are announced, so a read that fails has sent
      // nothing yet.
      const rows = read(context);
      const { output } = context;
      output.columns(columns);
      for (const row of rows) output.row(row);
      endReading(context, rows.length);
    },
    long: { sql, columns, finish: endReading },
  };
}

function endReading(context: ExecutionContext, count: number): void {
  context.rowCount = BigInt(count);
  context.output.done(count);
}

// ── SELECT @x = … ────────────────────────────────────────────────────────────────────────────────────────────

/** Each row is assigned in turn, so the last one stays. Without a row the variables keep their values. */
function assigning(
  query: Query,
  checked: CheckedQuery,
  variables: string[],
  context: CompileContext,
): Pick<Plan, 'run' | 'long'> {
  const items = query.body.kind === 'select' ? query.body.items : [];
  // One row at a time can't be carried through a query on a table, as it runs as a single SQLite
  // statement. Only a SELECT without FROM can be split into its items.
  if (readsAssigned(items)) {
    if (checked.single && query.body.kind === 'select' && !query.body.from.length) {
      return { run: oneAfterTheOther(query, items, context) };
    }
    throw new SqlError(
      102,
      'A variable that SELECT assigns from a table may not stand in its own expressions: aggregate the rows instead.',
      15,
    );
  }
  const read = reader(checked.sql);
  // `last` is missing when no row was found, and then no variable is touched. Columns and
  // variables match by position.
  const finish: LongRead['finish'] = (running, count, last) => {
    variables.forEach((name, index) => {
      if (last) running.variables.get(name.toLowerCase())!.value = last[index]!;
    });
    endReading(running, count);
  };
  return {
    // `columns: null` in the long form tells the thread's reader to send nothing to the client and
    // to hand over just the count and the last row.
    run(running) {
      const rows = read(running);
      finish(running, rows.length, rows.at(-1));
    },
    long: { sql: checked.sql, columns: null, finish },
  };
}

function readsAssigned(items: SelectItem[]): boolean {
  const assigned = new Set<string>();
  return items.some((item) => {
    if (item.kind !== 'assign') return false;
    assigned.add(item.variable.toLowerCase());
    return someNode(
      item.expression,
      ({ kind, name }) => kind === 'variable' && assigned.has(String(name).toLowerCase()),
    );
  });
}

/** SELECT @a = 1, @b = @a + 1: later values see the earlier ones. */
function oneAfterTheOther(query: Query, items: SelectItem[], context: CompileContext): Plan['run'] {
  const steps = items.map((item) => {
    const body = { ...query.body, items: [item] } as QueryBody;
    const checked = checkQuery({ ...query, body }, newScope(context));
    return { name: checked.assigned![0]!.toLowerCase(), read: reader(checked.sql) };
  });
  return (running) => {
    let count = 0;
    for (const { name, read } of steps) {
      const [row] = read(running);
      if (row) running.variables.get(name)!.value = row[0]!;
      // The count is that of the last item, not a sum: 1 for a row, 0 when a WHERE lets none
      // through.
      count = row ? 1 : 0;
    }
    endReading(running, count);
  };
}

// ── values apart from a query ────────────────────────────────────────────────────────────────────────────────

export function planValue(expression: Expression, context: CompileContext, as?: SqlType): PlannedValue {
  const scope = newScope(context);
  const checked = checkExpression(expression, scope);
  const value = as ? convertTo(checked, as) : checked;
  const read = reader(`select ${value.sql}`);
  // A SELECT without FROM and WHERE gives exactly one row with one column, so both indexes exist.
  const only = (running: ExecutionContext): StoredValue => read(running)[0]![0]!;
  return {
    type: value.type ?? { name: 'int' },
    reads: scope.compilation.reads,
    value: scope.compilation.draws ? drawing(only) : only,
  };
}

/**
 * The condition is evaluated by SQLite as a selected value. Integers are read as bigint, hence
 * `1n`; both false and unknown, which is NULL, mean that it doesn't hold.
 */
export function planCondition(
  condition: Condition,
  context: CompileContext,
): { reads: Plan['reads']; holds(context: ExecutionContext): boolean } {
  const scope = newScope(context);
  const read = reader(`select ${scope.compilation.checks.condition(condition, scope)}`);
  return { reads: scope.compilation.reads, holds: (running) => read(running)[0]![0] === 1n };
}
