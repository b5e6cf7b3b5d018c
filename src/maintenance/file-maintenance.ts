/** The maintenance operations of a company file, each run by its id. */
import type { FileMaintenanceResult } from '../contract/file-maintenance.ts';
import {
  isFileMaintenanceOperationId,
  type FileMaintenanceOperationId,
} from '../shared/maintenance-operations.ts';
import type { FileMaintenanceContext } from './context.ts';
import { auditFileStructure, updateDatabase, updateDefaultViews } from './structure.ts';

type Operation = (context: FileMaintenanceContext) => Promise<FileMaintenanceResult>;

const operations: Partial<Record<FileMaintenanceOperationId, Operation>> = {
  'audit-file-structure': auditFileStructure,
  'update-default-views': ({ companyPool }) => updateDefaultViews(companyPool),
  'update-database': updateDatabase,
};

export async function runFileMaintenanceOperation(
  id: string,
  context: FileMaintenanceContext = {},
): Promise<FileMaintenanceResult> {
  const operation = isFileMaintenanceOperationId(id) ? operations[id] : undefined;
  if (!operation) throw new Error('Unknown file maintenance operation');
  return operation(context);
}
