/**
 * Sends what waits in the outbox, one operation after the other in the order in which they were made. A document whose
 * operation is refused holds back its own later ones, and those that name it; all others go on.
 */
import { readOfflineOutbox } from '../../local/outbox.ts';
import {
  getQueuedDocumentKey,
  isOfflineLocalId,
  type OfflineOutbox,
  type OfflineOutboxOperation,
} from '../../local/outbox-records.ts';
import { currentTime } from '../../local/protected-storage.ts';
import { OFFLINE_SYNC_RETRY_DELAY_MS, syncSettings } from '../../local/sync-settings.ts';
import { cleanText } from '../../shared/values.ts';
import { scheduleAccountingDocumentChangeListener } from '../change-listener.ts';
import { withCompanyClient } from '../clients.ts';
import { endLocalMode } from '../saving/save-path.ts';
import { getActiveDatabaseName, session } from '../session.ts';
import { messageOf, sendOperation } from './send-operation.ts';
import {
  getOfflineSyncStatus,
  hasFailed,
  settleOfflineSyncState,
  updateOfflineSyncState,
} from './sync-status.ts';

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
    if (!(await sendOperation(operation, outbox))) return waitForServer();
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
