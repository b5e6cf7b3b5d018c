/** Invoices of which a test names only what matters to it, and the cards that they need. */
import type { InvoiceForm, InvoiceLineForm } from '../../contract/invoice-records.ts';
import { replaceDocumentService } from '../../data/saving/document-services.ts';
import { saveSqlServerDocument } from '../../data/saving/save-path.ts';
import { startStockChecks } from '../../inventory/stock-check.ts';
import { saveAccount, saveCurrency, saveMaterial, saveWarehouse } from '../../masters/testing/cards.ts';
import type { InvoicePropertyId } from '../../shared/documents/invoice-properties.ts';
import { snapshotInvoicePattern } from '../../shared/documents/pattern-snapshots.ts';
import type { InvoiceKindName } from '../invoices/invoice-kinds.ts';
import { followManufacturingCosts } from '../manufacturing/operation-costs.ts';
import { documentServices } from '../services.ts';

/** The services of documents, with the check of stock that each of their saves goes through. */
export function startInvoices(): void {
  startStockChecks();
  followManufacturingCosts();
  for (const [kind, service] of Object.entries(documentServices)) {
    replaceDocumentService(kind as InvoiceKindName, service);
  }
}

/** Tea and sugar by the piece and by the carton of 12, two warehouses, a customer and a supplier. */
export async function prepareInvoices(): Promise<void> {
  startInvoices();
  await saveWarehouse({ warehouseNumber: '1', warehouseName: 'الرئيسي' });
  await saveWarehouse({ warehouseNumber: '2', warehouseName: 'المعرض' });
  for (const [index, materialName] of ['شاي', 'سكر'].entries()) {
    const units = { unitName: 'قطعة', unit2Name: 'كرتونة', unit2Factor: '12' };
    await saveMaterial({ materialNumber: `M${index + 1}`, materialName, ...units });
  }
  await saveAccount({ accountNumber: '121900', accountName: 'سامر', partyType: 'customer' });
  await saveAccount({ accountNumber: '221900', accountName: 'شركة الغذاء', partyType: 'supplier' });
  await saveCurrency({ currencyName: 'TRY', rate: '40' });
  await saveCurrency({ currencyName: 'EUR', rate: '0.9' });
}

export const line = (item: string, quantity: number, price: number, more: Partial<InvoiceLineForm> = {}) => ({
  item,
  unit: 'قطعة',
  quantity,
  price,
  ...more,
});

export interface InvoiceOfTest extends Partial<InvoiceForm> {
  properties?: InvoicePropertyId[];
}

export const invoiceForm = ({ properties = [], ...form }: InvoiceOfTest = {}): InvoiceForm => ({
  supplier: 'سامر',
  currencyName: 'USD',
  equivalentRate: '1',
  exchangeRate: '1',
  paymentType: 'آجل',
  invoiceDate: '2026-05-14',
  warehouseName: '1 - الرئيسي',
  notes: '',
  patternId: '',
  patternSnapshot: snapshotInvoicePattern({
    invoiceProperties: ['autoJournalEntry', 'autoWarehouseTransfer', ...properties],
  }),
  documentStatus: '',
  rows: [line('شاي', 10, 3)],
  adjustmentRows: [],
  ...form,
});

export const saveInvoiceOf = (kind: InvoiceKindName, form?: InvoiceOfTest) =>
  saveSqlServerDocument(kind, invoiceForm(form));
