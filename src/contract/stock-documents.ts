/** What windows ask about transfers between warehouses and opening stock. */

import type { DocumentListOptions, DocumentListResult } from './document-lists.ts';
import { withArgument } from './forms.ts';
import { deletes, saves } from './saved-documents.ts';
import type { BeginningInventoryEntry, TransferOperation } from './stock-document-records.ts';

export const stockDocumentRequests = {
  saveTransferOperation: saves<'transfer-operation'>(),
  deleteTransferOperation: deletes<'transfer-operation'>(),
  getTransferOperations: withArgument<
    DocumentListOptions | void,
    DocumentListResult<'operations', TransferOperation>
  >(),

  saveBeginningInventory: saves<'beginning-inventory'>(),
  deleteBeginningInventory: deletes<'beginning-inventory'>(),
  getBeginningInventory: withArgument<
    DocumentListOptions | void,
    DocumentListResult<'entries', BeginningInventoryEntry>
  >(),
};
