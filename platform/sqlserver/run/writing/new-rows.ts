/** What a new row holds in the columns that its statement doesn't name. */
import { findColumn, sameName, type ColumnInfo, type TableInfo } from '../../check/catalogue.ts';
import { convertTo } from '../../check/conversion.ts';
import { checkExpression } from '../../check/expression.ts';
import { databaseOf } from '../../check/names.ts';
import { newScope } from '../../check/query.ts';
import { missingColumn } from '../../check/scope.ts';
import type { CompileContext, ExecutionContext } from '../../context.ts';
import { SqlError } from '../../types.ts';
import { nextIdentity, noteIdentity } from '../counters.ts';
import type { Row } from './effects.ts';

/** Texts for all columns of a table, given those of some by column id. Identity columns wait for `giveIdentities`. */
export function newRowSql(table: TableInfo, given: Map<number, string>, context: CompileContext): string[] {
  // Texts come out in the order of `table.columns`, so a value's place in the row equals its
  // column's place in the table. A column without a given text falls back to its default.
  return table.columns.map((column) => given.get(column.id) ?? defaultSql(table, column, context));
}

/**
 * Compiles the default anew in a fresh scope and converts it to the column's type. A column
 * without a default gets the text `null`, which is no error here: `insertRows` refuses nulls
 * later, after `giveIdentities` has had its turn.
 */
export function defaultSql(table: TableInfo, column: ColumnInfo, context: CompileContext): string {
  if (!column.default) return 'null';
  const value = checkExpression(column.default.value, newScope(context));
  return convertTo(value, column.type, { table: table.name, column: column.name }).sql;
}

export function identityColumn(table: TableInfo): ColumnInfo | undefined {
  return table.columns.find((column) => column.identity);
}

/** Columns of an INSERT list, each there and named once. */
export function namedColumns(table: TableInfo, names: string[]): ColumnInfo[] {
  // Positions are checked from left to right, so the first bad name decides which error is raised.
  return names.map((name, at) => {
    const column = findColumn(table, name);
    if (!column) throw missingColumn(name);
    // Looks only at earlier names: in (a, b, a) the third name meets the first and is refused,
    // while the first itself passes.
    if (names.some((other, before) => before < at && sameName(other, name))) throw namedTwice(name);
    return column;
  });
}

export function wrongColumnCount(): SqlError {
  return new SqlError(213, 'Column name or number of supplied values does not match table definition.');
}

export function namedTwice(name: string): SqlError {
  return new SqlError(
    264,
    `The column name '${name}' is specified more than once in the SET clause or column list of an INSERT. A column cannot be assigned more than one value in the same clause. Modify the clause to make sure that a column is updated only once. If this statement updates or inserts columns into a view, column aliasing can conceal the duplication in your code.`,
  );
}

/** Numbers the rows, or takes the numbers that the statement gives while IDENTITY_INSERT is on for the table. */
export function giveIdentities(
  table: TableInfo,
  rows: Row[],
  explicit: boolean,
  context: ExecutionContext,
): void {
  // Tables without an identity column leave here, whatever `explicit` says.
  const column = identityColumn(table);
  if (!column) return;
  const { catalogue, name } = databaseOf(table, context);
  // The session setting is compared as one lower-case text of database and table, so the case of
  // either name makes no difference.
  const isOn = context.session.identityInsert === `${name}.${table.name}`.toLowerCase();
  if (explicit && !isOn) {
    throw new SqlError(
      544,
      `Cannot insert explicit value for identity column in table '${table.name}' when IDENTITY_INSERT is set to OFF.`,
    );
  }
  // The setting obliges as well as permits: while it is on, a statement that leaves the column out
  // fails too.
  if (!explicit && isOn) {
    throw new SqlError(
      545,
      `Explicit value must be specified for identity column in table '${table.name}' either when IDENTITY_INSERT is set to ON or when a replication user is inserting into a NOT FOR REPLICATION identity column.`,
    );
  }
  // Rows hold their values in table column order, so this index serves for each row.
  const at = table.columns.indexOf(column);
  for (const row of rows) {
    // Changes the rows in place, so the arrays that the caller goes on to insert carry the
    // numbers. Given numbers are reported to the counter instead. A given null is passed over
    // here, because `BigInt(null)` would throw, and is left to the null check of `insertRows`.
    if (!explicit) row[at] = nextIdentity(table, catalogue);
    else if (row[at] !== null) noteIdentity(table, BigInt(row[at] as bigint), catalogue);
  }
}
