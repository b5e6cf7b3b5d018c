/**
 * Saves and deletes that are answered at once from this desktop, and wait in the outbox for the server. No request does so:
 * only tests fill the outbox, and earlier releases have.
 */
import { randomUUID } from 'node:crypto';
import {
  findLocalDocument,
  getLocalDocumentRows,
  persistLocalDocumentOperation,
} from '../../local/document-copies.ts';
import { readOfflineOutbox, writeOutboxAndCopies } from '../../local/outbox.ts';
import {
  createOfflineDocumentNumber,
  findOperationsOfDocument,
  getQueuedDocumentMapping,
  identityOnServer,
  isOfflineLocalId,
  type OfflineIdMapping,
  type OfflineOutbox,
  type OfflineOutboxOperation,
  type StoredRecord,
} from '../../local/outbox-records.ts';
import { currentTime } from '../../local/protected-storage.ts';
import { getStoredBaseRevision, getStoredRemoteRevision } from '../../local/revisions.ts';
import { normalizeCurrencyCode } from '../../shared/currencies/currencies.ts';
import { normalizeCurrencyRatesForStorage } from '../../shared/currencies/currency-rates.ts';
import {
  getOfflineDocumentDescriptor,
  type DocumentKind,
  type OfflineDocumentDescriptor,
} from '../../shared/documents/document-kinds.ts';
import { cleanText } from '../../shared/values.ts';
import { getRequestedId } from '../saving/document-services.ts';
import { getActiveDatabaseName } from '../session.ts';
import { scheduleOfflineSync } from './flush.ts';
import { createOfflineDocumentRecord } from './optimistic-records.ts';
import { notifyOfflineOperationCacheChanged } from './sync-queue.ts';
import { isKnownToBeOffline, updateOfflineSyncState } from './sync-status.ts';

/** The record stands under the key of its kind. */
export type QueuedAnswer = Record<string, unknown> & { queued: true; offline: boolean };

// ── where a document stands among those of its kind ──────────────────────────────────────────────────────────

export function applyOfflineDocumentRecord(
  databaseName: string,
  kind: DocumentKind,
  record: StoredRecord,
  localId: unknown = record.id,
): { descriptor: OfflineDocumentDescriptor; count: number; position: number } {
  const descriptor = getOfflineDocumentDescriptor(kind, record);
  const { count, position } = findLocalDocument(databaseName, kind, [record.id, localId]);
  // A document that isn't found has position 0 and is shown as the last one: with 4 copies it gets
  // 4, and with none it gets 1, so that no window shows place 0.
  return { descriptor, count, position: position || Math.max(count, 1) };
}

/**
 * Changes nothing in the store, whatever the name says: it looks up the copy and tells the count
 * without it. The delete calls it once before writing, for the record, and once after, for the
 * count.
 */
export function removeOfflineDocumentRecord(
  databaseName: string,
  kind: DocumentKind,
  id: unknown,
  payload: StoredRecord = {},
): { descriptor: OfflineDocumentDescriptor; record: StoredRecord | null; count: number } {
  const descriptor = getOfflineDocumentDescriptor(kind, payload);
  const { record, count } = findLocalDocument(databaseName, kind, [id]);
  return { descriptor, record, count: count - (record ? 1 : 0) };
}

// ── the queue ────────────────────────────────────────────────────────────────────────────────────────────────

/** What the server may have is never changed any more: it would answer that it knows the operation, and not look at it. */
const mayStillChange = ({ status, mayHaveArrived }: OfflineOutboxOperation): boolean =>
  status === 'pending' && !mayHaveArrived;

/** The queue is ordered by time, which may stand still or be set back. */
function nextTimeIn({ operations }: OfflineOutbox): string {
  // Times are compared as text, which works for ISO times of one format. If the latest operation
  // is at 10:00:00.005 and the clock says 10:00:00.000, the new one gets 10:00:00.006; an equal
  // time is moved on by a millisecond too. An empty queue simply takes the clock.
  const now = currentTime();
  const latest = operations.reduce((time, { createdAt }) => (createdAt > time ? createdAt : time), '');
  return latest < now ? now : new Date(Date.parse(latest) + 1).toISOString();
}

/**
 * An operation with a known id replaces the old one at its place, so a changed document doesn't
 * lose its turn.
 */
function putInQueue(outbox: OfflineOutbox, operation: OfflineOutboxOperation): void {
  const place = outbox.operations.findIndex(({ id }) => id === operation.id);
  if (place < 0) outbox.operations.push(operation);
  else outbox.operations[place] = operation;
}

function findCurrency(databaseName: string, payload: StoredRecord): string {
  // Both sides are reduced to the currency code in capitals, so different names of one currency
  // meet. Deleted copies don't count: a currency entered again after its deletion is a new
  // document.
  const keyOf = ({ currencyName }: StoredRecord) => normalizeCurrencyCode(currencyName, '').toUpperCase();
  const named = getLocalDocumentRows(databaseName, 'currency').find(
    ({ deleted, record }) => !deleted && keyOf(record) === keyOf(payload),
  );
  return cleanText(named?.record.id);
}

/** As the server shall get it. The number under which a window was shown the copy means nothing there. */
function describeForServer(
  kind: DocumentKind,
  payload: StoredRecord,
  { id, localId, isNew }: { id: unknown; localId: string; isNew: boolean },
  mapping: OfflineIdMapping | null,
): StoredRecord {
  const { numberKey, prefix, preserveNumberOnCreate } = getOfflineDocumentDescriptor(kind, payload);
  const sent: StoredRecord = { ...payload, id };
  // A local id must not reach the server, which gives a new document its own.
  if (isNew) delete sent.id;
  // The provisional number can be computed again from the local id, so it is recognized even when
  // a window sends it back as if it had been typed. A new document also loses a typed number,
  // unless its kind keeps it, as account cards do.
  const isProvisional = cleanText(sent[numberKey]) === createOfflineDocumentNumber(prefix, localId);
  if (isProvisional || (isNew && !preserveNumberOnCreate)) delete sent[numberKey];
  // Spread last, so that the identity given by the server wins over whatever the form still holds.
  return mapping?.id ? { ...sent, ...identityOnServer(kind, payload, mapping) } : sent;
}

/**
 * Builds the shown copy and the operation from one form, merges the operation with a save that
 * still waits, writes both stores and answers with the copy. Everything up to the write happens in
 * memory, so an error before it leaves the queue as it was.
 */
export function queueOfflineDocumentSave(kind: DocumentKind, form: object): QueuedAnswer {
  const payload: StoredRecord = { ...normalizeCurrencyRatesForStorage<object>(kind, form) };
  const databaseName = getActiveDatabaseName();
  if (!databaseName) throw new Error('لا يوجد ملف مفتوح للحفظ');
  // Read before the save is announced, which sets the state to pending and would hide that the
  // server was last out of reach.
  const offline = isKnownToBeOffline();
  const outbox = readOfflineOutbox();
  const { responseKey, numberKey, prefix } = getOfflineDocumentDescriptor(kind, payload);

  const requestedId =
    getRequestedId(payload) || (kind === 'currency' ? findCurrency(databaseName, payload) : '');
  const mapping = getQueuedDocumentMapping(outbox, databaseName, kind, requestedId);
  const localId = requestedId || `offline:${randomUUID()}`;
  // Without an id the document is new. With a local id it stays new until the mapping holds a
  // server id: offline:… alone is new, the same id mapped to 57 is a change of 57.
  const isNew = !requestedId || (isOfflineLocalId(requestedId) && !mapping?.id);
  const id = mapping?.id || payload.id || localId;
  const number =
    mapping?.number || cleanText(payload[numberKey]) || createOfflineDocumentNumber(prefix, localId);
  const record = createOfflineDocumentRecord(kind, payload, id, number);

  const document = { databaseName, documentType: kind, localId };
  const last = findOperationsOfDocument(outbox, document).at(-1);
  // Only the very last operation can take in this change. If a delete, a refused save or one that
  // may have arrived stands there, the change gets an operation of its own behind it.
  const earlier = last?.kind === 'save' && mayStillChange(last) ? last : null;
  const serverId = mapping?.id ?? requestedId;
  const now = nextTimeIn(outbox);
  // A merged save keeps the id, the creation time and the rollback record of the earlier one, so
  // cancelling undoes all the changes together. It also keeps the base revision from which the
  // first change started. The 0 of a save that was new counts as none here: once the document has
  // a server id, the stored revision is taken instead, or 1 if there is none.
  const operation: OfflineOutboxOperation = {
    ...document,
    id: earlier?.id ?? randomUUID(),
    kind: 'save',
    isNew,
    payload: describeForServer(kind, payload, { id, localId, isNew }, mapping),
    record,
    rollbackRecord: earlier
      ? (earlier.rollbackRecord ?? null)
      : findLocalDocument(databaseName, kind, [id, localId]).record,
    baseRevision: isNew
      ? 0
      : earlier?.baseRevision || getStoredBaseRevision(databaseName, kind, serverId) || 1,
    remoteRevision: isNew ? 0 : getStoredRemoteRevision(databaseName, kind, serverId),
    status: 'pending',
    lastError: '',
    createdAt: earlier?.createdAt ?? now,
    updatedAt: now,
  };
  putInQueue(outbox, operation);
  // The copy is written inside the same call as the outbox. If it fails, the operation must not
  // stay in the queue either.
  writeOutboxAndCopies(outbox, () => persistLocalDocumentOperation(operation));
  // Looked up after the write, so that count and position include the document just saved.
  const { count, position } = applyOfflineDocumentRecord(databaseName, kind, record, localId);
  announceQueued(operation, 'save');
  return { [responseKey]: { ...record, count, position }, queued: true, offline };
}

/**
 * Removes the saves that can still be withdrawn, then queues a delete unless the server can't know
 * the document. The copy is marked as deleted in either case.
 */
export function queueOfflineDocumentDelete(
  kind: DocumentKind,
  id: unknown,
  payload: StoredRecord = {},
): QueuedAnswer {
  const databaseName = getActiveDatabaseName();
  if (!databaseName) throw new Error('لا يوجد ملف مفتوح للحذف');
  const offline = isKnownToBeOffline();
  const outbox = readOfflineOutbox();
  const { responseKey, numberKey, voucherType } = getOfflineDocumentDescriptor(kind, payload);

  const document = { databaseName, documentType: kind, localId: cleanText(id) };
  const mapping = getQueuedDocumentMapping(outbox, databaseName, kind, id);
  // The server's id if it has given one, otherwise the id as asked for.
  const targetId = cleanText(mapping?.id ?? id);
  const queued = findOperationsOfDocument(outbox, document);
  // What was never sent need not be deleted; what the server may have is deleted after it has been heard of.
  const unsent = queued.filter((operation) => operation.kind === 'save' && mayStillChange(operation));
  // Holds only if no server id is known, a creating save is still waiting and nothing else of the
  // document is queued. A refused save, for instance, counts in queued but not in unsent, so the
  // delete is sent after all.
  const isUnknownToServer =
    !mapping?.id && unsent.some(({ isNew }) => isNew) && unsent.length === queued.length;
  // These saves would otherwise be sent ahead of the delete, only for their result to be removed
  // again.
  outbox.operations = outbox.operations.filter((operation) => !unsent.includes(operation));
  // As the server has it: the changes that go with the document must not seem to be stored if the delete is cancelled.
  const copy =
    unsent[0]?.rollbackRecord ??
    removeOfflineDocumentRecord(databaseName, kind, targetId, payload).record ??
    queued[0]?.record;

  // A delete that still waits is taken over with its id and time, so asking twice leaves one
  // operation.
  const earlier = queued.find((operation) => operation.kind === 'delete' && mayStillChange(operation));
  const now = nextTimeIn(outbox);
  const operation: OfflineOutboxOperation = {
    ...document,
    id: earlier?.id ?? randomUUID(),
    kind: 'delete',
    targetId,
    ...(copy && { record: copy }),
    baseRevision: earlier?.baseRevision || getStoredBaseRevision(databaseName, kind, targetId) || 1,
    remoteRevision: getStoredRemoteRevision(databaseName, kind, targetId),
    ...(voucherType && { voucherType }),
    status: 'pending',
    lastError: '',
    createdAt: earlier?.createdAt ?? now,
    updatedAt: now,
  };
  // Even when the delete isn't queued, the operation is needed below, where it marks the copy as
  // deleted. It is then stored as synced, since nothing remains to be sent.
  if (!isUnknownToServer) putInQueue(outbox, operation);
  writeOutboxAndCopies(outbox, () =>
    persistLocalDocumentOperation(operation, isUnknownToServer ? 'synced' : 'pending'),
  );
  // The store is asked again, because the earlier lookup was made before the delete was written.
  const { count } = removeOfflineDocumentRecord(databaseName, kind, targetId, payload);
  announceQueued(operation, 'delete');
  return {
    [responseKey]: { [numberKey]: copy?.[numberKey] ?? '', count },
    queued: true,
    offline,
  };
}

/**
 * Comes after the write in both callers, so whoever reads again on the notice finds the new state.
 * The last call starts no timer while sync is off or saves go straight to the server; the
 * operation then just waits.
 */
function announceQueued(operation: OfflineOutboxOperation, action: 'save' | 'delete'): void {
  notifyOfflineOperationCacheChanged(operation, action);
  updateOfflineSyncState({ state: 'pending', lastError: '' });
  scheduleOfflineSync();
}
