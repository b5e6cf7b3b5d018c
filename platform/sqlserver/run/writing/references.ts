/** Foreign keys, from both sides: what a row refers to, and the rows that refer to it. */
import {
  columnById,
  quote,
  type ColumnInfo,
  type ForeignKeyInfo,
  type TableInfo,
} from '../../check/catalogue.ts';
import { databaseOf, tableSql } from '../../check/names.ts';
import type { CompileContext, ExecutionContext } from '../../context.ts';
import { SqlError, type StoredValue } from '../../types.ts';
import type { Row, Writing } from './effects.ts';
import { givenKey, storedKey } from './keys.ts';
import { tableStatement } from './prepared.ts';

/**
 * Ends the message of a conflict. The column is named only when the key has exactly one; a
 * composite key stops at the table.
 */
export function place(table: TableInfo, columns: number[], context: ExecutionContext): string {
  const column = columns.length === 1 ? `, column '${columnById(table, columns[0]!).name}'` : '';
  const database = databaseOf(table, context).name;
  return `The conflict occurred in database "${database}", table "${table.schema}.${table.name}"${column}.`;
}

/**
 * The marks stand in the order of `columns`, so values must be bound in that same order. Both
 * sides pass through the key functions, so that stored and given values are compared in the same
 * form.
 */
function match(table: TableInfo, columns: number[]): string {
  return columns
    .map((id) => columnById(table, id))
    .map((column) => `${storedKey(table, column)} = ${givenKey(column, '?')}`)
    .join(' and ');
}

/** Every value that refers to another table is there. */
export function checkParents(table: TableInfo, keys: ForeignKeyInfo[], rows: Row[], writing: Writing): void {
  const { context } = writing;
  for (const key of keys) {
    if (key.disabled) continue;
    // The target is looked up in the catalogue of the table's own database.
    const target = databaseOf(table, context).catalogue.byId(key.targetId) as TableInfo;
    // Positions in the row, in the order of the key's columns, which has to agree with the order
    // of `targetColumns` in the look-up.
    const places = key.columns.map((id) => table.columns.findIndex((column) => column.id === id));
    const lookup = tableStatement(
      table,
      `parent ${key.id}`,
      context,
      () => `select 1 from ${tableSql(target, context)} where ${match(target, key.targetColumns)}`,
    );
    // Holds the last key that was found, so a run of equal keys costs one look-up: 5, 5, 5, 7
    // takes two. It starts empty, and no value equals undefined, so the first key is looked up.
    let former: Row = [];
    for (const row of rows) {
      const values: StoredValue[] = places.map((at) => row[at]!);
      // A single null exempts the row, even when the key's other columns have values.
      if (values.includes(null) || values.every((value, at) => value === former[at])) continue;
      // The parent is sought in the stored table. Callers write their rows first, so a row can
      // refer to itself or to a later row of the same statement.
      if (!lookup.get(values)) {
        const kind = target.id === table.id ? 'FOREIGN KEY SAME TABLE' : 'FOREIGN KEY';
        throw new SqlError(
          547,
          `The ${writing.verb} statement conflicted with the ${kind} constraint "${key.name}". ${place(target, key.targetColumns, context)}`,
        );
      }
      former = values;
    }
  }
}

/** Above this number of keys one pass over the referring table is cheaper than a look-up for each. */
const fewKeys = 8;

/** Addresses of the rows of `child` that refer to one of the given keys. */
export function childrenOf(
  child: TableInfo,
  key: ForeignKeyInfo,
  parents: StoredValue[][],
  context: ExecutionContext,
): bigint[] {
  const from = tableSql(child, context);
  // Eight keys take eight look-ups, nine take the single pass below. An empty list ends here
  // without any query.
  if (parents.length <= fewKeys) {
    const lookup = tableStatement(
      child,
      `children ${key.id}`,
      context,
      () => `select _rowid_ from ${from} where ${match(child, key.columns)}`,
    );
    return parents.flatMap((values) => (lookup.all(values) as [bigint][]).map(([address]) => address));
  }
  const columns = key.columns.map((id) => columnById(child, id));
  const keys = columns.map((column) => storedKey(child, column));
  // Lets SQLite bring each wanted key into the form used for comparing, because the pass below
  // compares texts in JavaScript, outside any SQL comparison.
  const given = tableStatement(
    child,
    `key ${key.id}`,
    context,
    () => `select ${columns.map((column) => givenKey(column, '?')).join(', ')}`,
  );
  const wanted = new Set(parents.map((values) => keyText(given.get(values) as StoredValue[])));
  // Rows with a null in the key refer to nothing. They must stay out also because `keyText` would
  // turn null into the text 'null'.
  const all = tableStatement(
    child,
    `all children ${key.id}`,
    context,
    () =>
      `select ${keys.join(', ')}, _rowid_ from ${from} where ${columns.map((column) => `${quote(column.name)} is not null`).join(' and ')}`,
  );
  // The address is the last value of each row and is cut off before the key is compared.
  return (all.all() as StoredValue[][])
    .filter((row) => wanted.has(keyText(row.slice(0, -1))))
    .map((row) => row[row.length - 1] as bigint);
}

/**
 * One text for a whole key, fit for a Set, where arrays would be compared by identity. The
 * separator keeps ('a', 'bc') apart from ('ab', 'c'). Binary values become one character per byte,
 * so different bytes give different texts.
 */
function keyText(values: StoredValue[]): string {
  return values
    .map((value) => (value instanceof Uint8Array ? Buffer.from(value).toString('latin1') : String(value)))
    .join('\0');
}

export function isReferredTo(
  table: TableInfo,
  columns: ColumnInfo[] | null,
  context: CompileContext,
): boolean {
  return referencesTo(table, columns, context).length > 0;
}

/** Enabled foreign keys to the table; with columns only those to one of them. */
export function referencesTo(table: TableInfo, columns: ColumnInfo[] | null, context: CompileContext) {
  // For tables in tempdb no references are looked up, so their changes start no cascade and no
  // conflict from this side.
  if (table.database === 'tempdb') return [];
  return databaseOf(table, context)
    .catalogue.referencesTo(table.id)
    .filter(
      ({ key }) =>
        !key.disabled && (!columns || columns.some((column) => key.targetColumns.includes(column.id))),
    );
}

/**
 * Reports the conflict at the referring table and its columns, not at the row being removed. The
 * return type `never` tells callers that nothing runs after it.
 */
export function refuseChildren(
  table: TableInfo,
  child: TableInfo,
  key: ForeignKeyInfo,
  { context, verb }: Writing,
): never {
  const kind = child.id === table.id ? 'SAME TABLE REFERENCE' : 'REFERENCE';
  throw new SqlError(
    547,
    `The ${verb} statement conflicted with the ${kind} constraint "${key.name}". ${place(child, key.columns, context)}`,
  );
}

/**
 * Touching one column of a composite key is enough. Disabled keys are included and are skipped in
 * `checkParents`.
 */
export function keysOn(table: TableInfo, columns: ColumnInfo[]): ForeignKeyInfo[] {
  return table.foreignKeys.filter((key) => columns.some((column) => key.columns.includes(column.id)));
}

/** A key that another row has taken over since still serves those who refer to it. */
export function refuseOrphans(
  table: TableInfo,
  child: TableInfo,
  key: ForeignKeyInfo,
  left: StoredValue[][],
  writing: Writing,
): void {
  const { context } = writing;
  const lookup = tableStatement(
    table,
    `still there ${key.id}`,
    context,
    () => `select 1 from ${tableSql(table, context)} where ${match(table, key.targetColumns)}`,
  );
  // After n becomes n + 1 for keys 1, 2 and 3, `left` holds 1, 2 and 3, but 2 and 3 exist again.
  // Only 1 is gone, and only its children are a conflict.
  const gone = left.filter((values) => !lookup.get(values));
  if (childrenOf(child, key, gone, context).length) refuseChildren(table, child, key, writing);
}
