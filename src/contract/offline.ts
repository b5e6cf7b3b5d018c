/** Saves that wait on this desktop for the server. */

import type { OfflineSyncStatus } from './events.ts';
import { withoutArgument } from './forms.ts';

export const offlineRequests = {
  /** Of the open company. */
  getOfflineSyncStatus: withoutArgument<OfflineSyncStatus>(),
  /** At the pointer: what waits, and another try. */
  showOfflineSyncContextMenu: withoutArgument<true>(),
};
