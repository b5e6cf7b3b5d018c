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
  type ForeignKeyInfo,
  type TableInfo,
} from '../check/catalogue.ts';
import { registerCounters } from './counters.ts';
import { readObjects } from './storage/read.ts';
import { eraseRows, run, writeRows } from './storage/write.ts';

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
