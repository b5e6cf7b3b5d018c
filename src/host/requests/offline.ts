/** Saves that wait on this desktop for the server. */
import type { offlineRequests } from '../../contract/offline.ts';
import { getOfflineSyncStatus } from '../../data/offline/sync-status.ts';
import type { Handlers } from './handlers.ts';

export const offlineHandlers: Handlers<typeof offlineRequests> = {
  getOfflineSyncStatus: () => getOfflineSyncStatus(),
};
