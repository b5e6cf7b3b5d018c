/** One operation at a time on the open company file. The host asks for the consent, over the window that asked. */

import type { FileMaintenanceOperationId } from '../shared/maintenance-operations.ts';
import type { AccountingEngineResult } from './engine-reports.ts';
import { withArgument, type BridgeResult } from './forms.ts';

/** An operation adds figures of its own. It ended with notes when `healthy` is false or `issueCount` above 0. */
export interface FileMaintenanceResult {
  /** Of audits: nothing was found. */
  healthy?: boolean;
  /** All that was found, also where `details` are fewer. */
  issueCount?: number;
  details?: readonly string[];
  /** What the structure of the file lacks. */
  issues?: readonly string[];
  /** Null: the operation went without it. */
  rebuild?: AccountingEngineResult | null;
  /** A company file that was made: its name, and that of its database. */
  newFile?: string;
  /** What the file held before stands there. */
  safetyBackup?: string;
  completedAt?: string;
}

export const fileMaintenanceRequests = {
  runFileMaintenance: withArgument<FileMaintenanceOperationId, BridgeResult<FileMaintenanceResult>>(),
};
