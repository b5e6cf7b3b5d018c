/** A copy of each document that an outbox operation touched. It stays when the operation is gone. */
import type { DocumentKind } from '../shared/documents/document-kinds.ts';
import { storedNumber } from '../shared/numbers.ts';
import { cleanText, isRecord } from '../shared/values.ts';
import { shouldAcceptCloudRecord } from './local-first-collection.ts';
import {
  findOperationsOfDocument,
  getOfflineOperationRecord,
  type OfflineOutbox,
  type OfflineOutboxOperation,
  type StoredRecord,
  type SyncState,
} from './outbox-records.ts';
import { currentTime, parseStoredJson, serializeStoredJson } from './protected-storage.ts';
import {
  DOCUMENT_MATCH,
  getRecordedRevision,
  raiseRecordedRevision,
  readDocumentKey,
  recordRemoteRevision,
} from './revisions.ts';
import { getLocalPrimaryDatabase } from './store.ts';
import { writeTogether } from './tables.ts';

/**
 * One row of local_documents with its JSON parsed and its numbers and flags converted. Company,
 * kind and storageKey together identify it.
 */
export interface LocalDocumentRow {
  databaseName: string;
  documentType: DocumentKind;
  /**
   * The local id at first, and the server's id once a synced answer brings one. The row is moved
   * to the new key then.
   */
  storageKey: string;
  /**
   * Stays as first stored when the storage key changes, so the document can still be found by the
   * id it was created with.
   */
  localId: string;
  remoteId: string | null;
  operationId: string | null;
  kind: 'save' | 'delete';
  /**
   * A deleted document keeps its row as a mark, which lets merged lists hide the server's record.
   */
  deleted: boolean;
  syncState: SyncState;
  /**
   * The server's revision on which the content of this copy rests. It may lag behind
   * remoteRevision, the highest known to the copy, while a change waits here.
   */
  baseRevision: number;
  remoteRevision: number;
  record: StoredRecord;
  conflict: StoredRecord | null;
  lastError: string;
  firstSavedLocallyAt: string;
  lastSavedLocallyAt: string;
  lastSyncedAt: string;
}

/**
 * Anything that isn't an object, an empty or missing text included, becomes an empty record, so
 * callers can spread it or read fields without a check.
 */
const storedRecord = (json: unknown): StoredRecord => {
  const record = parseStoredJson(json, null);
  return isRecord(record) ? record : {};
};

/** An empty company or kind means all of them. */
export function getLocalDocumentRows(databaseName = '', documentType = ''): LocalDocumentRow[] {
  const rows = getLocalPrimaryDatabase()
    .prepare(
      `SELECT database_name AS databaseName, document_type AS documentType, storage_key AS storageKey,
         local_id AS localId, remote_id AS remoteId, operation_id AS operationId, kind, deleted,
         sync_state AS syncState, base_revision AS baseRevision, remote_revision AS remoteRevision,
         record_json AS record, conflict_json AS conflict, last_error AS lastError,
         first_saved_local_at AS firstSavedLocallyAt, last_saved_local_at AS lastSavedLocallyAt,
         last_synced_at AS lastSyncedAt
       FROM local_documents
       WHERE @databaseName IN ('', database_name) AND @documentType IN ('', document_type)
       ORDER BY first_saved_local_at, storage_key`,
    )
    .all({ databaseName: databaseName.trim(), documentType: documentType.trim() }) as StoredRecord[];
  // SQLite has no booleans and hands out deleted as 0 or 1, and both JSON columns as text. Each is
  // converted here, so callers see the declared types.
  return rows.map(
    (row) =>
      ({
        ...row,
        deleted: Boolean(row.deleted),
        baseRevision: storedNumber(row.baseRevision),
        remoteRevision: storedNumber(row.remoteRevision),
        record: storedRecord(row.record),
        conflict: parseStoredJson(row.conflict, null),
      }) as LocalDocumentRow,
  );
}

export interface LocalPlacement {
  /** Null: it isn't among them. */
  record: StoredRecord | null;
  /**
   * All documents of the kind that aren't deleted, whether or not the one asked for was found.
   */
  count: number;
  /**
   * Counted from 1 in the order of the list; 0 when the document wasn't found.
   */
  position: number;
}

/** A document, by any of its ids, among those of its kind that aren't deleted. */
export function findLocalDocument(
  databaseName: string,
  documentType: DocumentKind,
  ids: readonly unknown[],
): LocalPlacement {
  const store = getLocalPrimaryDatabase();
  const live = 'database_name = @databaseName AND document_type = @documentType AND deleted = 0';
  // The same order as in getLocalDocumentRows, so a position found here fits the list shown there.
  // The storage key settles ties between documents saved at the same time.
  const place = 'first_saved_local_at, storage_key';
  // Passed as one JSON text, since the number of ids varies. Empty ones are dropped, or they could
  // match a row whose own id is empty.
  const kind = { databaseName, documentType, ids: JSON.stringify(ids.map(cleanText).filter(Boolean)) };
  // Should the ids belong to several rows, the first in list order is taken.
  const found = store
    .prepare(
      `SELECT record_json AS record, first_saved_local_at AS firstSaved, storage_key AS storageKey
       FROM local_documents WHERE ${live}
         AND EXISTS (SELECT 1 FROM json_each(@ids) WHERE value IN (storage_key, local_id, remote_id))
       ORDER BY ${place}`,
    )
    .get(kind) as { record: string; firstSaved: string; storageKey: string } | undefined;
  // The position is the number of rows up to and including the one found: the third of five gives
  // 3. When nothing was found the two empty texts remain, which sort before any saved row, and the
  // position is 0.
  const { count, position } = store
    .prepare(
      `SELECT COUNT(*) AS count, COUNT(*) FILTER (WHERE (${place}) <= (@firstSaved, @storageKey)) AS position
       FROM local_documents WHERE ${live}`,
    )
    .get({ firstSaved: '', storageKey: '', ...found, ...kind }) as { count: number; position: number };
  return { record: found ? storedRecord(found.record) : null, count, position };
}

/**
 * What is known beyond the operation itself. The content of record goes over that of the
 * operation, and the response has the last word on id and revision.
 */
export interface CopyDetails {
  /** The server's answer: its id, revision and number are taken over. */
  response?: StoredRecord;
  /** The field that holds the document's number. */
  numberKey?: string;
  record?: StoredRecord;
  /**
   * Left empty, it keeps the conflict already stored as long as the state is still conflict.
   */
  conflict?: StoredRecord | null;
  lastError?: string;
}

/**
 * The raw row with its column names; the JSON is still text here, so a conflict can be written
 * back without parsing it.
 */
interface PreviousCopy {
  storage_key: string;
  local_id: string;
  remote_id: string | null;
  operation_id: string | null;
  kind: string;
  base_revision: number;
  remote_revision: number;
  record_json: string;
  conflict_json: string;
  first_saved_local_at: string;
  last_synced_at: string;
}

/** Answers the document as it is now stored, or nothing for an operation that names none. */
export function persistLocalDocumentOperation(
  operation: OfflineOutboxOperation,
  syncState: SyncState = 'pending',
  details: CopyDetails = {},
): StoredRecord | null {
  // The first id that isn't empty wins. The operation's own id comes last, so that even a new
  // document without any id gets a key of its own.
  const localId =
    cleanText(operation.localId) ||
    cleanText(operation.record?.id) ||
    cleanText(operation.targetId) ||
    cleanText(operation.id);
  const key = readDocumentKey(cleanText(operation.databaseName), cleanText(operation.documentType), localId);
  if (!key) return null;

  const store = getLocalPrimaryDatabase();
  // The copy as it stood before. Nearly every value below falls back on it, so an operation that
  // brings just part of a document loses nothing.
  const previous = store.prepare(`SELECT * FROM local_documents WHERE ${DOCUMENT_MATCH}`).get(key) as
    PreviousCopy | undefined;
  const response = isRecord(details.response) ? details.response : {};
  const responseId = cleanText(response.id);
  const confirmed = syncState === 'synced';
  // The key changes to the server's id just on a synced answer: offline:1 confirmed with the id 57
  // moves to 57. Until then the earlier key holds, or the local id for a first save.
  const storageKey = (confirmed && responseId) || previous?.storage_key || localId;
  // The response knows best, then the earlier copy, then the operation. It is 0 when none of them
  // has a revision.
  const remoteRevision =
    storedNumber(response.revision) ||
    storedNumber(previous?.remote_revision) ||
    storedNumber(operation.remoteRevision);
  // Once confirmed, the copy rests on the server's revision. A waiting change keeps the one it
  // started from: with base 4 and remote 5 it stays at 4, which is how a later comparison can tell
  // that the server has moved on.
  const baseRevision = confirmed
    ? remoteRevision
    : storedNumber(operation.baseRevision) || storedNumber(previous?.base_revision);

  // Later parts win: the stored copy, the operation, the extra record, then the server's id and
  // revision. Fields that an operation leaves out survive from the copy. An absent part spreads to
  // nothing.
  const record: StoredRecord = {
    ...storedRecord(previous?.record_json),
    ...(isRecord(operation.record) && operation.record),
    ...(isRecord(details.record) && details.record),
    ...(responseId && { id: response.id }),
    ...(remoteRevision && { revision: remoteRevision }),
  };
  const { numberKey } = details;
  // An empty number in the response doesn't wipe out the one the record has.
  if (numberKey && response[numberKey]) record[numberKey] = response[numberKey];

  const kind = operation.kind || previous?.kind || 'save';
  // A document still in conflict keeps the details stored earlier when none come along; in every
  // other state they are cleared.
  const keptConflict = syncState === 'conflict' ? (previous?.conflict_json ?? '') : '';
  const now = currentTime();
  // The new row and the removal of the old one belong together: with just one of them done, the
  // document would be listed twice.
  writeTogether(store, () => {
    // On an existing row the update leaves first_saved_local_at alone, so the document keeps its
    // place in the list however often it is saved.
    store
      .prepare(
        `INSERT INTO local_documents
         (database_name, document_type, storage_key, local_id, remote_id, operation_id, kind, deleted, sync_state,
          base_revision, remote_revision, record_json, conflict_json, last_error, first_saved_local_at,
          last_saved_local_at, last_synced_at)
         VALUES (@databaseName, @documentType, @storageKey, @localId, @remoteId, @operationId, @kind, @deleted,
          @syncState, @baseRevision, @remoteRevision, @record, @conflict, @lastError, @firstSaved, @lastSaved, @synced)
         ON CONFLICT (database_name, document_type, storage_key) DO UPDATE SET
          local_id = excluded.local_id, remote_id = excluded.remote_id, operation_id = excluded.operation_id,
          kind = excluded.kind, deleted = excluded.deleted, sync_state = excluded.sync_state,
          base_revision = excluded.base_revision, remote_revision = excluded.remote_revision,
          record_json = excluded.record_json, conflict_json = excluded.conflict_json,
          last_error = excluded.last_error, last_saved_local_at = excluded.last_saved_local_at,
          last_synced_at = excluded.last_synced_at`,
      )
      .run({
        databaseName: key.databaseName,
        documentType: key.documentType,
        storageKey,
        localId: previous?.local_id || localId,
        remoteId: responseId || previous?.remote_id || null,
        operationId: operation.id || previous?.operation_id || null,
        kind,
        deleted: kind === 'delete' ? 1 : 0,
        syncState,
        baseRevision,
        remoteRevision,
        record: serializeStoredJson(record),
        conflict: details.conflict ? serializeStoredJson(details.conflict) : keptConflict,
        lastError: cleanText(details.lastError),
        firstSaved: previous?.first_saved_local_at || cleanText(operation.createdAt) || now,
        lastSaved: cleanText(operation.updatedAt) || now,
        synced: confirmed ? now : (previous?.last_synced_at ?? ''),
      });
    // The row was written under a new key, so the one under the old key has to go. Its first
    // saving time and local id were carried over above.
    if (previous && previous.storage_key !== storageKey) {
      store
        .prepare(
          `DELETE FROM local_documents
           WHERE database_name = @databaseName AND document_type = @documentType AND storage_key = @previousKey`,
        )
        .run({
          databaseName: key.databaseName,
          documentType: key.documentType,
          previousKey: previous.storage_key,
        });
    }
  });
  // Later records of this document that bring no revision are measured by this one, so it is noted
  // just when both the id and the revision are known.
  if (responseId && remoteRevision) {
    recordRemoteRevision(key.databaseName, key.documentType, responseId, remoteRevision);
  }
  return { ...record, syncState, ...(responseId && { id: response.id }) };
}

/** The outbox counts, not the copy: a copy that can't be written stops nothing. */
function safely(persist: () => StoredRecord | null): StoredRecord | null {
  // Null can therefore mean two things: the operation named no document, or the writing failed and
  // left a warning in the console.
  try {
    return persist();
  } catch (error) {
    console.warn('Could not update the permanent local document backup:', error);
    return null;
  }
}

/**
 * Takes the same arguments as the function it wraps, so it can stand in wherever a failed copy
 * must not stop the caller.
 */
export const safelyPersistLocalDocumentOperation = (
  ...operation: Parameters<typeof persistLocalDocumentOperation>
): StoredRecord | null => safely(() => persistLocalDocumentOperation(...operation));

/** What was typed last shows, whatever became of an earlier change of the same document. */
export function showLastQueuedChange(
  outbox: OfflineOutbox,
  document: Pick<OfflineOutboxOperation, 'databaseName' | 'documentType' | 'localId'>,
): void {
  // The last operation in the outbox decides. With none left for the document, the copy stays as
  // it is.
  const last = findOperationsOfDocument(outbox, document).at(-1);
  if (!last) return;
  const { status, lastError = '', conflict = null } = last;
  // The record is put together inside the guard as well, so a failure in reading it is also just a
  // warning.
  safely(() => {
    const record = getOfflineOperationRecord(last, outbox);
    // The operation's status becomes the state of the copy, pending if it has none. Its error and
    // conflict go along, so an error left by an earlier change is replaced.
    return persistLocalDocumentOperation({ ...last, record }, status || 'pending', { lastError, conflict });
  });
}

/**
 * Removes the row itself and leaves no mark, unlike writeDeletionMark, so a later list from the
 * server may bring the document back. An id that gives no key does nothing.
 */
export function deleteLocalDocumentCopies(databaseName: string, documentType: string, id: unknown): void {
  const key = readDocumentKey(databaseName, documentType, id);
  if (key) getLocalPrimaryDatabase().prepare(`DELETE FROM local_documents WHERE ${DOCUMENT_MATCH}`).run(key);
}

/** All of them or none. A copy that was changed here, or is as new, stays as it is. */
export function writeSyncedCopies(
  databaseName: string,
  documentType: DocumentKind,
  records: readonly StoredRecord[],
): void {
  const store = getLocalPrimaryDatabase();
  // The rows go to shouldAcceptCloudRecord just as they come, with column names, and it needs the
  // deleted flag, the state and the base revision to decide.
  const find = store.prepare(
    `SELECT storage_key, deleted, sync_state, base_revision FROM local_documents WHERE ${DOCUMENT_MATCH}`,
  );
  // A new row takes the same id as local and remote id and counts as synced. On an existing one,
  // the local id, the operation and the first saving time aren't touched, while an old conflict is
  // cleared.
  const write = store.prepare(
    `INSERT INTO local_documents
     (database_name, document_type, storage_key, local_id, remote_id, operation_id, kind, deleted, sync_state,
      base_revision, remote_revision, record_json, first_saved_local_at, last_saved_local_at, last_synced_at)
     VALUES (@databaseName, @documentType, @storageKey, @id, @id, '', 'save', 0, 'synced',
      @revision, @revision, @record, @firstSaved, @now, @now)
     ON CONFLICT (database_name, document_type, storage_key) DO UPDATE SET
      remote_id = excluded.remote_id, base_revision = excluded.base_revision,
      remote_revision = excluded.remote_revision, record_json = excluded.record_json, conflict_json = '',
      last_saved_local_at = excluded.last_saved_local_at, last_synced_at = excluded.last_synced_at`,
  );
  // Taken once, so all records of a list carry the same time.
  const now = currentTime();
  writeTogether(store, () => {
    for (const record of records) {
      // Not every kind of record has an id; accounts, settings and currencies may be known by the
      // other fields. A record with no usable one is skipped, and the rest are still written.
      const id = record.id ?? record.accountId ?? record.settingKey ?? record.currencyName;
      const key = readDocumentKey(databaseName, documentType, id);
      if (!key) continue;
      // A record without a revision gets the one noted for the document, or else 1: after a notice
      // of revision 5 it is stored as 5.
      const revision = storedNumber(record.revision) || getRecordedRevision(key) || 1;
      const copy = find.get(key) as { storage_key: string } | undefined;
      // Checked inside the same transaction as the writing. A pending, conflicting or deleted copy
      // is passed over, and so is one whose base revision is already as high.
      if (!shouldAcceptCloudRecord(copy, revision)) continue;
      // The row that was found keeps its storage key, even when it was matched by another of its
      // ids. With the record's id instead, the insert would miss the row and add a second one.
      write.run({
        ...key,
        storageKey: copy?.storage_key ?? key.id,
        revision,
        record: serializeStoredJson({ ...record, syncState: 'synced' }),
        firstSaved: cleanText(record.createdAt) || now,
        now,
      });
    }
  });
}

/** Keeps a document that was deleted elsewhere out of later lists. */
export function writeDeletionMark(
  databaseName: string,
  documentType: string,
  documentId: unknown,
  revision: unknown,
): void {
  // An id that gives no key leaves no mark.
  const key = readDocumentKey(databaseName, documentType, documentId);
  if (!key) return;
  const store = getLocalPrimaryDatabase();
  // A mark may be set for a document that has no copy yet. What an existing copy holds is carried
  // over; otherwise the record consists of the id and the synced state.
  const matched = store
    .prepare(
      `SELECT local_id AS localId, operation_id AS operationId, record_json AS record,
         first_saved_local_at AS firstSaved FROM local_documents WHERE ${DOCUMENT_MATCH}`,
    )
    .get(key) as
    { localId: string; operationId: string | null; record: string; firstSaved: string } | undefined;
  // A missing or zero revision counts as 1, so that a mark has a revision in any case.
  const deletedRevision = storedNumber(revision) || 1;
  const now = currentTime();
  writeTogether(store, () => {
    // On an existing row the record stays, and the revisions can rise but not fall: a mark with
    // revision 2 on a copy at 9 leaves 9. Unlike in writeSyncedCopies, the state of the copy isn't
    // asked, so a pending one becomes deleted and synced too.
    store
      .prepare(
        `INSERT INTO local_documents
         (database_name, document_type, storage_key, local_id, remote_id, operation_id, kind, deleted, sync_state,
          base_revision, remote_revision, record_json, first_saved_local_at, last_saved_local_at, last_synced_at)
         VALUES (@databaseName, @documentType, @id, @localId, @id, @operationId, 'delete', 1, 'synced',
          @revision, @revision, @record, @firstSaved, @now, @now)
         ON CONFLICT (database_name, document_type, storage_key) DO UPDATE SET
          remote_id = excluded.remote_id, kind = 'delete', deleted = 1, sync_state = 'synced',
          base_revision = MAX(base_revision, excluded.base_revision),
          remote_revision = MAX(remote_revision, excluded.remote_revision),
          conflict_json = '', last_error = '', last_saved_local_at = excluded.last_saved_local_at,
          last_synced_at = excluded.last_synced_at`,
      )
      .run({
        ...key,
        localId: matched?.localId || key.id,
        operationId: matched?.operationId ?? '',
        revision: deletedRevision,
        record: matched?.record ?? serializeStoredJson({ id: key.id, syncState: 'synced' }),
        firstSaved: matched?.firstSaved ?? now,
        now,
      });
    // Raised together with the mark, so the noted revision and the copy can't drift apart if one
    // of the two writings fails.
    raiseRecordedRevision(key, deletedRevision);
  });
}
