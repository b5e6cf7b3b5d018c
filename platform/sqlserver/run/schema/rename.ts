/** sp_rename: tables, columns, indexes, constraints, triggers, views and sequences. */
import { findColumn, quote, sameName, type CatalogueObject, type TableInfo } from '../../check/catalogue.ts';
import { nameParts, refuseOwnName, tableSql } from '../../check/names.ts';
import type { ExecutionContext } from '../../context.ts';
import { SqlError } from '../../types.ts';
import { checkInfo, defaultInfo, indexInfo, triggerInfo, viewInfo } from '../storage/records.ts';
import { mentions } from './dependents.ts';
import { storeOf } from './tables.ts';

/** `type` is COLUMN, INDEX, OBJECT or null, which means any object. */
export function renameObject(
  name: string,
  newName: string,
  type: string | null,
  context: ExecutionContext,
): void {
  // Refuses an unsuitable new name before SQLite or any record has been changed.
  refuseOwnName(newName);
  const parts = nameParts(name);
  const kind = type?.toUpperCase() ?? 'OBJECT';
  // For an object only the last part of the name counts, so 'dbo.orders' looks for orders; a
  // column or index needs its table in front. Both helpers return the changed record without
  // storing it, or null when nothing matches. An unknown type also ends in null, and so in error
  // 15225.
  const changed =
    kind === 'OBJECT'
      ? renamed(parts[parts.length - 1]!, newName, context)
      : renamedPart(parts, newName, kind, context);
  if (!changed) {
    throw new SqlError(
      15225,
      `No item by the name of '${name}' could be found in the current database '${context.database.name}', given that @itemtype was input as '(${type ?? 'null'})'.`,
      11,
    );
  }
  const { catalogue } = context.database;
  // Both names are marked, the old and the new. The old one has to be read through the id before
  // put replaces the record. When only a part of a table was renamed, the two are the same.
  context.markChanged(context.database, catalogue.byId(changed.id)!.name);
  catalogue.put(changed, storeOf(context.database, context));
  context.markChanged(context.database, changed.name);
}

function inUse(name: string, kind: string): SqlError {
  return new SqlError(
    15335,
    `Error: The new name '${name}' is already in use as a ${kind} name and would cause a duplicate that is not permitted.`,
    11,
  );
}

function renamed(name: string, newName: string, context: ExecutionContext): CatalogueObject | null {
  const { catalogue, sqlite } = context.database;
  // A name may be changed to another spelling of itself, which would otherwise count as taken by
  // the very object being renamed.
  if (catalogue.isTaken(newName) && !sameName(name, newName)) throw inUse(newName, 'object');
  const object = catalogue.find(name);
  if (object?.kind === 'table') {
    // The stored table is renamed along with the record, and storedAs follows it; otherwise later
    // SQL would look for a table that is gone. Its indexes need nothing, as their SQLite names are
    // made of ids.
    sqlite.exec(`alter table ${tableSql(object, context)} rename to ${quote(newName)}`);
    return { ...object, name: newName, storedAs: newName };
  }
  if (object?.kind === 'view') return viewInfo({ ...object, name: newName });
  if (object) return { ...object, name: newName };
  // No object has this name, so it may be that of a constraint or trigger, which live inside the
  // records of tables. The first table that has one is the one changed.
  const tables = catalogue.objects().filter((each): each is TableInfo => each.kind === 'table');
  for (const table of tables) {
    const changed = withRenamed(table, name, newName);
    if (changed) return changed;
  }
  return null;
}

/** The table with one of its constraints or triggers called differently, or null when it has none of that name. */
function withRenamed(table: TableInfo, name: string, newName: string): TableInfo | null {
  // The kinds are tried in turn and the first match ends the search. Only the record changes here,
  // with ids kept; no SQL is run.
  const isIt = (each: { name: string }) => sameName(each.name, name);
  if (table.checks.some(isIt)) {
    const checks = table.checks.map((each) =>
      isIt(each) ? checkInfo(each.id, newName, each.text, each.disabled) : each,
    );
    return { ...table, checks };
  }
  if (table.foreignKeys.some(isIt)) {
    const foreignKeys = table.foreignKeys.map((each) => (isIt(each) ? { ...each, name: newName } : each));
    return { ...table, foreignKeys };
  }
  if (table.triggers.some(isIt)) {
    const triggers = table.triggers.map((each) =>
      isIt(each) ? triggerInfo(each.id, newName, each.events, each.text) : each,
    );
    return { ...table, triggers };
  }
  // Indexes without a constraint are passed over: those are reached only with the type INDEX and
  // the table's name.
  if (table.indexes.some((index) => index.constraintId !== 0 && isIt(index))) {
    return withRenamedIndex(table, name, newName);
  }
  // A default is a named constraint too, but is kept with its column.
  if (table.columns.some((column) => column.default && isIt(column.default))) {
    const columns = table.columns.map((column) =>
      column.default && isIt(column.default)
        ? { ...column, default: defaultInfo(column.default.id, newName, column.default.text) }
        : column,
    );
    return { ...table, columns };
  }
  return null;
}

function withRenamedIndex(table: TableInfo, name: string, newName: string): TableInfo {
  const indexes = table.indexes.map((index) =>
    sameName(index.name, name) ? indexInfo({ ...index, name: newName }) : index,
  );
  return { ...table, indexes };
}

/** `table.column` or `table.index`. */
function renamedPart(
  parts: string[],
  newName: string,
  kind: string,
  context: ExecutionContext,
): TableInfo | null {
  const last = parts[parts.length - 1]!;
  // Without a table in front there is nowhere to look, so a bare 'price' gives null.
  const table = parts.length > 1 ? context.database.catalogue.find(parts[parts.length - 2]!) : null;
  if (table?.kind !== 'table') return null;
  if (kind === 'INDEX') {
    if (!table.indexes.some((index) => sameName(index.name, last))) return null;
    // Tested within the one table, as index names need not differ between tables.
    if (table.indexes.some((index) => sameName(index.name, newName))) throw inUse(newName, 'INDEX');
    return withRenamedIndex(table, last, newName);
  }
  const column = findColumn(table, last);
  if (!column || kind !== 'COLUMN') return null;
  const other = findColumn(table, newName);
  // Finding the column itself under the new name is no conflict, so its spelling can be changed.
  if (other && other !== column) throw inUse(newName, 'COLUMN');
  // Check conditions and index filters are kept as text that names columns, and would still say
  // the old name afterwards. Index keys hold column ids and need no such test.
  const holders = [
    ...table.checks.map((check) => check.condition),
    ...table.indexes.map((index) => index.filter),
  ];
  if (holders.some((holder) => mentions(holder, column))) {
    throw new SqlError(
      15336,
      `Object '${parts.join('.')}' cannot be renamed because the object participates in enforced dependencies.`,
    );
  }
  context.database.sqlite.exec(
    `alter table ${tableSql(table, context)} rename column ${quote(column.name)} to ${quote(newName)}`,
  );
  const columns = table.columns.map((each) => (each === column ? { ...column, name: newName } : each));
  return { ...table, columns };
}
