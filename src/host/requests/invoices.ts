/** Purchase and sales invoices and their returns. */
import type { invoiceRequests } from '../../contract/invoices.ts';
import type { DocumentListOptions } from '../../contract/document-lists.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import type { InvoiceKindName } from '../../documents/invoices/invoice-kinds.ts';
import { getInvoiceSuggestedPrice } from '../../documents/invoices/invoice-prices.ts';
import { getPurchaseInvoice, readInvoices } from '../../documents/invoices/read-invoices.ts';
import { markInvoicePrinted } from '../../documents/printed-copies.ts';
import { answer, deleteDocument, saveDocument, type Handlers } from './handlers.ts';

const couldNotSave = 'تعذر حفظ الفاتورة';
const couldNotDelete = 'تعذر حذف الفاتورة';

const listsInvoices = (kind: InvoiceKindName) =>
  answer(
    (options: DocumentListOptions | void) =>
      readInvoices(requireActiveDatabaseName(), kind, options ?? undefined),
    'تعذر قراءة الفواتير',
    { count: 0, invoices: [] },
  );

export const invoiceHandlers: Handlers<typeof invoiceRequests> = {
  savePurchaseInvoice: saveDocument('purchase-invoice', couldNotSave),
  saveSalesInvoice: saveDocument('sales-invoice', couldNotSave),
  saveReturnPurchaseInvoice: saveDocument('return-purchase-invoice', couldNotSave),
  saveReturnSalesInvoice: saveDocument('return-sales-invoice', couldNotSave),
  deletePurchaseInvoice: deleteDocument('purchase-invoice', couldNotDelete),
  deleteSalesInvoice: deleteDocument('sales-invoice', couldNotDelete),
  deleteReturnPurchaseInvoice: deleteDocument('return-purchase-invoice', couldNotDelete),
  deleteReturnSalesInvoice: deleteDocument('return-sales-invoice', couldNotDelete),

  getPurchaseInvoices: listsInvoices('purchase-invoice'),
  getSalesInvoices: listsInvoices('sales-invoice'),
  getReturnPurchaseInvoices: listsInvoices('return-purchase-invoice'),
  getReturnSalesInvoices: listsInvoices('return-sales-invoice'),
  getPurchaseInvoice: answer(
    (position: string | number) => getPurchaseInvoice(position),
    'تعذر قراءة الفاتورة',
    { count: 0, position: 1, invoice: null },
  ),
  markInvoicePrinted: answer(markInvoicePrinted, 'تعذر تسجيل الطباعة'),
  getInvoiceSuggestedPrice: answer(
    async (request) => ({ suggestion: await getInvoiceSuggestedPrice(request) }),
    'تعذر قراءة السعر المقترح',
  ),
};
