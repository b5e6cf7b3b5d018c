/** Reading and changing stored rows by their address. */
import { quote, type ColumnInfo, type TableInfo } from '../../check/catalogue.ts';
import { tableSql } from '../../check/names.ts';
import type { ExecutionContext } from '../../context.ts';
import type { StoredValue } from '../../types.ts';
import { duplicateError, isDuplicate } from './duplicates.ts';
import { valueIn, type Row, type RowChange } from './effects.ts';
import { tableStatement } from './prepared.ts';

/**
 * Gives the values in table column order, as a `Row` has to be.
 */
export function readRow(table: TableInfo, address: bigint, context: ExecutionContext): Row {
  const read = tableStatement(table, 'read', context, () => {
    const names = table.columns.map((column) => quote(column.name)).join(', ');
    return `select ${names} from ${tableSql(table, context)} where _rowid_ = ?`;
  });
  return read.get(address) as Row;
}

/**
 * Writes the new values by address. Each change is tried as a plain update first; only when
 * several rows exchange unique keys among themselves are they taken out and put back.
 */
export function writeChanges(
  table: TableInfo,
  columns: ColumnInfo[],
  changes: RowChange[],
  context: ExecutionContext,
): void {
  const { sqlite } = context.database;
  // The name contains the column ids in their order, since that order fixes the meaning of the
  // marks: columns 2 and 5 give 'update 2,5', and 5 and 2 another statement.
  const update = tableStatement(table, `update ${columns.map((column) => column.id).join()}`, context, () => {
    const set = columns.map((column) => `${quote(column.name)} = ?`).join(', ');
    return `update ${tableSql(table, context)} set ${set} where _rowid_ = ?`;
  });
  const isKey = table.indexes.some(
    (index) => index.unique && index.columns.some(({ column }) => columns.some((each) => each.id === column)),
  );
  // A single row cannot collide with another row of the same update, and without a unique key
  // there is no collision at all. A duplicate is then final and is reported at once.
  if (!isKey || changes.length < 2) {
    for (const { address, values } of changes) {
      try {
        update.run(...values, address);
      } catch (error) {
        throw isDuplicate(error)
          ? duplicateError(error, table, changedValue(table, columns, values, address, context))
          : error;
      }
    }
    return;
  }
  // SQLite compares keys row by row, so that n + 1 meets the next row's n. SQL Server looks at the end only.
  sqlite.exec('savepoint keys');
  try {
    for (const { address, values } of changes) update.run(...values, address);
  } catch (error) {
    if (!isDuplicate(error)) throw error;
    // Undoes the updates that went through before the collision, so that `replaceRows` reads the
    // old rows. With keys 1 and 2 raised by one, the first update already meets the stored 2.
    sqlite.exec('rollback to keys');
    replaceRows(table, columns, changes, context);
  } finally {
    // Rolling back to a savepoint leaves it open, so it has to be released on this path as well.
    sqlite.exec('release keys');
  }
}

function changedValue(
  table: TableInfo,
  columns: ColumnInfo[],
  values: StoredValue[],
  address: bigint,
  context: ExecutionContext,
): (column: number) => StoredValue {
  // Looks up a value for the duplicate message: a changed column answers from the new values, any
  // other from the stored row, which is read only when asked for.
  return (id) => {
    const at = columns.findIndex((column) => column.id === id);
    return at >= 0 ? values[at]! : valueIn(table, readRow(table, address, context))(id);
  };
}

/** Takes all changed rows out and puts them back with their new values. */
function replaceRows(
  table: TableInfo,
  columns: ColumnInfo[],
  changes: RowChange[],
  context: ExecutionContext,
): void {
  // Decides whether the address is bound separately. Without such an index it goes in as a last
  // value for `_rowid_`, so the row returns to its old address: columns a and b then need three
  // marks.
  const hasAddress = table.indexes.some((index) => index.rowAddress);
  const names = table.columns.map((column) => quote(column.name));
  const insert = tableStatement(
    table,
    'put back',
    context,
    () =>
      `insert into ${tableSql(table, context)} (${[...names, ...(hasAddress ? [] : ['_rowid_'])].join(', ')}) ` +
      `values (${[...names, ...(hasAddress ? [] : [''])].map(() => '?').join(', ')})`,
  );
  // Shares its name, and so the kept statement, with `deleteRows`. The two texts have to stay the
  // same, because whichever is prepared first serves both.
  const remove = tableStatement(
    table,
    'delete',
    context,
    () => `delete from ${tableSql(table, context)} where _rowid_ = ?`,
  );
  // All rows are read and completed before the first is removed, since the update names only some
  // of their columns.
  const rows = changes.map(({ address, values }) => {
    const row = [...readRow(table, address, context)];
    columns.forEach((column, at) => (row[table.columns.indexOf(column)] = values[at]!));
    return { address, row };
  });
  // Every old key leaves before the first new one arrives. A duplicate met below is therefore a
  // real one, either with an untouched row or between two of the new rows.
  for (const { address } of rows) remove.run(address);
  for (const { address, row } of rows) {
    try {
      insert.run(hasAddress ? row : [...row, address]);
    } catch (error) {
      throw isDuplicate(error) ? duplicateError(error, table, valueIn(table, row)) : error;
    }
  }
}
