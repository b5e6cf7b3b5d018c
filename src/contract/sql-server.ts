/** The SQL Server that the program works with, and what this desktop still has to send to it. */
import type { OfflineSyncStatus } from './events.ts';
import type { DocumentKind } from './records.ts';

export interface SqlServerSettings {
  server: string;
  instance: string;
  /** The catalog of company files. */
  database: string;
  authMode: 'windows' | 'sql';
  user: string;
  encrypt: boolean;
  trustServerCertificate: boolean;
}

export interface SqlServerStatus extends SqlServerSettings {
  ok: boolean;
  state: 'unconfigured' | 'connecting' | 'ready' | 'error';
  hasStoredPassword: boolean;
  /** Who the program connects as. */
  login: string;
  /** What the set-up tool wrote last. */
  details?: string;
  error: string;
}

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
