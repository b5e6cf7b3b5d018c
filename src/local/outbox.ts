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

/** The work goes on with an empty outbox where the store can't be read. */
function readSafely<Result>(empty: Result, read: (store: LocalDatabase) => Result): Result {
  if (!isLocalPlaceReady()) return empty;
  try {
    return read(getLocalPrimaryDatabase());
  } catch (error) {
    console.error('Could not read the local SQLite sync queue:', error);
    return empty;
  }
}

export const readOfflineOutbox = (): OfflineOutbox =>
  readSafely(getEmptyOfflineOutbox(), (store) => {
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
  });

export type UnreadableOperation = Pick<
  OfflineOutboxOperation,
  'id' | 'databaseName' | 'documentType' | 'localId' | 'createdAt'
>;

/** They stay, and the user has to know of them: somebody typed what is in them. */
export const listUnreadableOperations = (): UnreadableOperation[] =>
  readSafely([], (store) => {
    const rows = store
      .prepare(
        `SELECT id, database_name AS databaseName, document_type AS documentType, local_id AS localId,
           created_at AS createdAt, operation_json AS json FROM local_sync_operations`,
      )
      .all() as (UnreadableOperation & { json: string })[];
    return rows
      .filter(({ json }) => parseStoredJson(json, null) === null)
      .map(({ json: _, ...operation }) => operation);
  });

/** Without opening any of them. An empty company means all. */
export const countOfflineOperations = (databaseName = ''): { pendingCount: number; failedCount: number } =>
  readSafely(
    { pendingCount: 0, failedCount: 0 },
    (store) =>
      store
        .prepare(
          `SELECT COUNT(*) FILTER (WHERE status NOT IN ('failed', 'conflict')) AS pendingCount,
             COUNT(*) FILTER (WHERE status IN ('failed', 'conflict')) AS failedCount
           FROM local_sync_operations WHERE ? IN ('', database_name)`,
        )
        .get(databaseName.trim()) as { pendingCount: number; failedCount: number },
  );

/** The outbox is as given afterwards; only rows that differ are written. */
export function writeOfflineOutbox(outbox: OfflineOutbox): void {
  if (!isLocalPlaceReady()) return;
  const store = getLocalPrimaryDatabase();
  const operations = deduplicateCurrencyOutboxOperations(outbox.operations);
  writeTogether(store, () => {
    const deleteOperation = store.prepare('DELETE FROM local_sync_operations WHERE id = ?');
    const deleteMapping = store.prepare('DELETE FROM local_id_mappings WHERE mapping_key = ?');
    const named = operations.map((operation) => [operation.id, operation] as const);
    const changedOperations = removeOutdated(readOperationRows(store), named, deleteOperation);
    const mappings = Object.entries(outbox.idMappings);
    insertOutboxRows(store, {
      ...outbox,
      operations: changedOperations.map(([, operation]) => operation),
      idMappings: Object.fromEntries(removeOutdated(readMappingRows(store), mappings, deleteMapping)),
    });
  });
}

/**
 * Both or none. A list would show a document twice after a crash in between, and a user who reads of a failure saves again
 * what is queued already.
 */
export const writeOutboxAndCopies = (outbox: OfflineOutbox, writeCopies: () => void): void =>
  writeTogether(getLocalPrimaryDatabase(), () => {
    writeOfflineOutbox(outbox);
    writeCopies();
  });

/** Answers what isn't stored yet as it is wanted. What can't be read now may be readable again later, so it stays. */
function removeOutdated<Value>(
  rows: readonly JsonRow[],
  wanted: readonly (readonly [key: string, value: Value])[],
  remove: { run: (key: string) => unknown },
): (readonly [key: string, value: Value])[] {
  const missing = [...wanted];
  for (const { key, json } of rows) {
    const stored = parseStoredJson(json, null);
    const text = JSON.stringify(stored);
    const place = missing.findIndex(
      ([name, value]) => name === key && (stored === null || JSON.stringify(value) === text),
    );
    if (place >= 0) missing.splice(place, 1);
    else if (stored !== null) remove.run(key);
  }
  return missing;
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
