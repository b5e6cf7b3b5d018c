/** ALTER TABLE … DROP: columns and constraints. */
import { findColumn, quote, sameName, type TableInfo } from '../../check/catalogue.ts';
import { databaseOf, tableSql } from '../../check/names.ts';
import type { ExecutionContext } from '../../context.ts';
import type { AlterTableAction } from '../../tree/nodes.ts';
import { SqlError } from '../../types.ts';
import { replaceColumn } from './definition.ts';
import { dependentsOf, refuseDependents } from './dependents.ts';
import { keepTable } from './indexes.ts';
import { createTable, dropIndex, dropKeyColumn } from './physical.ts';

type Action = Extract<AlterTableAction, { kind: 'drop' }>;

/**
 * Each item works on the table as the one before left it, so dropping a constraint and then its
 * column in one statement works, while the other order is refused. Storage changes along the way;
 * the catalogue is written once at the end.
 */
export function dropParts(before: TableInfo, action: Action, context: ExecutionContext): void {
  let table = before;
  for (const item of action.items) {
    table = item.kind === 'column' ? dropColumn(table, item, context) : dropConstraint(table, item, context);
  }
  keepTable(table, context);
}

type Dropped = Action['items'][number];

function dropColumn(table: TableInfo, item: Dropped, context: ExecutionContext): TableInfo {
  const column = findColumn(table, item.name);
  if (!column) {
    if (item.ifExists) return table;
    throw new SqlError(
      4924,
      `ALTER TABLE DROP COLUMN failed because column '${item.name}' does not exist in table '${table.name}'.`,
    );
  }
  // All refusals come before the first change to the stored table. A default blocks the drop too
  // and must be dropped before its column.
  const dependents = dependentsOf(table, column, context);
  if (column.default) dependents.push(`The object '${column.default.name}'`);
  refuseDependents('DROP COLUMN', column, dependents);
  if (table.columns.length === 1) {
    throw new SqlError(
      4923,
      `ALTER TABLE DROP COLUMN failed because '${column.name}' is the only data column in table '${table.name}'. A table must have at least one data column.`,
    );
  }
  // The column's key column, if it has one, goes first, while the record that describes it is
  // still at hand.
  dropKeyColumn(table, column, context);
  context.database.sqlite.exec(`alter table ${tableSql(table, context)} drop column ${quote(column.name)}`);
  // Compares records, not names, so `column` must come from this very `table`.
  return { ...table, columns: table.columns.filter((each) => each !== column) };
}

/**
 * Looks through keys, checks, foreign keys and defaults in that order. Only keys have something in
 * storage to remove; for the others a changed record is enough.
 */
function dropConstraint(table: TableInfo, item: Dropped, context: ExecutionContext): TableInfo {
  const isIt = (each: { name: string }) => sameName(each.name, item.name);
  // A plain index has constraint id 0 and is passed over, so it can't be dropped as a constraint.
  const index = table.indexes.find((each) => each.constraintId !== 0 && isIt(each));
  if (index) {
    // A key can't go while a foreign key rests on its columns. Their order doesn't matter, just as
    // foreignKey accepts a unique index with its columns in another order.
    const reference = databaseOf(table, context)
      .catalogue.referencesTo(table.id)
      .find(({ key }) =>
        sameColumns(
          key.targetColumns,
          index.columns.map((each) => each.column),
        ),
      );
    if (reference) {
      throw new SqlError(3727, 'Could not drop constraint. See previous errors.', 16, [
        new SqlError(
          3725,
          `The constraint '${index.name}' is being referenced by table '${reference.table.name}', foreign key constraint '${reference.key.name}'.`,
        ),
      ]);
    }
    // The index leaves the record first, so that freeAddress builds the new table from a
    // description without the key.
    const changed = { ...table, indexes: table.indexes.filter((each) => each !== index) };
    if (index.rowAddress) freeAddress(changed, context);
    else dropIndex(table, index, context);
    return changed;
  }
  const check = table.checks.find(isIt);
  if (check) return { ...table, checks: table.checks.filter((each) => each !== check) };
  const key = table.foreignKeys.find(isIt);
  if (key) return { ...table, foreignKeys: table.foreignKeys.filter((each) => each !== key) };
  const column = table.columns.find((each) => each.default && isIt(each.default));
  if (column) return replaceColumn(table, { ...column, default: null });
  if (item.ifExists) return table;
  throw new SqlError(3727, 'Could not drop constraint. See previous errors.', 16, [
    new SqlError(3728, `'${item.name}' is not a constraint.`),
  ]);
}

function sameColumns(a: number[], b: number[]): boolean {
  return a.length === b.length && a.every((column) => b.includes(column));
}

/** SQLite keeps its row address unique for good, so a table whose key goes is written anew without one. */
function freeAddress(table: TableInfo, context: ExecutionContext): void {
  const { sqlite } = context.database;
  // The same table under its temporary name, so that tableSql can address the old rows once the
  // new table has taken the usual name.
  const former = { ...table, storedAs: `${table.storedAs} before` };
  // In SQLite, indexes follow a renamed table and keep their names, so they would still occupy
  // those names when the table is made again.
  for (const index of table.indexes) dropIndex(table, index, context);
  sqlite.exec(`alter table ${tableSql(table, context)} rename to ${quote(former.storedAs)}`);
  createTable(table, context);
  // Columns are listed by name on both sides, so the copy doesn't depend on their order in either
  // table.
  const names = table.columns.map((column) => quote(column.name)).join(', ');
  sqlite.exec(
    `insert into ${tableSql(table, context)} (${names}) select ${names} from ${tableSql(former, context)}`,
  );
  // The old table goes only after its rows have been copied.
  sqlite.exec(`drop table ${tableSql(former, context)}`);
}
