/** How documents are saved and deleted, on the one road that all of them take. */
import type { SaveForm } from '../contract/saved-documents.ts';
import type { DocumentServices } from '../data/saving/document-services.ts';
import type { InvoiceKindName } from './invoices/invoice-kinds.ts';
import { deleteInvoice, saveInvoice } from './invoices/save-invoice.ts';
import {
  deleteJournalEntry,
  deleteOpeningEntry,
  saveJournalEntry,
  saveOpeningEntry,
} from './journal/save-entry.ts';
import { deleteManufacturingOperation, saveManufacturingOperation } from './manufacturing/save-operation.ts';
import { deleteManufacturingBom, saveManufacturingBom } from './manufacturing/production-models.ts';
import { saveManufacturingOrder } from './manufacturing/production-orders.ts';
import { deleteBeginningInventory, saveBeginningInventory } from './stock/beginning-inventory.ts';
import { deleteTransferOperation, saveTransferOperation } from './stock/transfers.ts';

const invoiceService = <Kind extends InvoiceKindName>(kind: Kind) => ({
  save: (form: SaveForm<Kind>) => saveInvoice(kind, form),
  delete: (id: string | number) => deleteInvoice(kind, id),
});

export const documentServices = {
  'purchase-invoice': invoiceService('purchase-invoice'),
  'sales-invoice': invoiceService('sales-invoice'),
  'return-purchase-invoice': invoiceService('return-purchase-invoice'),
  'return-sales-invoice': invoiceService('return-sales-invoice'),
  'journal-entry': { save: saveJournalEntry, delete: deleteJournalEntry },
  'opening-entry': { save: saveOpeningEntry, delete: deleteOpeningEntry },
  'transfer-operation': { save: saveTransferOperation, delete: deleteTransferOperation },
  'beginning-inventory': { save: saveBeginningInventory, delete: deleteBeginningInventory },
  'manufacturing-operation': { save: saveManufacturingOperation, delete: deleteManufacturingOperation },
  'manufacturing-bom': { save: saveManufacturingBom, delete: deleteManufacturingBom },
  'manufacturing-order': { save: saveManufacturingOrder },
} satisfies Partial<DocumentServices>;
