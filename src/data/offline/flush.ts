/**
 * Sends what waits in the outbox, one operation after the other in the order in which they were made. A document whose
 * operation is refused holds back its own later ones, and those that name it; all others go on.
 */
import { safelyPersistLocalDocumentOperation, showLastQueuedChange } from '../../local/document-copies.ts';
import { readOfflineOutbox, writeOfflineOutbox } from '../../local/outbox.ts';
import {
  findOperationsOfDocument,
  getOfflineMappingKey,
  getOfflineOperationRecord,
  getQueuedDocumentKey,
  getQueuedDocumentMapping,
  identityOnServer,
  isOfflineLocalId,
  setStateBefore,
  type OfflineOutbox,
  type OfflineOutboxOperation,
  type StoredRecord,
} from '../../local/outbox-records.ts';
import { currentTime } from '../../local/protected-storage.ts';
import { getLocalPrimaryDatabase } from '../../local/store.ts';
import { OFFLINE_SYNC_RETRY_DELAY_MS, syncSettings } from '../../local/sync-settings.ts';
import { writeTogether } from '../../local/tables.ts';
import type { Currency } from '../../contract/records.ts';
import type { OfflineDocumentDescriptor } from '../../shared/documents/document-kinds.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, isRecord } from '../../shared/values.ts';
import { scheduleAccountingDocumentChangeListener } from '../change-listener.ts';
import { withCompanyClient } from '../clients.ts';
import { notifyCurrencyRatesChanged, sendEvent } from '../notices.ts';
import {
  getMutationResultResponse,
  type DocumentExecution,
  type DocumentOperation,
} from '../saving/document-services.ts';
import { parseConflictError } from '../saving/queued-mutations.ts';
import {
  announceMutation,
  endLocalMode,
  executeOfflineDocumentDelete,
  executeOfflineDocumentSave,
} from '../saving/save-path.ts';
import { isOfflineNetworkError, mayBeCommitted } from '../server/failures.ts';
import { getActiveDatabaseName, session } from '../session.ts';
import {
  getOfflineSyncStatus,
  hasFailed,
  sendOfflineSyncStatus,
  setActiveOfflineSyncOperation,
  settleOfflineSyncState,
  updateOfflineSyncState,
} from './sync-status.ts';

const messageOf = (error: unknown): string =>
  cleanText(error instanceof Error ? error.message : error) || 'تعذر المزامنة';

let timer: NodeJS.Timeout | undefined;
let running: Promise<void> | null = null;

export function scheduleOfflineSync(delay = 0): void {
  if (!syncSettings.CLOUD_SYNC_ENABLED || syncSettings.SQL_SERVER_DIRECT_WRITES) return;
  clearTimeout(timer);
  timer = setTimeout(() => void flushOfflineOutbox().catch(() => undefined), delay);
  timer.unref();
}

/** Who asks while it runs waits for the same run. */
export async function flushOfflineOutbox(): Promise<void> {
  if (!syncSettings.CLOUD_SYNC_ENABLED) return;
  running ??= run().finally(() => (running = null));
  await running;
}

async function run(): Promise<void> {
  if (session.localReadOnlyMode && !(await reconnectLocalMode())) return waitForServer();
  try {
    await sendQueue();
  } catch (error) {
    // This desktop's own store can't be written. The operation stays, and is tried again.
    updateOfflineSyncState({ state: 'attention', lastError: messageOf(error) });
    throw error;
  }
}

function waitForServer(): void {
  updateOfflineSyncState({ state: 'offline', lastError: '' });
  scheduleOfflineSync(OFFLINE_SYNC_RETRY_DELAY_MS);
}

/** What waits belongs into what is about to be read. Only who asks for a refresh waits until it has been sent. */
export async function flushBeforeReading(isRefresh: boolean): Promise<void> {
  const flushed = flushOfflineOutbox().catch(() => undefined);
  if (isRefresh) await flushed;
}

export async function reconnectLocalMode(): Promise<boolean> {
  const databaseName = getActiveDatabaseName();
  if (!databaseName) return false;
  try {
    await withCompanyClient(databaseName, (client) => client.query('SELECT 1'));
    await endLocalMode();
  } catch {
    return false;
  }
  updateOfflineSyncState({ state: 'pending', lastError: '' });
  scheduleAccountingDocumentChangeListener(databaseName);
  return true;
}

// ── one run ──────────────────────────────────────────────────────────────────────────────────────────────────

async function sendQueue(): Promise<void> {
  // Another company may be opened, or the user signed out, while the server is at work.
  while (session.activeUserName && getActiveDatabaseName()) {
    const databaseName = getActiveDatabaseName();
    const outbox = readOfflineOutbox();
    const operation = findNextOperation(databaseName, outbox);
    if (!operation) return settle(databaseName, outbox);
    if (!(await send(operation, outbox))) return;
  }
  updateOfflineSyncState({ state: 'pending' });
}

function findNextOperation(databaseName: string, outbox: OfflineOutbox): OfflineOutboxOperation | undefined {
  const heldBack = new Set<string>();
  const unknownIds: string[] = [];
  return outbox.operations
    .filter((operation) => cleanText(operation.databaseName) === databaseName)
    .find((operation) => {
      const key = getQueuedDocumentKey(outbox, operation);
      const names = unknownIds.length ? JSON.stringify(operation.payload ?? {}) : '';
      const waits = heldBack.has(key) || unknownIds.some((id) => names.includes(JSON.stringify(id)));
      if (!waits && !hasFailed(operation)) return true;
      heldBack.add(key);
      if (operation.isNew && isOfflineLocalId(operation.localId)) unknownIds.push(operation.localId);
      return false;
    });
}

function settle(databaseName: string, { operations }: OfflineOutbox): void {
  const status = getOfflineSyncStatus(databaseName);
  const failed = operations.find(
    (operation) => cleanText(operation.databaseName) === databaseName && hasFailed(operation),
  );
  settleOfflineSyncState(status, {
    ...(failed && { lastError: failed.lastError || status.lastError || 'تعذر مزامنة حركة محفوظة' }),
    ...(status.pendingCount === 0 && { lastSyncedAt: currentTime() }),
  });
}

// ── one operation ────────────────────────────────────────────────────────────────────────────────────────────

/** False: the server can't be reached. */
async function send(queued: OfflineOutboxOperation, outbox: OfflineOutbox): Promise<boolean> {
  const operation = asStoredOnServer(queued, outbox);
  const mutation = describeMutation(operation, outbox);
  setActiveOfflineSyncOperation(operation.id);
  try {
    replaceInOutbox(outbox, { ...operation, status: 'syncing', updatedAt: currentTime() });
    writeChange(outbox, () => showLastQueuedChange(outbox, operation));
    updateOfflineSyncState({ state: 'syncing', lastError: '' });
    let execution: DocumentExecution;
    try {
      execution = await (operation.kind === 'delete'
        ? executeOfflineDocumentDelete(mutation)
        : executeOfflineDocumentSave(mutation));
    } catch (error) {
      return noteFailure(operation, error);
    }
    noteSuccess(operation, execution);
    announceMutation(mutation, execution);
    return true;
  } finally {
    setActiveOfflineSyncOperation('');
    sendOfflineSyncStatus();
  }
}

/** The document was created here, and an earlier operation has brought it to the server since. */
function asStoredOnServer(operation: OfflineOutboxOperation, outbox: OfflineOutbox): OfflineOutboxOperation {
  const { databaseName, documentType, localId, payload = {} } = operation;
  const mapping = getQueuedDocumentMapping(outbox, databaseName, documentType, localId);
  if (!mapping?.id) return operation;
  if (operation.kind === 'delete') return { ...operation, targetId: String(mapping.id) };
  const identity = identityOnServer(documentType, payload, mapping);
  const baseRevision = storedNumber(operation.baseRevision) || storedNumber(mapping.revision) || 1;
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
  const prefix = getOfflineMappingKey(databaseName, '', '').slice(0, -2);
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
  if (typeof value === 'string') return idsOnServer.get(value) ?? value;
  if (Array.isArray(value)) return value.map((item) => nameByServerIds(item, idsOnServer));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [name, nameByServerIds(field, idsOnServer)]),
  );
}

function replaceInOutbox(outbox: OfflineOutbox, operation: OfflineOutboxOperation): void {
  outbox.operations = outbox.operations.map((queued) => (queued.id === operation.id ? operation : queued));
}

/** The outbox and the copies change together, or a list would show the document twice after a crash. */
function writeChange(outbox: OfflineOutbox, writeCopies: () => void): void {
  writeTogether(getLocalPrimaryDatabase(), () => {
    writeOfflineOutbox(outbox);
    writeCopies();
  });
}

function noteSuccess(operation: OfflineOutboxOperation, execution: DocumentExecution): void {
  const { databaseName, documentType, localId } = operation;
  const { descriptor } = execution;
  const response = getMutationResultResponse(execution);
  const revision = storedNumber(response.revision) || 1;
  // Others may have queued, retried or cancelled meanwhile.
  const outbox = readOfflineOutbox();
  outbox.operations = outbox.operations.filter(({ id }) => id !== operation.id);
  const later = findOperationsOfDocument(outbox, operation);
  if (operation.kind === 'save' && isOfflineLocalId(localId) && response.id) {
    outbox.idMappings[getOfflineMappingKey(databaseName, documentType, localId)] = {
      id: response.id as string | number,
      number: cleanText(response[descriptor.numberKey]),
      revision,
    };
  }
  // They were typed on top of what the server has stored now.
  for (const next of later) Object.assign(next, { baseRevision: revision, remoteRevision: revision });
  if (later[0]) setStateBefore(later[0], { ...getOfflineOperationRecord(operation, outbox), revision });
  writeChange(outbox, () => {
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
  const isLeft = !session.activeUserName || getActiveDatabaseName() !== sent.databaseName;
  const isInterrupted = isOffline || isLeft;
  const conflictMessage = conflict?.remoteDeleted ? DELETED_ELSEWHERE : CHANGED_ELSEWHERE;
  const lastError = conflict ? conflictMessage : messageOf(error);

  const outbox = readOfflineOutbox();
  const operation = outbox.operations.find(({ id }) => id === sent.id);
  if (operation) {
    Object.assign(operation, {
      status: isInterrupted ? 'pending' : conflict ? 'conflict' : 'failed',
      conflict,
      lastError,
      // A refusal settles an older doubt: the server has looked for the receipt.
      mayHaveArrived: mayBeCommitted(error) || (isInterrupted && sent.mayHaveArrived === true),
      updatedAt: currentTime(),
    });
    writeChange(outbox, () => showLastQueuedChange(outbox, operation));
  }
  if (isOffline) waitForServer();
  else if (!isInterrupted) updateOfflineSyncState({ state: 'attention', lastError });
  return !isOffline;
}
