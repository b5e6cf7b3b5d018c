/** Saves that wait on this desktop for the server. */

import type { OfflineSyncStatus } from './events.ts';
import { withArgument, withoutArgument } from './forms.ts';
import type { OfflineQueueAnswer } from './sql-server.ts';

/** Of the open company. */
export const offlineRequests = {
  getOfflineSyncStatus: withoutArgument<OfflineSyncStatus>(),
  getOfflineSyncOperations: withoutArgument<OfflineQueueAnswer>(),
  /** Everything that failed. */
  retryOfflineSync: withoutArgument<OfflineSyncStatus>(),
  retryOfflineSyncOperation: withArgument<string, OfflineQueueAnswer>(),
  cancelOfflineSyncOperation: withArgument<string, OfflineQueueAnswer>(),
  /** At the pointer: what waits, and another try. */
  showOfflineSyncContextMenu: withoutArgument<true>(),
};
