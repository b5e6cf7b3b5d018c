/**
 * The catalogue tables inside each database's SQLite file, and the copy of them in memory. The tables of the users
 * are plain SQLite tables of bare columns; all else that SQL Server knows of them stands here. The catalogue views
 * (sys.columns …) read these tables too, so `put` and `remove` write them in the transaction of the change.
 */
import type Sqlite from 'better-sqlite3';
import {
  quote,
  type Catalogue,
  type CatalogueObject,
  type CheckInfo,
  type ColumnInfo,
  type DefaultInfo,
  type ForeignKeyInfo,
  type IndexInfo,
  type SequenceInfo,
  type Store,
  type TableInfo,
  type TriggerInfo,
  type ViewInfo,
} from '../check/catalogue.ts';
import { registerCounters } from './counters.ts';
import { parseCondition, parseExpression, parseTriggerBody, parseViewQuery } from './stored-texts.ts';
import type { ReferentialAction } from '../tree/nodes.ts';
import type { SqlType } from '../types.ts';

/**
 * `$objects.type` as in sys.objects: U table, V view, SO sequence, TR trigger, PK, UQ, F, C, D constraints.
 * `parent` is the table of a constraint or trigger, else 0. `text`: definition of a view, trigger, check or default.
 * `$columns.length`: characters (-1 MAX) of texts, else NULL; precision and scale of decimals, else NULL.
 */
const catalogueTables = {
  $objects:
    'id integer primary key, name text, type text, parent integer, text text, disabled integer, detail text',
  $columns:
    'object integer, id integer, name text, type text, length integer, precision integer, scale integer, ' +
    'nullable integer, seed integer, increment integer, default_id integer, primary key (object, id)',
  $indexes:
    'object integer, id integer, name text, kind text, constraint_id integer, is_unique integer, ' +
    'clustered integer, row_address integer, filter text, primary key (object, id)',
  $index_columns:
    'object integer, index_id integer, position integer, column_id integer, descending integer, included integer, ' +
    'primary key (object, index_id, position)',
  $foreign_keys: 'id integer primary key, object integer, target integer, on_delete text, on_update text',
  $foreign_key_columns:
    'key_id integer, position integer, column_id integer, target_column_id integer, primary key (key_id, position)',
  $counters: 'id integer primary key, last integer',
};

/** Makes the catalogue tables in a new file. */
export function createStorage(sqlite: Sqlite.Database): void {
  for (const [name, columns] of Object.entries(catalogueTables)) {
    sqlite.exec(`create table if not exists ${quote(name)} (${columns})`);
  }
  sqlite.exec('create index if not exists "$objects of a table" on "$objects" (parent)');
}

interface ObjectRow {
  id: number;
  name: string;
  type: string;
  parent: number;
  text: string;
  disabled: number;
  detail: string;
}

interface ColumnRow {
  object: number;
  id: number;
  name: string;
  type: string;
  length: number | null;
  precision: number | null;
  scale: number | null;
  nullable: number;
  seed: number | null;
  increment: number | null;
  default_id: number | null;
}

const firstId = 1_000_000;

/** Reads the catalogue of an open file. The name is the database's. */
export function openCatalogue(sqlite: Sqlite.Database, database: string): Catalogue {
  let version = 1;
  let lastId = firstId;
  let byName = new Map<string, CatalogueObject>();
  let byId = new Map<number, CatalogueObject>();
  /** Names of everything, in small letters, with the id of the table, view or sequence that holds it. */
  let names = new Map<string, number>();
  let references: Map<number, { table: TableInfo; key: ForeignKeyInfo }[]> | null = null;
  const counters = new Map<number, bigint | null>();
  const changedCounters = new Set<number>();

  function keep(object: CatalogueObject): void {
    byName.set(object.name.toLowerCase(), object);
    byId.set(object.id, object);
    for (const name of allNames(object)) names.set(name.toLowerCase(), object.id);
    references = null;
  }

  function forget(object: CatalogueObject): void {
    const former = byId.get(object.id);
    if (!former) return;
    byName.delete(former.name.toLowerCase());
    byId.delete(former.id);
    for (const name of allNames(former)) names.delete(name.toLowerCase());
    references = null;
  }

  function reload(): void {
    version += 1;
    byName = new Map();
    byId = new Map();
    names = new Map();
    for (const object of readObjects(sqlite, database)) {
      keep(object);
      lastId = Math.max(lastId, ...allIds(object));
    }
    const known = new Map(
      (
        sqlite.prepare('select id, last from "$counters"').safeIntegers().raw().all() as [bigint, bigint][]
      ).map(([id, last]) => [Number(id), last]),
    );
    // What a rollback took back of the rows was still given out: the memory is ahead of the file.
    for (const id of counters.keys()) if (id > 0 && !byId.has(id)) counters.delete(id);
    for (const [id, last] of known) if (!counters.has(id)) counters.set(id, last);
  }

  reload();

  const catalogue: Catalogue = {
    get version() {
      return version;
    },
    counters,
    changedCounters,
    reload,
    find: (name) => byName.get(name.toLowerCase()) ?? null,
    byId: (id) => byId.get(id) ?? null,
    objects: () => [...byId.values()],
    holderOf: (name) => byId.get(names.get(name.toLowerCase()) ?? 0) ?? null,
    newId: () => (lastId += 1),
    isTaken: (name) => names.has(name.toLowerCase()),
    referencesTo(tableId) {
      if (!references) {
        references = new Map();
        for (const table of byId.values()) {
          if (table.kind !== 'table') continue;
          for (const key of table.foreignKeys) {
            const list = references.get(key.targetId) ?? [];
            list.push({ table, key });
            references.set(key.targetId, list);
          }
        }
      }
      return references.get(tableId) ?? [];
    },
    put(object, store) {
      if (byId.has(object.id)) eraseRows(object.id, store);
      writeRows(object, store);
      forget(object);
      keep(object);
      version += 1;
    },
    remove(object, store) {
      eraseRows(object.id, store);
      run(store, 'delete from @"$counters" where id = ?', object.id);
      forget(object);
      counters.delete(object.id);
      changedCounters.delete(object.id);
      version += 1;
    },
  };
  registerCounters(sqlite, catalogue);
  return catalogue;
}

function allNames(object: CatalogueObject): string[] {
  if (object.kind !== 'table') return [object.name];
  return [
    object.name,
    ...object.indexes.filter((index) => index.constraintId !== 0).map((index) => index.name),
    ...object.columns.flatMap((column) => (column.default ? [column.default.name] : [])),
    ...[...object.checks, ...object.foreignKeys, ...object.triggers].map((each) => each.name),
  ];
}

function allIds(object: CatalogueObject): number[] {
  if (object.kind !== 'table') return [object.id];
  return [
    object.id,
    ...object.indexes.map((index) => index.constraintId),
    ...object.columns.map((column) => column.default?.id ?? 0),
    ...[...object.checks, ...object.foreignKeys, ...object.triggers].map((each) => each.id),
  ];
}

// ── writing ──────────────────────────────────────────────────────────────────────────────────────────────────

const prepared = new WeakMap<Sqlite.Database, Map<string, Sqlite.Statement>>();

/** Runs one statement of this file; `@` before a table's name stands for the schema of the store. */
function run(store: Store, sql: string, ...values: (number | bigint | string | null)[]): void {
  let statements = prepared.get(store.sqlite);
  if (!statements) prepared.set(store.sqlite, (statements = new Map<string, Sqlite.Statement>()));
  const text = sql.replaceAll('@"', `${quote(store.schema)}."`);
  let statement = statements.get(text);
  if (!statement) statements.set(text, (statement = store.sqlite.prepare(text)));
  statement.run(...values);
}

function eraseRows(id: number, store: Store): void {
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

function writeRows(object: CatalogueObject, store: Store): void {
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
    const detail = { type: object.type, start: String(object.start), increment: String(object.increment) };
    write(object.id, object.name, 'SO', 0, null, false, JSON.stringify(detail));
    return;
  }
  writeColumns(object, store);
  if (object.kind === 'view') {
    write(object.id, object.name, 'V', 0, object.text);
    return;
  }
  write(object.id, object.name, 'U', 0, null);
  for (const column of object.columns) {
    if (column.default) {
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
    write(trigger.id, trigger.name, 'TR', object.id, trigger.text, false, trigger.events.join(' '));
  }
  for (const index of object.indexes) writeIndex(object, index, store, write);
  for (const key of object.foreignKeys) {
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

// ── reading ──────────────────────────────────────────────────────────────────────────────────────────────────

function readObjects(sqlite: Sqlite.Database, database: string): CatalogueObject[] {
  const all = <Row>(sql: string) => rowsOf<Row>(sqlite, sql);
  const objects = all<ObjectRow>('select * from "$objects" order by id');
  const parts = groupBy(objects, (row) => row.parent);
  const columns = groupBy(
    all<ColumnRow>('select * from "$columns" order by object, id'),
    (row) => row.object,
  );
  const indexes = readIndexes(sqlite);
  const keys = readForeignKeys(sqlite, new Map(objects.map((row) => [row.id, row])));

  return (parts.get(0) ?? []).map((row): CatalogueObject => {
    const shared = { id: row.id, database, schema: 'dbo', name: row.name };
    if (row.type === 'SO') {
      const detail = JSON.parse(row.detail) as { type: SqlType; start: string; increment: string };
      const { start, increment } = detail;
      return {
        kind: 'sequence',
        ...shared,
        type: detail.type,
        start: BigInt(start),
        increment: BigInt(increment),
      } satisfies SequenceInfo;
    }
    const own = parts.get(row.id) ?? [];
    const defaults = new Map(
      own
        .filter((part) => part.type === 'D')
        .map((part) => [part.id, defaultInfo(part.id, part.name, part.text)]),
    );
    const ownColumns = (columns.get(row.id) ?? []).map((column) => columnInfo(column, defaults));
    if (row.type === 'V') return viewInfo({ ...shared, columns: ownColumns, text: row.text });
    return {
      kind: 'table',
      ...shared,
      storedAs: row.name,
      columns: ownColumns,
      indexes: indexes.get(row.id) ?? [],
      checks: own
        .filter((part) => part.type === 'C')
        .map((part) => checkInfo(part.id, part.name, part.text, part.disabled === 1)),
      foreignKeys: keys.get(row.id) ?? [],
      triggers: own
        .filter((part) => part.type === 'TR')
        .map((part) =>
          triggerInfo(part.id, part.name, part.detail.split(' ') as TriggerInfo['events'], part.text),
        ),
    } satisfies TableInfo;
  });
}

function rowsOf<Row>(sqlite: Sqlite.Database, sql: string): Row[] {
  return sqlite.prepare(sql).safeIntegers(false).all() as Row[];
}

function groupBy<Row>(rows: Row[], key: (row: Row) => number): Map<number, Row[]> {
  const groups = new Map<number, Row[]>();
  for (const row of rows) {
    const group = groups.get(key(row));
    if (group) group.push(row);
    else groups.set(key(row), [row]);
  }
  return groups;
}

function columnInfo(row: ColumnRow, defaults: Map<number, DefaultInfo>): ColumnInfo {
  const name = row.type as SqlType['name'];
  const type = (
    row.length !== null
      ? { name, length: row.length === -1 ? 'max' : row.length }
      : row.precision !== null
        ? { name, precision: row.precision, scale: row.scale }
        : { name }
  ) as SqlType;
  return {
    id: row.id,
    name: row.name,
    type,
    nullable: row.nullable === 1,
    identity: row.seed === null ? null : { seed: BigInt(row.seed), increment: BigInt(row.increment ?? 1) },
    default: defaults.get(row.default_id ?? 0) ?? null,
  };
}

function readIndexes(sqlite: Sqlite.Database): Map<number, IndexInfo[]> {
  interface IndexRow {
    object: number;
    id: number;
    name: string;
    kind: IndexInfo['kind'];
    constraint_id: number;
    is_unique: number;
    clustered: number;
    row_address: number;
    filter: string | null;
  }
  interface IndexColumnRow {
    object: number;
    index_id: number;
    column_id: number;
    descending: number;
    included: number;
  }
  const columns = groupBy(
    rowsOf<IndexColumnRow>(sqlite, 'select * from "$index_columns" order by object, index_id, position'),
    (row) => row.object,
  );
  const rows = rowsOf<IndexRow>(sqlite, 'select * from "$indexes" order by object, id');
  const result = new Map<number, IndexInfo[]>();
  for (const row of rows) {
    const own = (columns.get(row.object) ?? []).filter((column) => column.index_id === row.id);
    const index = indexInfo({
      id: row.id,
      name: row.name,
      kind: row.kind,
      constraintId: row.constraint_id,
      unique: row.is_unique === 1,
      clustered: row.clustered === 1,
      rowAddress: row.row_address === 1,
      columns: own
        .filter((column) => column.included === 0)
        .map((column) => ({ column: column.column_id, descending: column.descending === 1 })),
      include: own.filter((column) => column.included === 1).map((column) => column.column_id),
      filterText: row.filter,
    });
    result.set(row.object, [...(result.get(row.object) ?? []), index]);
  }
  return result;
}

function readForeignKeys(
  sqlite: Sqlite.Database,
  objects: Map<number, ObjectRow>,
): Map<number, ForeignKeyInfo[]> {
  interface KeyRow {
    id: number;
    object: number;
    target: number;
    on_delete: ReferentialAction;
    on_update: ReferentialAction;
  }
  interface KeyColumnRow {
    key_id: number;
    column_id: number;
    target_column_id: number;
  }
  const columns = groupBy(
    rowsOf<KeyColumnRow>(sqlite, 'select * from "$foreign_key_columns" order by key_id, position'),
    (row) => row.key_id,
  );
  const keys = rowsOf<KeyRow>(sqlite, 'select * from "$foreign_keys" order by id').map((row) => ({
    id: row.id,
    name: objects.get(row.id)!.name,
    tableId: row.object,
    targetId: row.target,
    columns: columns.get(row.id)!.map((column) => column.column_id),
    targetColumns: columns.get(row.id)!.map((column) => column.target_column_id),
    onDelete: row.on_delete,
    onUpdate: row.on_update,
    disabled: objects.get(row.id)!.disabled === 1,
  }));
  return groupBy(keys, (key) => key.tableId);
}

// ── records whose trees are made from their texts when first read ────────────────────────────────────────────

function once<T>(make: () => T): () => T {
  let made: { value: T } | null = null;
  return () => (made ??= { value: make() }).value;
}

export function defaultInfo(id: number, name: string, text: string): DefaultInfo {
  const value = once(() => parseExpression(text));
  return {
    id,
    name,
    text,
    get value() {
      return value();
    },
  };
}

export function checkInfo(id: number, name: string, text: string, disabled: boolean): CheckInfo {
  const condition = once(() => parseCondition(text));
  return {
    id,
    name,
    text,
    disabled,
    get condition() {
      return condition();
    },
  };
}

export function indexInfo(index: Omit<IndexInfo, 'filter'>): IndexInfo {
  const filter = once(() => (index.filterText === null ? null : parseCondition(index.filterText)));
  return {
    ...index,
    get filter() {
      return filter();
    },
  };
}

export function triggerInfo(
  id: number,
  name: string,
  events: TriggerInfo['events'],
  text: string,
): TriggerInfo {
  const body = once(() => parseTriggerBody(text));
  return {
    id,
    name,
    events,
    text,
    get body() {
      return body();
    },
  };
}

export function viewInfo(view: Omit<ViewInfo, 'kind' | 'query'>): ViewInfo {
  const query = once(() => parseViewQuery(view.text));
  return {
    kind: 'view',
    ...view,
    get query() {
      return query();
    },
  };
}
