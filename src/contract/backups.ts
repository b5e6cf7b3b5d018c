/** Backup files of the open company. The host asks for the file, and for the consent, over the window that asked. */

import { withoutArgument, type BridgeResult } from './forms.ts';

export interface TableCount {
  count: number;
  name: string;
  schema: string;
}

/** What a backup says of itself. */
export interface BackupManifest {
  appVersion: string;
  checksumAlgorithm: 'sha256';
  /** As people know the file. Older backups don't tell. */
  companyName?: string;
  createdAt: string;
  databaseName: string;
  excludedArtifacts: string[];
  format: string;
  scope: string;
  snapshotChecksum: string;
  tableCounts: TableCount[];
  version: number;
}

interface CheckedBackup {
  ok: true;
  encrypted: boolean;
  manifest: BackupManifest;
}

export interface BackupWriteResult extends CheckedBackup {
  targetPath: string;
}

export interface BackupVerification extends CheckedBackup {
  tableCounts: TableCount[];
}

export interface RestoreResult extends CheckedBackup {
  restoredCounts: TableCount[];
  /** The backup was of the same firm: whoever may sign in today still may, and nobody else. */
  keepsUsers: boolean;
  /** What the file held before stands there. */
  safetyBackup?: string;
}

export const backupRequests = {
  createBackup: withoutArgument<BridgeResult<{ backup: BackupWriteResult }>>(),
  verifyBackup: withoutArgument<BridgeResult<{ verification: BackupVerification }>>(),
  /** Afterwards nobody is signed in. */
  restoreBackup: withoutArgument<BridgeResult<{ result: RestoreResult }>>(),
};
