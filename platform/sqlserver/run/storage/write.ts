/** Writes the rows of one object into the catalogue tables of its database. */
import type Sqlite from 'better-sqlite3';
import {
  quote,
  type CatalogueObject,
  type IndexInfo,
  type Store,
  type TableInfo,
  type ViewInfo,
} from '../../check/catalogue.ts';

/**
 * Statements are kept for each connection by their final text, so every schema name gets its own.
 * The map is weak and doesn't keep a connection alive that is no longer used.
 */
const prepared = new WeakMap<Sqlite.Database, Map<string, Sqlite.Statement>>();

/** Runs one statement of this file; `@` before a table's name stands for the schema of the store. */
export function run(store: Store, sql: string, ...values: (number | bigint | string | null)[]): void {
  let statements = prepared.get(store.sqlite);
  if (!statements) prepared.set(store.sqlite, (statements = new Map<string, Sqlite.Statement>()));
  // Only an @ directly before a double quote is replaced: @"$objects" becomes the quoted schema, a
  // dot and "$objects". Values are bound apart from the text and stay untouched.
  const text = sql.replaceAll('@"', `${quote(store.schema)}."`);
  let statement = statements.get(text);
  if (!statement) statements.set(text, (statement = store.sqlite.prepare(text)));
  statement.run(...values);
}

/**
 * The key columns must go first, because they are found through the `$foreign_keys` rows that the
 * next statement deletes. `$counters` is left alone: `put` erases and rewrites an object whose
 * counter must survive, and `remove` deletes that row itself.
 */
export function eraseRows(id: number, store: Store): void {
  run(
    store,
    'delete from @"$foreign_key_columns" where key_id in (select id from @"$foreign_keys" where object = ?)',
    id,
  );
  run(store, 'delete from @"$foreign_keys" where object = ?', id);
  run(store, 'delete from @"$index_columns" where object = ?', id);
  run(store, 'delete from @"$indexes" where object = ?', id);
  run(store, 'delete from @"$columns" where object = ?', id);
  run(store, 'delete from @"$objects" where id = ?', id);
  run(store, 'delete from @"$objects" where parent = ?', id);
}

/**
 * Only inserts, so the rows of a former state must be erased before; otherwise the primary keys
 * collide. The caller's `put` does that for an id it already knows.
 */
export function writeRows(object: CatalogueObject, store: Store): void {
  // Adds one row to `$objects`, for the object itself or for a part of it. The values follow the
  // order of the table's columns, so a change there must be made here as well.
  const write = (
    id: number,
    name: string,
    type: string,
    parent: number,
    text: string | null,
    disabled = false,
    detail: string | null = null,
  ) =>
    run(
      store,
      'insert into @"$objects" values (?, ?, ?, ?, ?, ?, ?)',
      id,
      name,
      type,
      parent,
      text,
      disabled ? 1 : 0,
      detail,
    );

  if (object.kind === 'sequence') {
    const { type, start, increment, cached } = object;
    // JSON.stringify throws on a bigint, so start and increment go in as strings, and the reader
    // turns them back with BigInt.
    const detail = { type, start: String(start), increment: String(increment), cached };
    write(object.id, object.name, 'SO', 0, null, false, JSON.stringify(detail));
    return;
  }
  // Comes before the split because views and tables both have column rows.
  writeColumns(object, store);
  if (object.kind === 'view') {
    write(object.id, object.name, 'V', 0, object.text);
    return;
  }
  write(object.id, object.name, 'U', 0, null);
  for (const column of object.columns) {
    if (column.default) {
      // The default's row carries the id of its column in `detail`; the reader links the two the
      // other way, through `default_id` of the column.
      write(
        column.default.id,
        column.default.name,
        'D',
        object.id,
        column.default.text,
        false,
        String(column.id),
      );
    }
  }
  for (const check of object.checks) {
    write(check.id, check.name, 'C', object.id, check.text, check.disabled);
  }
  for (const trigger of object.triggers) {
    // The events are joined with single spaces, and the reader splits at the same character.
    write(trigger.id, trigger.name, 'TR', object.id, trigger.text, false, trigger.events.join(' '));
  }
  for (const index of object.indexes) writeIndex(object, index, store, write);
  for (const key of object.foreignKeys) {
    // A foreign key has two rows under one id: this one for its name and disabled flag, the next
    // for its tables and actions. The reader needs both.
    write(key.id, key.name, 'F', object.id, null, key.disabled);
    run(
      store,
      'insert into @"$foreign_keys" values (?, ?, ?, ?, ?)',
      key.id,
      object.id,
      key.targetId,
      key.onDelete,
      key.onUpdate,
    );
    // The two lists run in parallel. Columns 2, 3 with target columns 1, 4 give the rows (key, 1,
    // 2, 1) and (key, 2, 3, 4); positions start at 1 and restore the order on reading.
    key.columns.forEach((column, position) =>
      run(
        store,
        'insert into @"$foreign_key_columns" values (?, ?, ?, ?)',
        key.id,
        position + 1,
        column,
        key.targetColumns[position]!,
      ),
    );
  }
}

/**
 * Turns absent facts into values the reader knows: 'max' becomes -1, a type without length or
 * precision gets null there, no identity gives a null seed, and no default gives 0.
 */
function writeColumns(object: TableInfo | ViewInfo, store: Store): void {
  for (const column of object.columns) {
    const type = column.type;
    run(
      store,
      'insert into @"$columns" values (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)',
      object.id,
      column.id,
      column.name,
      type.name,
      'length' in type ? (type.length === 'max' ? -1 : type.length) : null,
      'precision' in type ? type.precision : null,
      'scale' in type ? type.scale : null,
      column.nullable ? 1 : 0,
      column.identity?.seed ?? null,
      column.identity?.increment ?? null,
      column.default?.id ?? 0,
    );
  }
}

function writeIndex(
  table: TableInfo,
  index: IndexInfo,
  store: Store,
  write: (id: number, name: string, type: string, parent: number, text: string | null) => void,
): void {
  // Only an index that stands for a constraint gets an `$objects` row, under the constraint's id.
  // A plain index is known by table and index id alone.
  if (index.constraintId !== 0) {
    write(index.constraintId, index.name, index.kind === 'primary-key' ? 'PK' : 'UQ', table.id, null);
  }
  run(
    store,
    'insert into @"$indexes" values (?, ?, ?, ?, ?, ?, ?, ?, ?)',
    table.id,
    index.id,
    index.name,
    index.kind,
    index.constraintId,
    index.unique ? 1 : 0,
    index.clustered ? 1 : 0,
    index.rowAddress ? 1 : 0,
    index.filterText,
  );
  // Included columns follow the key columns in one list, so that positions stay unique within the
  // index, as the primary key of `$index_columns` demands. Two key columns and one included column
  // get positions 1, 2 and 3.
  const columns = [
    ...index.columns.map(({ column, descending }) => ({ column, descending, included: false })),
    ...index.include.map((column) => ({ column, descending: false, included: true })),
  ];
  columns.forEach(({ column, descending, included }, position) =>
    run(
      store,
      'insert into @"$index_columns" values (?, ?, ?, ?, ?, ?)',
      table.id,
      index.id,
      position + 1,
      column,
      descending ? 1 : 0,
      included ? 1 : 0,
    ),
  );
}
