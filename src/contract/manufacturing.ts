/** What windows ask about production. */

import type { DocumentListOptions, DocumentListResult } from './document-lists.ts';
import { withArgument, withoutArgument, type BridgeResult } from './forms.ts';
import type { ManufacturingBom, ManufacturingOperation } from './manufacturing-records.ts';
import type { ManufacturingOrder } from './production-records.ts';
import { deletes, saves } from './saved-documents.ts';
import type { ManufacturingVarianceFilters, ManufacturingVarianceReport } from './variance-records.ts';

export const manufacturingRequests = {
  /** In the order in which they were created. */
  listManufacturingBoms: withoutArgument<BridgeResult<{ boms: ManufacturingBom[]; loading: false }>>(),
  saveManufacturingBom: saves<'manufacturing-bom'>(),
  deleteManufacturingBom: deletes<'manufacturing-bom'>(),

  saveManufacturingOperation: saves<'manufacturing-operation'>(),
  deleteManufacturingOperation: deletes<'manufacturing-operation'>(),
  /** In the order in which they were created. */
  getManufacturingOperations: withArgument<
    DocumentListOptions | void,
    DocumentListResult<'operations', ManufacturingOperation>
  >(),

  /** In the order in which they were created. */
  listManufacturingOrders: withoutArgument<BridgeResult<{ orders: ManufacturingOrder[]; loading: false }>>(),
  saveManufacturingOrder: saves<'manufacturing-order'>(),

  getManufacturingVarianceReport: withArgument<
    ManufacturingVarianceFilters | void,
    BridgeResult<ManufacturingVarianceReport & { local: false; source: 'sqlserver' }>
  >(),
};
