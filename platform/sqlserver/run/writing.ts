/** Statements that write rows, as plans. */
import { checkQuery, newScope } from '../check/query.ts';
import { sameName, type TableInfo } from '../check/catalogue.ts';
import { databaseOf } from '../check/names.ts';
import type { CompileContext, ExecutionContext, Plan } from '../context.ts';
import type { Delete, Insert, Merge, ObjectName, Query, Update } from '../tree/nodes.ts';
import { SqlError, type ResultColumn } from '../types.ts';
import { noteIdentity } from './counters.ts';
import { columnTwice } from './schema/definition.ts';
import { createTableOf } from './schema/tables.ts';
import { reader } from './reader.ts';
import { finishWriting, startWriting, type Row } from './writing/effects.ts';
import { insertRows } from './writing/rows.ts';
import { endStatement } from './writing/statement.ts';
import { planInsert } from './writing/insert.ts';
import { planMerge } from './writing/merge.ts';
import { planDelete, planUpdate } from './writing/update.ts';

/**
 * Plans the statements that write rows: each kind of statement goes to its own planner, while
 * SELECT … INTO is planned here. Planning checks the query and its columns once and prepares a
 * reader; the work on data waits for the plan's `run`. There the rows are read, the table is made,
 * and a Writing passes through inserting, the checks left for the end and the closing step, in
 * that order.
 */
export function planWriting(statement: Insert | Update | Delete | Merge, context: CompileContext): Plan {
  switch (statement.kind) {
    case 'insert':
      return planInsert(statement, context);
    case 'update':
      return planUpdate(statement, context);
    case 'delete':
      return planDelete(statement, context);
    case 'merge':
      return planMerge(statement, context);
  }
}

/** SELECT … INTO makes a table of the query's columns and fills it. */
export function planSelectInto(query: Query, into: ObjectName, context: CompileContext): Plan {
  const scope = newScope(context);
  const checked = checkQuery(query, scope);
  // A column taken from one table alone numbers the new rows too.
  const isPlain =
    query.body.kind === 'select' && query.body.from.length === 1 && query.body.from[0]!.kind === 'table';
  // An untyped column becomes an int, and a column without a name ends the planning, so no table
  // is made for either mistake.
  const columns = checked.columns.map((column, at): ResultColumn => {
    const identity = isPlain && column.identity === true;
    if (column.name) {
      return { name: column.name, type: column.type ?? { name: 'int' }, nullable: column.nullable, identity };
    }
    throw new SqlError(
      1038,
      `An object or column name is missing or empty. For SELECT INTO statements, verify each column has a name. Column ${at + 1} has none.`,
      15,
    );
  });
  // Finds the first name that already stood further left: in a, b, a the third column finds place
  // 0, which is below 2.
  const twice = columns.find(({ name }, at) => columns.findIndex((other) => sameName(other.name, name)) < at);
  if (twice) throw columnTwice(twice.name, into.parts.at(-1)!);
  const read = reader(checked.sql);
  return {
    reads: scope.compilation.reads,
    writes: true,
    run(running) {
      // Reading comes before the table is made, so a query that fails here leaves no new table
      // behind.
      const rows = read(running);
      const table = createTableOf(columns, into, running);
      const writing = startWriting(running, 'INSERT');
      keepNumbers(table, rows, running);
      insertRows(table, rows, writing);
      // Checks that waited in `atEnd` can still throw here, before the statement is closed.
      finishWriting(writing);
      endStatement(writing, rows.length);
    },
  };
}

/** The new table goes on after the highest number that came with the rows. */
function keepNumbers(table: TableInfo, rows: Row[], context: ExecutionContext): void {
  // The result is -1 when no column carried an identity over, and then there is no counter to
  // move.
  const at = table.columns.findIndex((column) => column.identity);
  if (at < 0) return;
  const { catalogue } = databaseOf(table, context);
  for (const row of rows) noteIdentity(table, row[at] as bigint, catalogue);
}
