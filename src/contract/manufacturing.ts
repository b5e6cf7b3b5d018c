/** What windows ask about production. */

import type { DocumentListExtras, DocumentListOptions } from './document-lists.ts';
import { withArgument, withoutArgument, type BridgeResult } from './forms.ts';
import type {
  ManufacturingBom,
  ManufacturingMovement,
  ManufacturingOperation,
} from './manufacturing-records.ts';
import type { ManufacturingOrder } from './production-records.ts';
import { deletes, saves } from './saved-documents.ts';
import type { ManufacturingVarianceFilters, ManufacturingVarianceReport } from './variance-records.ts';

interface OperationListOptions extends DocumentListOptions {
  /** Instead of whole operations, finished rows of those in this period, the newest first: 5,000 operations are 8 MB. */
  movements?: { fromDate: string; toDate: string };
}

interface OperationList extends DocumentListExtras {
  count: number;
  loading?: false;
  operations: ManufacturingOperation[];
  movements?: ManufacturingMovement[];
}

export const manufacturingRequests = {
  /** In the order in which they were created. */
  listManufacturingBoms: withoutArgument<BridgeResult<{ boms: ManufacturingBom[]; loading: false }>>(),
  saveManufacturingBom: saves<'manufacturing-bom'>(),
  deleteManufacturingBom: deletes<'manufacturing-bom'>(),

  saveManufacturingOperation: saves<'manufacturing-operation'>(),
  deleteManufacturingOperation: deletes<'manufacturing-operation'>(),
  /** In the order in which they were created. */
  getManufacturingOperations: withArgument<OperationListOptions | void, BridgeResult<OperationList>>(),

  /** In the order in which they were created. */
  listManufacturingOrders: withoutArgument<BridgeResult<{ orders: ManufacturingOrder[]; loading: false }>>(),
  saveManufacturingOrder: saves<'manufacturing-order'>(),

  getManufacturingVarianceReport: withArgument<
    ManufacturingVarianceFilters | void,
    BridgeResult<ManufacturingVarianceReport & { local: false; source: 'sqlserver' }>
  >(),
};
