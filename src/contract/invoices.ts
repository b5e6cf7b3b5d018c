/** What windows ask about invoices. */

import type { DocumentVariant } from '../shared/documents/document-kinds.ts';
import type { DocumentListExtras, DocumentListOptions } from './document-lists.ts';
import { withArgument, type BridgeResult, type ListResult } from './forms.ts';
import type { InvoiceRecord } from './invoice-records.ts';

const listsInvoices = withArgument<
  DocumentListOptions | void,
  ListResult<'invoices', InvoiceRecord> & DocumentListExtras
>();

export type PrintedVariant = Exclude<DocumentVariant, 'opening'>;

export interface SuggestedPrice {
  price: number;
  currencyName: string;
}

export const invoiceRequests = {
  getPurchaseInvoices: listsInvoices,
  getSalesInvoices: listsInvoices,
  getReturnPurchaseInvoices: listsInvoices,
  getReturnSalesInvoices: listsInvoices,

  /** By its place among all purchase invoices. Null at the place after the last: a new one. */
  getPurchaseInvoice: withArgument<
    string | number,
    BridgeResult<{ count: number; position: number; invoice: InvoiceRecord | null; loading: false }>
  >(),
  /** Counts a printed copy. 0 where there is no such document. */
  markInvoicePrinted: withArgument<
    { id: string | number | null; variant: PrintedVariant },
    BridgeResult<{ printCount: number }>
  >(),
  /** The customer's last price of a material, or else its last purchase price. */
  getInvoiceSuggestedPrice: withArgument<
    { materialId: string | number; documentType: string; partyName: string; unitName: string },
    BridgeResult<{ suggestion: SuggestedPrice | null }>
  >(),
};
