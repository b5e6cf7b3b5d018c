/** What windows ask about invoices. */

import type { DocumentVariant } from '../shared/documents/document-kinds.ts';
import type { InvoicePatternPolicy } from '../shared/documents/invoice-calculation.ts';
import type { DocumentListOptions, DocumentListResult } from './document-lists.ts';
import { withArgument, type BridgeResult } from './forms.ts';
import type { InvoiceRecord } from './invoice-records.ts';
import { deletes, saves } from './saved-documents.ts';

const listsInvoices = withArgument<
  DocumentListOptions | void,
  DocumentListResult<'invoices', InvoiceRecord>
>();

export type PrintedVariant = Exclude<DocumentVariant, 'opening'>;

export interface SuggestedPrice {
  price: number;
  currencyName: string;
  /** For a sale: nobody has paid a price yet, so it is what the goods cost. */
  isPurchasePrice?: boolean;
}

/** Whether a price has its tax inside or gets it on top. */
export interface PriceTax {
  taxMode: InvoicePatternPolicy['taxMode'];
  taxRate: number;
}

export interface SuggestedPriceRequest extends Partial<PriceTax> {
  materialId: string | number;
  /** "sales" or "purchase" */
  documentType?: string;
  /** Where the name is that of a card. */
  partyAccountId?: string | number;
  partyName?: string;
  unitName?: string;
  /** Of the invoice: the price comes in its currency, at the rates of its day. */
  currencyName?: string;
  invoiceDate?: string;
}

export const invoiceRequests = {
  savePurchaseInvoice: saves<'purchase-invoice'>(),
  saveSalesInvoice: saves<'sales-invoice'>(),
  saveReturnPurchaseInvoice: saves<'return-purchase-invoice'>(),
  saveReturnSalesInvoice: saves<'return-sales-invoice'>(),
  deletePurchaseInvoice: deletes<'purchase-invoice'>(),
  deleteSalesInvoice: deletes<'sales-invoice'>(),
  deleteReturnPurchaseInvoice: deletes<'return-purchase-invoice'>(),
  deleteReturnSalesInvoice: deletes<'return-sales-invoice'>(),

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
    SuggestedPriceRequest,
    BridgeResult<{ suggestion: SuggestedPrice | null }>
  >(),
};
