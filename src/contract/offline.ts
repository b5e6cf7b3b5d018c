/** Saves that wait on this desktop for the server. */

import type { DocumentKind } from '../shared/documents/document-kinds.ts';
import type { OfflineSyncStatus } from './events.ts';
import { withArgument, withoutArgument } from './forms.ts';

/** One row of the queue window. */
export interface OfflineSyncQueueRow {
  id: string;
  databaseName: string;
  documentType: DocumentKind;
  documentLabel: string;
  kind: 'save' | 'delete';
  actionLabel: string;
  status: 'pending' | 'syncing' | 'failed' | 'conflict';
  reference: string;
  name: string;
  /** What the document comes to in its currency. 0 for a card. */
  amount: number;
  currencyName: string;
  documentDate: string;
  createdAt: string;
  updatedAt: string;
  lastError: string;
  canCancel: boolean;
  canRetry: boolean;
  cancelBlockedReason: string;
}

export type OfflineQueueAnswer =
  { ok: true; status: OfflineSyncStatus; operations: OfflineSyncQueueRow[] } | { ok: false; error: string };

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
