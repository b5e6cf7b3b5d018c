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
}

export const backupRequests = {
  createBackup: withoutArgument<BridgeResult<{ backup: BackupWriteResult }>>(),
  verifyBackup: withoutArgument<BridgeResult<{ verification: BackupVerification }>>(),
  /** Afterwards nobody is signed in: the file has the users of the backup. */
  restoreBackup: withoutArgument<BridgeResult<{ result: RestoreResult }>>(),
};
