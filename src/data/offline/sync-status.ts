/** How this desktop stands with the server, as the main window shows it. */
import type { OfflineSyncStatus } from '../../contract/events.ts';
import { countOfflineOperations, readOfflineOutbox } from '../../local/outbox.ts';
import type { OfflineOutboxOperation } from '../../local/outbox-records.ts';
import { cleanText } from '../../shared/values.ts';
import { sendEvent } from '../notices.ts';
import { getActiveDatabaseName, session } from '../session.ts';

type SyncState = Pick<OfflineSyncStatus, 'state' | 'lastError' | 'lastSyncedAt'>;

let offlineSyncState: SyncState = { state: 'idle', lastError: '', lastSyncedAt: '' };

let activeOfflineSyncOperationId = '';

/** Until the server has answered, nobody else changes or removes the operation. Empty: nothing is being sent. */
export function setActiveOfflineSyncOperation(id: string): void {
  activeOfflineSyncOperationId = id;
}

export const isBeingSent = ({ id }: OfflineOutboxOperation): boolean =>
  id !== '' && id === activeOfflineSyncOperationId;

/** As the connection was found last, whatever is shown in local mode. */
export const isKnownToBeOffline = (): boolean => offlineSyncState.state === 'offline';

/** Empty while no company is open: then all companies count. */
export const operationsOf = (databaseName: string): OfflineOutboxOperation[] =>
  readOfflineOutbox().operations.filter(
    (operation) => !databaseName.trim() || cleanText(operation.databaseName) === databaseName.trim(),
  );

export const hasFailed = ({ status }: OfflineOutboxOperation): boolean =>
  status === 'failed' || status === 'conflict';

export const getOfflineSyncStatus = (databaseName = getActiveDatabaseName()): OfflineSyncStatus => ({
  ...offlineSyncState,
  ...(session.localReadOnlyMode && { state: 'offline' }),
  readOnly: false,
  localMode: session.localReadOnlyMode,
  ...countOfflineOperations(databaseName),
});

export const sendOfflineSyncStatus = (): void => sendEvent('onOfflineSyncStatus', getOfflineSyncStatus());

export function updateOfflineSyncState(patch: Partial<SyncState> = {}): void {
  offlineSyncState = { ...offlineSyncState, ...patch };
  sendOfflineSyncStatus();
}

/** After a change of the outbox its counts say what the state is. */
export function settleOfflineSyncState(
  { failedCount, pendingCount, lastError }: OfflineSyncStatus,
  more: Partial<SyncState> = {},
): void {
  const settled = pendingCount > 0 ? 'pending' : 'synced';
  updateOfflineSyncState({
    state: failedCount > 0 ? 'attention' : settled,
    lastError: failedCount > 0 ? lastError : '',
    ...more,
  });
}
