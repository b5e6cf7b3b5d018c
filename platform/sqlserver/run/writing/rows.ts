/**
 * Storing, changing and removing rows, as every writing statement does it: under NOT NULL, checks, unique keys,
 * foreign keys and cascades.
 */
import { columnById, quote, type ColumnInfo, type TableInfo } from '../../check/catalogue.ts';
import { tableSql } from '../../check/names.ts';
import type { CompileContext } from '../../context.ts';
import { checkRow, refuseNulls } from './checks.ts';
import { duplicateError, isDuplicate } from './duplicates.ts';
import { noteChange, valueIn, type Row, type RowChange, type Writing } from './effects.ts';
import { indexesToMeasure, refuseLongEntries } from './index-entries.ts';
import {
  checkParents,
  childrenOf,
  isReferredTo,
  keysOn,
  referencesTo,
  refuseChildren,
  refuseOrphans,
} from './references.ts';
import { readRow, writeChanges } from './stored-rows.ts';
import { tableStatement } from './prepared.ts';
import { triggersReadRows } from './trigger-rows.ts';

/**
 * Expects complete rows in table column order with identities already given. Each row is checked
 * just before it is stored, so an error in the third row comes when two are already in the table;
 * undoing them is not done here.
 */
export function insertRows(table: TableInfo, rows: Row[], writing: Writing): void {
  const { context } = writing;
  const insert = tableStatement(table, 'insert', context, () => {
    const names = table.columns.map((column) => quote(column.name)).join(', ');
    return `insert into ${tableSql(table, context)} (${names}) values (${table.columns.map(() => '?').join(', ')})`;
  });
  noteChange(table, writing);
  for (const row of rows) {
    refuseNulls(table, table.columns, row, 'INSERT', writing);
    checkRow(table, row, writing);
    refuseLongEntries(table, row);
    try {
      // The row is bound as it stands, so its order must be that of the column names in the
      // statement.
      insert.run(row);
    } catch (error) {
      // Only a violated unique key is translated, with the row's values at hand for the message.
      // Other errors pass through unchanged.
      throw isDuplicate(error) ? duplicateError(error, table, valueIn(table, row)) : error;
    }
  }
  // Waits until all rows are stored, because a row may refer to one further down in the same
  // statement.
  checkParents(table, table.foreignKeys, rows, writing);
  writing.effects.push({ table, event: 'insert', count: rows.length, inserted: rows, deleted: [] });
}

/** Whether a deletion must know the whole rows that it removes. */
export function deletionReadsRows(table: TableInfo, context: CompileContext): boolean {
  // Triggers need the old rows for their images, and references need the old key values to find
  // children.
  return triggersReadRows(table, 'delete') || isReferredTo(table, null, context);
}

/** SQLite empties a whole table at once. Only where nobody has to know its rows. */
export function deleteAllRows(table: TableInfo, writing: Writing): number {
  const { context } = writing;
  const remove = tableStatement(
    table,
    'delete all',
    context,
    () => `delete from ${tableSql(table, context)}`,
  );
  noteChange(table, writing);
  const count = remove.run().changes;
  // The effect has a true count but no rows. OUTPUT and references would therefore find nothing,
  // so a caller that needs either must use `deleteRows`.
  writing.effects.push({ table, event: 'delete', count, inserted: [], deleted: [] });
  return count;
}

/**
 * Removes the rows first and then deals with those that refer to them, calling itself for
 * cascades. Because removed rows can no longer be found as children, a cascade through a table
 * that refers to itself, or round a cycle, comes to an end.
 */
export function deleteRows(
  table: TableInfo,
  rows: { address: bigint; old: Row | null }[],
  writing: Writing,
): void {
  const { context } = writing;
  const remove = tableStatement(
    table,
    'delete',
    context,
    () => `delete from ${tableSql(table, context)} where _rowid_ = ?`,
  );
  noteChange(table, writing);
  for (const row of rows) remove.run(row.address);
  // Rows given without their old values count in the effect but leave no image.
  const deleted = rows.flatMap(({ old }) => (old ? [old] : []));
  writing.effects.push({ table, event: 'delete', count: rows.length, inserted: [], deleted });
  // Without old values there are no keys to look for, so references are passed over.
  // `deletionReadsRows` tells beforehand whether the values are needed.
  if (deleted.length === 0) return;

  for (const { table: child, key } of referencesTo(table, null, context)) {
    // Key values in the order of the foreign key's target columns. A key with a null in it has no
    // children and is dropped.
    const parents = deleted
      .map((row) => key.targetColumns.map((column) => valueIn(table, row)(column)))
      .filter((values) => !values.includes(null));
    if (key.onDelete === 'no action') {
      // Put off through `atEnd`, since another cascade of the same statement may still remove the
      // children that would be a conflict now.
      writing.atEnd.push(() => {
        if (childrenOf(child, key, parents, context).length) refuseChildren(table, child, key, writing);
      });
      continue;
    }
    const addresses = childrenOf(child, key, parents, context);
    if (addresses.length === 0) continue;
    // The children are read whole before they change, as the nested call needs their old values
    // for its own references and effects.
    const children = addresses.map((address) => ({ address, old: readRow(child, address, context) }));
    if (key.onDelete === 'cascade') deleteRows(child, children, writing);
    else {
      // Whatever is neither 'no action' nor 'cascade' sets the referring columns to null. It goes
      // through `updateRows`, so a NOT NULL column or a check can still refuse it.
      const columns = key.columns.map((id) => columnById(child, id));
      const values = columns.map(() => null);
      updateRows(
        child,
        columns,
        children.map((row) => ({ ...row, values })),
        writing,
      );
    }
  }
}

/** Whether an update of these columns must know the whole rows that it changes. */
export function updateReadsRows(table: TableInfo, columns: ColumnInfo[], context: CompileContext): boolean {
  // Checks, triggers and index lengths need the complete new row, while foreign keys and
  // references need key values that the update itself may not name. If none applies, `old` can
  // stay null.
  return (
    triggersReadRows(table, 'update') ||
    table.checks.some((check) => !check.disabled) ||
    indexesToMeasure(table).length > 0 ||
    keysOn(table, columns).length > 0 ||
    isReferredTo(table, columns, context)
  );
}

/**
 * Checks every row before the first is written, then writes them together, and looks at foreign
 * keys last, against the stored result. `values` of each change follows the order of `columns`,
 * not that of the table.
 */
export function updateRows(
  table: TableInfo,
  columns: ColumnInfo[],
  changes: RowChange[],
  writing: Writing,
): void {
  const { context } = writing;
  noteChange(table, writing);
  const places = columns.map((column) => table.columns.indexOf(column));
  const inserted: Row[] = [];
  const deleted: Row[] = [];
  for (const { old, values } of changes) {
    refuseNulls(table, columns, values, 'UPDATE', writing);
    // A change without its old row gets only the null check here, but `writeChanges` below still
    // stores it.
    if (!old) continue;
    // A copy, so that `old` remains the image from before. With columns (a, b, c), an update of c
    // to 9 turns [1, 2, 3] into [1, 2, 9]. Both lists grow together and stay paired by index.
    const next = [...old];
    places.forEach((place, at) => (next[place] = values[at]!));
    checkRow(table, next, writing);
    refuseLongEntries(table, next);
    inserted.push(next);
    deleted.push(old);
  }
  writeChanges(table, columns, changes, context);
  // Only keys that contain an updated column can have become invalid.
  checkParents(table, keysOn(table, columns), inserted, writing);
  for (const { table: child, key } of referencesTo(table, columns, context)) {
    // Keeps the old keys that really changed: setting 3 to 3 leaves nothing to verify.
    const left = deleted
      .filter((old, at) =>
        key.targetColumns.some((id) => valueIn(table, old)(id) !== valueIn(table, inserted[at]!)(id)),
      )
      .map((old) => key.targetColumns.map((id) => valueIn(table, old)(id)));
    // Judged at the end, when another row may have taken over the old key, which `refuseOrphans`
    // accepts.
    if (left.length) writing.atEnd.push(() => refuseOrphans(table, child, key, left, writing));
  }
  // The count comes from the changes, as the two lists are shorter when old rows were not given.
  writing.effects.push({ table, event: 'update', count: changes.length, inserted, deleted });
}
