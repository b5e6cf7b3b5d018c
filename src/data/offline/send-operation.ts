/** Brings one operation of the outbox to the server, and notes on this desktop what became of it. */
import { safelyPersistLocalDocumentOperation, showLastQueuedChange } from '../../local/document-copies.ts';
import { readOfflineOutbox, writeOutboxAndCopies } from '../../local/outbox.ts';
import {
  findOperationsOfDocument,
  getOfflineMappingKey,
  getOfflineOperationRecord,
  getQueuedDocumentMapping,
  identityOnServer,
  isOfflineLocalId,
  setStateBefore,
  type OfflineOutbox,
  type OfflineOutboxOperation,
  type StoredRecord,
} from '../../local/outbox-records.ts';
import { currentTime } from '../../local/protected-storage.ts';
import type { Currency } from '../../contract/records.ts';
import type { OfflineDocumentDescriptor } from '../../shared/documents/document-kinds.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, isRecord } from '../../shared/values.ts';
import { notifyCurrencyRatesChanged, sendEvent } from '../notices.ts';
import {
  getMutationResultResponse,
  type DocumentExecution,
  type DocumentOperation,
} from '../saving/document-services.ts';
import { parseConflictError } from '../saving/queued-mutations.ts';
import {
  announceMutation,
  executeOfflineDocumentDelete,
  executeOfflineDocumentSave,
} from '../saving/save-path.ts';
import { isOfflineNetworkError, mayBeCommitted } from '../server/failures.ts';
import { getActiveDatabaseName, session } from '../session.ts';
import {
  sendOfflineSyncStatus,
  setActiveOfflineSyncOperation,
  updateOfflineSyncState,
} from './sync-status.ts';

/**
 * An Error gives its message, any other value is cleaned itself, and a blank result becomes a
 * general text, so that a failed operation has something to show.
 */
export const messageOf = (error: unknown): string =>
  cleanText(error instanceof Error ? error.message : error) || 'تعذر المزامنة';

/** False: the server can't be reached. */
export async function sendOperation(queued: OfflineOutboxOperation, outbox: OfflineOutbox): Promise<boolean> {
  // From here on, operation is a version that names the document as the server knows it. It also
  // replaces the queued one in the outbox, so a later attempt starts from the server's identity.
  const operation = asStoredOnServer(queued, outbox);
  const mutation = describeMutation(operation, outbox);
  setActiveOfflineSyncOperation(operation.id);
  try {
    // The status is written before the request goes out, so the stored queue already tells of the
    // attempt while the answer is awaited.
    replaceInOutbox(outbox, { ...operation, status: 'syncing', updatedAt: currentTime() });
    writeOutboxAndCopies(outbox, () => showLastQueuedChange(outbox, operation));
    updateOfflineSyncState({ state: 'syncing', lastError: '' });
    let execution: DocumentExecution;
    try {
      execution = await (operation.kind === 'delete'
        ? executeOfflineDocumentDelete(mutation)
        : executeOfflineDocumentSave(mutation));
    } catch (error) {
      // Only the request stands inside this inner try. An error from noteSuccess or from the
      // announcement goes on to the caller and isn't recorded as a refusal of a document that the
      // server has stored.
      return noteFailure(operation, error);
    }
    // The outbox is settled before the announcement, so whoever reads the queue in response no
    // longer finds this operation in it.
    noteSuccess(operation, execution);
    announceMutation(mutation, execution);
    return true;
  } finally {
    // Runs after success, failure and a thrown error alike, so no operation stays marked as being
    // sent once this function has ended.
    setActiveOfflineSyncOperation('');
    sendOfflineSyncStatus();
  }
}

/** The document was created here, and an earlier operation has brought it to the server since. */
function asStoredOnServer(operation: OfflineOutboxOperation, outbox: OfflineOutbox): OfflineOutboxOperation {
  const { databaseName, documentType, localId, payload = {} } = operation;
  const mapping = getQueuedDocumentMapping(outbox, databaseName, documentType, localId);
  // Without a mapping no earlier operation has brought this local id to the server, and the
  // operation goes out as it was queued.
  if (!mapping?.id) return operation;
  if (operation.kind === 'delete') return { ...operation, targetId: String(mapping.id) };
  const identity = identityOnServer(documentType, payload, mapping);
  // The first revision other than 0 wins: the operation's own, then that of the mapping, then 1. A
  // change without a baseRevision and a mapping at 3 is sent against 3.
  const baseRevision = storedNumber(operation.baseRevision) || storedNumber(mapping.revision) || 1;
  // The document exists on the server by now, so isNew must be false; sent as new, it would be
  // asked for a second time. The identity is spread after the payload to replace the local id in
  // it.
  return {
    ...operation,
    isNew: false,
    payload: { ...payload, ...identity },
    baseRevision,
    remoteRevision: baseRevision,
  };
}

function describeMutation(operation: OfflineOutboxOperation, outbox: OfflineOutbox): DocumentOperation {
  const { id, databaseName, documentType, kind, localId, isNew = false, targetId, voucherType } = operation;
  // Built with an empty kind and id and cut by two characters, the key becomes the common
  // beginning for one database, whatever the kind of document.
  const prefix = getOfflineMappingKey(databaseName, '', '').slice(0, -2);
  // Maps each local id to its server id. A key that ends in 'offline:abc' is cut from there on,
  // leaving 'offline:abc', which is how other documents refer to it. Mappings of other databases
  // are left out.
  const idsOnServer = new Map(
    Object.entries(outbox.idMappings)
      .filter(([key, mapping]) => key.startsWith(prefix) && mapping.id)
      .map(([key, mapping]) => [key.slice(key.lastIndexOf('offline:')), mapping.id]),
  );
  return {
    id,
    databaseName,
    documentType,
    kind,
    localId: String(idsOnServer.get(localId) ?? localId),
    payload: nameByServerIds(operation.payload ?? {}, idsOnServer) as StoredRecord,
    isNew,
    ...(kind === 'delete' && { targetId, voucherType }),
    queuedAtRevision: storedNumber(operation.baseRevision),
  };
}

/** A document may name an account, a material or a model that was made on this desktop, too. */
function nameByServerIds(value: unknown, idsOnServer: ReadonlyMap<string, unknown>): unknown {
  // Only a text that equals a local id as a whole is replaced. One that merely contains such an
  // id, as a remark might, stays as typed.
  if (typeof value === 'string') return idsOnServer.get(value) ?? value;
  if (Array.isArray(value)) return value.map((item) => nameByServerIds(item, idsOnServer));
  if (!isRecord(value)) return value;
  // Builds new objects and writes nothing into the payload, so the queued operation keeps its
  // local ids.
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [name, nameByServerIds(field, idsOnServer)]),
  );
}

/**
 * The operation keeps its place, and with it the order of sending. If its id is no longer there,
 * nothing is added.
 */
function replaceInOutbox(outbox: OfflineOutbox, operation: OfflineOutboxOperation): void {
  outbox.operations = outbox.operations.map((queued) => (queued.id === operation.id ? operation : queued));
}

function noteSuccess(operation: OfflineOutboxOperation, execution: DocumentExecution): void {
  const { databaseName, documentType, localId } = operation;
  const { descriptor } = execution;
  const response = getMutationResultResponse(execution);
  const revision = storedNumber(response.revision) || 1;
  // Others may have queued, retried or cancelled meanwhile.
  const outbox = readOfflineOutbox();
  outbox.operations = outbox.operations.filter(({ id }) => id !== operation.id);
  // Searched after the removal, so the sent operation isn't among the later ones.
  const later = findOperationsOfDocument(outbox, operation);
  // Only a save under a local id needs a mapping, and only if the server named an id.
  // asStoredOnServer looks it up for the later operations of the document, and describeMutation
  // for documents that refer to it.
  if (operation.kind === 'save' && isOfflineLocalId(localId) && response.id) {
    outbox.idMappings[getOfflineMappingKey(databaseName, documentType, localId)] = {
      id: response.id as string | number,
      number: cleanText(response[descriptor.numberKey]),
      revision,
    };
  }
  // They were typed on top of what the server has stored now.
  for (const next of later) Object.assign(next, { baseRevision: revision, remoteRevision: revision });
  // Only the first later change gets the sent state as its former one. Those behind it follow a
  // change that still waits, so their former state is unaffected.
  if (later[0]) setStateBefore(later[0], { ...getOfflineOperationRecord(operation, outbox), revision });
  // The server's answer is stored first and the last waiting change is shown over it. In the
  // reverse order the user's newer typing would vanish from the copy.
  writeOutboxAndCopies(outbox, () => {
    const { numberKey } = descriptor;
    safelyPersistLocalDocumentOperation(operation, 'synced', { response, numberKey });
    showLastQueuedChange(outbox, operation);
  });
  notifyOfflineRecordSynced(operation, descriptor, execution.result);
  if (documentType === 'currency') notifyCurrencyRatesChanged(databaseName, response as unknown as Currency);
}

export function notifyOfflineRecordSynced(
  { databaseName, documentType, localId, targetId }: OfflineOutboxOperation,
  descriptor: OfflineDocumentDescriptor,
  result: StoredRecord,
): void {
  const response = getMutationResultResponse({ descriptor, result });
  // A delete may bring no id back, so the target stands in for it, and then the local id.
  sendEvent('onOfflineRecordSynced', {
    databaseName,
    documentType,
    localId,
    id: (response.id ?? targetId ?? localId) as string | number,
    number: cleanText(response[descriptor.numberKey]),
  });
}

const CHANGED_ELSEWHERE = 'عُدّل المستند من مستخدم آخر قبل إرسال هذه الحركة.';
const DELETED_ELSEWHERE = 'حُذف المستند على جهاز آخر قبل إرسال هذه الحركة.';

/** Answers whether the server can be reached. */
function noteFailure(sent: OfflineOutboxOperation, error: unknown): boolean {
  const conflict = parseConflictError(error);
  // Refusals of services name what was typed, and a material may be called "USB connector".
  const isOffline = error instanceof Error && 'code' in error && isOfflineNetworkError(error);
  // The user may have logged out or opened another company while the request ran. The error then
  // doesn't settle the fate of the document, and the operation goes on waiting as it does without
  // a network.
  const isLeft = !session.activeUserName || getActiveDatabaseName() !== sent.databaseName;
  const isInterrupted = isOffline || isLeft;
  const conflictMessage = conflict?.remoteDeleted ? DELETED_ELSEWHERE : CHANGED_ELSEWHERE;
  const lastError = conflict ? conflictMessage : messageOf(error);

  const outbox = readOfflineOutbox();
  // It can be missing when it was cancelled meanwhile. Nothing is noted on it then, but the answer
  // to the caller stays the same.
  const operation = outbox.operations.find(({ id }) => id === sent.id);
  if (operation) {
    // An interruption outranks a conflict, and a conflict outranks a plain failure. A doubt about
    // arrival is set by an error that leaves the outcome open, and an interruption carries over an
    // older one.
    Object.assign(operation, {
      status: isInterrupted ? 'pending' : conflict ? 'conflict' : 'failed',
      conflict,
      lastError,
      // A refusal settles an older doubt: the server has looked for the receipt.
      mayHaveArrived: mayBeCommitted(error) || (isInterrupted && sent.mayHaveArrived === true),
      updatedAt: currentTime(),
    });
    writeOutboxAndCopies(outbox, () => showLastQueuedChange(outbox, operation));
  }
  if (!isInterrupted) updateOfflineSyncState({ state: 'attention', lastError });
  // Only a lost connection gives false. Leaving the company gives true, although the operation
  // went back to 'pending'.
  return !isOffline;
}
