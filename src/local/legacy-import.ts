/** Before the local store there were two JSON files. They are read once and stay where they are. */
import { copyFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { cleanText, isRecord } from '../shared/values.ts';
import { getEmptyOfflineOutbox, insertOutboxRows, type OfflineOutbox } from './outbox-records.ts';
import { currentTime, getLocalPlace, serializeStoredJson } from './protected-storage.ts';
import { readLocalMeta, writeLocalMeta, writeTogether, type LocalDatabase } from './tables.ts';

/**
 * The value '1' under this key marks the import as done; any other value lets it run.
 */
const IMPORTED = 'legacy_json_imported';

export const getOfflineOutboxPath = (): string =>
  join(getLocalPlace().userDataFolder, 'morvane-offline-outbox.json');
export const getLocalDocumentBackupPath = (): string =>
  join(getLocalPlace().userDataFolder, 'morvane-local-document-backup.json');

/**
 * Can be called at every start, since the mark ends later calls before a file is touched. Missing
 * or damaged files set the mark too, so a file that turns up afterwards is not imported.
 */
export function importLegacyLocalStorage(store: LocalDatabase): void {
  if (readLocalMeta(store, IMPORTED) === '1') return;
  const outbox = readLegacyJsonFile(getOfflineOutboxPath());
  const backup = readLegacyJsonFile(getLocalDocumentBackupPath());
  writeTogether(store, () => {
    // With REPLACE, a row that already has the same key gives way instead of stopping the import.
    if (isRecord(outbox)) insertOutboxRows(store, withoutUnfinishedSends(outbox), 'INSERT OR REPLACE');
    if (isRecord(backup)) insertDocumentCopies(store, backup.databases);
    // Comes last: an error while a row is written, such as unavailable protection, skips the mark,
    // and the next call tries again.
    writeLocalMeta(store, IMPORTED, '1');
  });
}

/** Nothing is being sent any more by a program that was closed. */
function withoutUnfinishedSends(outbox: Record<string, unknown>): OfflineOutbox {
  // Statuses stay as they were: readOfflineOutbox is what turns 'syncing' into 'pending' with
  // mayHaveArrived. Parts of the wrong shape become empty, and the version is the current one,
  // whatever the file says.
  return {
    ...getEmptyOfflineOutbox(),
    idMappings: (isRecord(outbox.idMappings) ? outbox.idMappings : {}) as OfflineOutbox['idMappings'],
    operations: (Array.isArray(outbox.operations)
      ? outbox.operations.filter(isRecord)
      : []) as unknown as OfflineOutbox['operations'],
  };
}

/**
 * Drops entries whose value is no record, and gives none for a value that is none itself, so the
 * nested loops below need no checks. From { a: { x: 1 }, b: 5 } only a is left.
 */
const recordEntries = (value: unknown): [string, Record<string, unknown>][] =>
  isRecord(value)
    ? Object.entries(value).filter((entry): entry is [string, Record<string, unknown>] => isRecord(entry[1]))
    : [];

function insertDocumentCopies(store: LocalDatabase, databases: unknown): void {
  const insert = store.prepare(
    `INSERT OR REPLACE INTO local_documents
     (database_name, document_type, storage_key, local_id, remote_id, operation_id, kind, deleted, sync_state,
      record_json, last_error, first_saved_local_at, last_saved_local_at, last_synced_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  // Taken once, so that all copies without times of their own get the same one.
  const now = currentTime();
  for (const [databaseName, company] of recordEntries(databases)) {
    for (const [documentType, entries] of recordEntries(company.documents)) {
      for (const [storageKey, entry] of recordEntries(entries)) {
        // The values go in by position and must keep the order of the column list. An entry
        // without a sync state becomes 'pending', which shouldAcceptCloudRecord protects from
        // being replaced by the server's record.
        insert.run(
          databaseName.trim(),
          documentType.trim(),
          storageKey.trim(),
          cleanText(entry.localId) || storageKey.trim(),
          entry.remoteId == null ? null : String(entry.remoteId),
          cleanText(entry.operationId),
          cleanText(entry.kind) || 'save',
          entry.deleted === true ? 1 : 0,
          cleanText(entry.syncState) || 'pending',
          serializeStoredJson(isRecord(entry.record) ? entry.record : {}),
          cleanText(entry.lastError),
          cleanText(entry.firstSavedLocallyAt) || now,
          cleanText(entry.lastSavedLocallyAt) || now,
          cleanText(entry.lastSyncedAt),
        );
      }
    }
  }
}

/** A damaged file is copied for those who may still read it, and counts as missing. */
export function readLegacyJsonFile(path: string): unknown {
  if (!existsSync(path)) return null;
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    try {
      // The time in milliseconds keeps copies from different moments apart. A failed copy must not
      // stop the import, hence the inner try.
      copyFileSync(path, `${path}.damaged-${getLocalPlace().now().getTime()}`);
    } catch {
      // The original stays in any case.
    }
    console.warn(`Could not import legacy local data from ${path}:`, error);
    return null;
  }
}
