/** The tables of the local store, and what every write to them needs. */
import type Database from 'better-sqlite3';
import {
  BY_WINDOWS,
  openStoredJson,
  parseStoredJson,
  PROTECTED_PREFIX,
  serializeStoredJson,
} from './protected-storage.ts';

export type LocalDatabase = Database.Database;

const LOCAL_DATABASE_SCHEMA_VERSION = '2';

/** All or nothing; the write lock is taken at the start, not half-way. */
export const writeTogether = <Result>(store: LocalDatabase, write: () => Result): Result =>
  store.transaction(write).immediate();

const schema = `
  CREATE TABLE IF NOT EXISTS local_meta (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS local_documents (
    database_name TEXT NOT NULL,
    document_type TEXT NOT NULL,
    storage_key TEXT NOT NULL,
    local_id TEXT NOT NULL,
    remote_id TEXT,
    operation_id TEXT,
    kind TEXT NOT NULL DEFAULT 'save',
    deleted INTEGER NOT NULL DEFAULT 0,
    sync_state TEXT NOT NULL DEFAULT 'pending',
    base_revision INTEGER NOT NULL DEFAULT 0,
    remote_revision INTEGER NOT NULL DEFAULT 0,
    record_json TEXT NOT NULL,
    conflict_json TEXT NOT NULL DEFAULT '',
    last_error TEXT NOT NULL DEFAULT '',
    first_saved_local_at TEXT NOT NULL,
    last_saved_local_at TEXT NOT NULL,
    last_synced_at TEXT NOT NULL DEFAULT '',
    PRIMARY KEY (database_name, document_type, storage_key)
  );
  CREATE INDEX IF NOT EXISTS local_documents_remote_idx
    ON local_documents (database_name, document_type, remote_id);
  CREATE TABLE IF NOT EXISTS local_sync_operations (
    id TEXT PRIMARY KEY,
    database_name TEXT NOT NULL,
    document_type TEXT NOT NULL,
    local_id TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    created_at TEXT NOT NULL,
    operation_json TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS local_sync_operations_queue_idx
    ON local_sync_operations (database_name, status, created_at);
  CREATE TABLE IF NOT EXISTS local_id_mappings (
    mapping_key TEXT PRIMARY KEY,
    mapping_json TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS local_remote_revisions (
    database_name TEXT NOT NULL,
    document_type TEXT NOT NULL,
    remote_id TEXT NOT NULL,
    revision INTEGER NOT NULL DEFAULT 1,
    change_id INTEGER NOT NULL DEFAULT 0,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (database_name, document_type, remote_id)
  );`;

const columnsOfLaterReleases = [
  ['base_revision', 'INTEGER NOT NULL DEFAULT 0'],
  ['remote_revision', 'INTEGER NOT NULL DEFAULT 0'],
  ['conflict_json', "TEXT NOT NULL DEFAULT ''"],
] as const;

export function initializeLocalPrimaryDatabase(store: LocalDatabase): void {
  store.pragma('busy_timeout = 5000');
  store.pragma('journal_mode = WAL');
  store.pragma('synchronous = FULL');
  store.pragma('foreign_keys = ON');
  writeTogether(store, () => {
    store.exec(schema);
    const present = new Set(
      store.prepare('SELECT name FROM pragma_table_info(?)').pluck().all('local_documents'),
    );
    for (const [name, definition] of columnsOfLaterReleases) {
      if (!present.has(name)) store.exec(`ALTER TABLE local_documents ADD COLUMN ${name} ${definition}`);
    }
    writeLocalMeta(store, 'schema_version', LOCAL_DATABASE_SCHEMA_VERSION);
    protectPlainValues(store);
  });
}

const protectedColumns = [
  ['local_documents', 'record_json'],
  ['local_documents', 'conflict_json'],
  ['local_sync_operations', 'operation_json'],
  ['local_id_mappings', 'mapping_json'],
] as const;

/** Earlier releases stored plain JSON, or left its protection to Windows itself. */
function protectPlainValues(store: LocalDatabase): void {
  const found = protectedColumns.map(([table, column]) => ({
    update: store.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`),
    rows: store
      .prepare(
        `SELECT rowid, ${column} AS text FROM ${table} WHERE ${column} <> ''
           AND (${column} NOT LIKE '${PROTECTED_PREFIX}%' OR ${column} LIKE '${PROTECTED_PREFIX}${BY_WINDOWS}%')`,
      )
      .all() as { rowid: number; text: string }[],
  }));
  openStoredJson(found.flatMap(({ rows }) => rows.map(({ text }) => text)));
  for (const { update, rows } of found) {
    for (const { rowid, text } of rows) {
      const value = parseStoredJson(text, undefined);
      // What can't be read stays for someone who can.
      if (value !== undefined) update.run(serializeStoredJson(value), rowid);
    }
  }
}

export const readLocalMeta = (store: LocalDatabase, key: string): string =>
  String(store.prepare('SELECT value FROM local_meta WHERE key = ?').pluck().get(key) ?? '');

export function writeLocalMeta(store: LocalDatabase, key: string, value: string): void {
  store.prepare('INSERT OR REPLACE INTO local_meta (key, value) VALUES (?, ?)').run(key, value);
}
