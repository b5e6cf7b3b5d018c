/** Saves that wait on this desktop for the server. */
import type { offlineRequests } from '../../contract/offline.ts';
import {
  cancelOfflineSyncOperation,
  listOfflineSyncOperations,
  retryOfflineSyncOperations,
} from '../../data/offline/sync-queue.ts';
import { getOfflineSyncStatus } from '../../data/offline/sync-status.ts';
import { getDesktop } from '../state.ts';
import { openWindow } from '../windows/open.ts';
import type { Handlers } from './handlers.ts';

export const offlineHandlers: Handlers<typeof offlineRequests> = {
  getOfflineSyncStatus: () => getOfflineSyncStatus(),
  getOfflineSyncOperations: () => ({
    ok: true,
    status: getOfflineSyncStatus(),
    operations: listOfflineSyncOperations(),
  }),
  retryOfflineSync() {
    retryOfflineSyncOperations();
    return getOfflineSyncStatus();
  },
  retryOfflineSyncOperation: retryOfflineSyncOperations,
  cancelOfflineSyncOperation,
  showOfflineSyncContextMenu(from) {
    const { pendingCount, readOnly } = getOfflineSyncStatus();
    getDesktop().menu(
      [
        {
          text: 'عرض العمليات المعلقة',
          run: () => openWindow('offline-sync-queue'),
        },
        'line',
        {
          text: 'إعادة محاولة المزامنة',
          enabled: pendingCount > 0 && !readOnly,
          run: () => void retryOfflineSyncOperations(),
        },
      ],
      from,
    );
    return true;
  },
};
