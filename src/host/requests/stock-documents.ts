/** Transfers between warehouses and opening stock. */
import type { DocumentListOptions } from '../../contract/document-lists.ts';
import type { stockDocumentRequests } from '../../contract/stock-documents.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { readBeginningInventoryFromDatabase } from '../../documents/stock/beginning-inventory.ts';
import { readTransferOperationsFromDatabase } from '../../documents/stock/transfers.ts';
import { answer, deleteDocument, saveDocument, type Handlers } from './handlers.ts';

export const stockDocumentHandlers: Handlers<typeof stockDocumentRequests> = {
  saveTransferOperation: saveDocument('transfer-operation', 'تعذر حفظ العملية'),
  deleteTransferOperation: deleteDocument('transfer-operation', 'تعذر حذف العملية'),
  getTransferOperations: answer(
    (options: DocumentListOptions | void) =>
      readTransferOperationsFromDatabase(requireActiveDatabaseName(), options ?? undefined),
    'تعذر قراءة العمليات',
    { count: 0, operations: [] },
  ),

  saveBeginningInventory: saveDocument('beginning-inventory', 'تعذر حفظ بضاعة أول مدة'),
  deleteBeginningInventory: deleteDocument('beginning-inventory', 'تعذر حذف بضاعة أول مدة'),
  getBeginningInventory: answer(
    (options: DocumentListOptions | void) =>
      readBeginningInventoryFromDatabase(requireActiveDatabaseName(), options ?? undefined),
    'تعذر قراءة بضاعة أول مدة',
    { count: 0, entries: [] },
  ),
};
