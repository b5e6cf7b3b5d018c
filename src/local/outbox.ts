/** Reads and writes the outbox whole: it holds only what never reached the server, so it is short. */
import {
  deduplicateCurrencyOutboxOperations,
  getEmptyOfflineOutbox,
  insertOutboxRows,
  type OfflineIdMapping,
  type OfflineOutbox,
  type OfflineOutboxOperation,
} from './outbox-records.ts';
import { isLocalPlaceReady, parseStoredJson } from './protected-storage.ts';
import { getLocalPrimaryDatabase } from './store.ts';
import { writeTogether, type LocalDatabase } from './tables.ts';

export function readOfflineOutbox(): OfflineOutbox {
  if (!isLocalPlaceReady()) return getEmptyOfflineOutbox();
  try {
    const store = getLocalPrimaryDatabase();
    const idMappings = Object.fromEntries(
      readMappingRows(store).map(({ key, json }) => [key, parseStoredJson(json, {}) as OfflineIdMapping]),
    );
    const operations = readOperationRows(store)
      .map(({ json }) => parseStoredJson(json, null) as OfflineOutboxOperation | null)
      .filter((operation) => operation !== null)
      // Being sent now, or left by a program that stopped while it was sending.
      .map((operation) =>
        operation.status === 'syncing'
          ? { ...operation, status: 'pending' as const, mayHaveArrived: true }
          : operation,
      );
    return {
      ...getEmptyOfflineOutbox(),
      idMappings,
      operations: deduplicateCurrencyOutboxOperations(operations),
    };
  } catch (error) {
    console.error('Could not read the local SQLite sync queue:', error);
    return getEmptyOfflineOutbox();
  }
}

export function writeOfflineOutbox(outbox: OfflineOutbox): void {
  if (!isLocalPlaceReady()) return;
  const store = getLocalPrimaryDatabase();
  writeTogether(store, () => {
    // What can't be read now may be readable again later, so only what the caller saw is replaced.
    const deleteOperation = store.prepare('DELETE FROM local_sync_operations WHERE id = ?');
    for (const { key, json } of readOperationRows(store)) {
      if (parseStoredJson(json, null) !== null) deleteOperation.run(key);
    }
    const idMappings = { ...outbox.idMappings };
    const deleteMapping = store.prepare('DELETE FROM local_id_mappings WHERE mapping_key = ?');
    for (const { key, json } of readMappingRows(store)) {
      if (parseStoredJson(json, null) === null) delete idMappings[key];
      else deleteMapping.run(key);
    }
    insertOutboxRows(store, { ...outbox, idMappings });
  });
}

interface JsonRow {
  key: string;
  json: string;
}

const readOperationRows = (store: LocalDatabase): JsonRow[] =>
  store
    .prepare('SELECT id AS key, operation_json AS json FROM local_sync_operations ORDER BY created_at, id')
    .all() as JsonRow[];

const readMappingRows = (store: LocalDatabase): JsonRow[] =>
  store.prepare('SELECT mapping_key AS key, mapping_json AS json FROM local_id_mappings').all() as JsonRow[];
