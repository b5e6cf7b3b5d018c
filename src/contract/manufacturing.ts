/** What windows ask about production. */

import { withoutArgument, type BridgeResult } from './forms.ts';
import type { ManufacturingBom } from './manufacturing-records.ts';
import { deletes, saves } from './saved-documents.ts';

export const manufacturingRequests = {
  /** In the order in which they were created. */
  listManufacturingBoms: withoutArgument<BridgeResult<{ boms: ManufacturingBom[]; loading: false }>>(),
  saveManufacturingBom: saves<'manufacturing-bom'>(),
  deleteManufacturingBom: deletes<'manufacturing-bom'>(),
};
