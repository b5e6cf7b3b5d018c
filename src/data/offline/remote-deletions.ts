/** What happens on this desktop when another one deletes a document. */
import { safelyPersistLocalDocumentOperation, writeDeletionMark } from '../../local/document-copies.ts';
import { readOfflineOutbox, writeOfflineOutbox } from '../../local/outbox.ts';
import { getQueuedDocumentMapping } from '../../local/outbox-records.ts';
import { currentTime } from '../../local/protected-storage.ts';
import { getOfflineDocumentDescriptor } from '../../shared/documents/document-kinds.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText } from '../../shared/values.ts';
import { updateOfflineSyncState } from './sync-status.ts';

const DELETED_ELSEWHERE = 'The record was deleted on another device while local changes were pending.';

/** Queued changes of the document become conflicts, for the user to resolve. */
export function applyRemoteDocumentDeletion(
  databaseName: string,
  documentType: string,
  documentId: unknown,
  revision: unknown = 1,
): { conflicted: boolean } {
  // Ids may come as numbers or texts. Cleaned to text, 7 and '7' are equal in the comparison
  // below.
  const [database, kind, id] = [databaseName, documentType, documentId].map(cleanText) as [
    string,
    string,
    string,
  ];
  if (!database || !kind || !id) return { conflicted: false };

  const outbox = readOfflineOutbox();
  // An operation may know the document by its target, by the id in its payload or record, or by
  // the server id that an earlier send mapped to its local id. One match is enough.
  const queued = outbox.operations.filter(
    (operation) =>
      operation.databaseName === database &&
      operation.documentType === kind &&
      [
        operation.targetId,
        operation.payload?.id,
        operation.record?.id,
        getQueuedDocumentMapping(outbox, database, kind, operation.localId)?.id,
      ].some((candidate) => cleanText(candidate) === id),
  );
  if (queued.length === 0) {
    getOfflineDocumentDescriptor(kind); // Refuses a kind that nobody knows.
    writeDeletionMark(database, kind, id, revision);
    return { conflicted: false };
  }
  // The operations are changed in place within the outbox read above, so the one write after the
  // loop stores them all.
  for (const operation of queued) {
    // A missing or zero revision counts as 1. A change based on 2 and a deletion at 5 give
    // expected 2 and current 5. remoteDeleted keeps a later retry from taking over the 5.
    const conflict = {
      expectedRevision: storedNumber(operation.baseRevision) || 1,
      currentRevision: storedNumber(revision) || 1,
      remoteDeleted: true,
    };
    Object.assign(operation, {
      status: 'conflict',
      conflict,
      lastError: DELETED_ELSEWHERE,
      updatedAt: currentTime(),
    });
    // The document's copy gets the same conflict and message as the queue, so the two tell the
    // user the same.
    safelyPersistLocalDocumentOperation(operation, 'conflict', { conflict, lastError: DELETED_ELSEWHERE });
  }
  writeOfflineOutbox(outbox);
  updateOfflineSyncState({ state: 'attention', lastError: DELETED_ELSEWHERE });
  return { conflicted: true };
}
