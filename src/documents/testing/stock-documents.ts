/** Transfers and opening entries of which a test names only what matters to it. The cards come from `prepareInvoices`. */
import type {
  BeginningInventoryForm,
  OpeningLineForm,
  TransferForm,
} from '../../contract/stock-document-records.ts';
import { saveSqlServerDocument } from '../../data/saving/save-path.ts';
import type { InvoicePropertyId } from '../../shared/documents/invoice-properties.ts';
import { snapshotInvoicePattern } from '../../shared/documents/pattern-snapshots.ts';

export const moved = (item: string, quantity: number | string, unit = 'قطعة') => ({ item, unit, quantity });

export const transferForm = (form: Partial<TransferForm> = {}): TransferForm => ({
  fromWarehouseName: 'الرئيسي',
  toWarehouseName: 'المعرض',
  operationDate: '2026-05-14',
  currencyName: 'USD',
  equivalentRate: '1',
  exchangeRate: '1',
  notes: '',
  rows: [moved('شاي', 1)],
  ...form,
});

export const saveTransfer = (form?: Partial<TransferForm>) =>
  saveSqlServerDocument('transfer-operation', transferForm(form));

export const opened = (
  item: string,
  quantity: number,
  cost: number | string,
  more: Partial<OpeningLineForm> = {},
): OpeningLineForm => ({ item, unit: 'قطعة', quantity, cost, ...more });

export interface OpeningOfTest extends Partial<BeginningInventoryForm> {
  properties?: InvoicePropertyId[];
}

export const openingForm = ({ properties = [], ...form }: OpeningOfTest = {}): BeginningInventoryForm => ({
  warehouseName: 'الرئيسي',
  entryDate: '2026-01-01',
  currencyName: 'USD',
  documentStatus: '',
  notes: '',
  patternId: '',
  patternSnapshot: snapshotInvoicePattern({
    invoiceProperties: ['autoWarehouseTransfer', 'affectsAverageCost', ...properties],
  }),
  rows: [opened('شاي', 10, 3)],
  ...form,
});

export const saveOpening = (form?: OpeningOfTest) =>
  saveSqlServerDocument('beginning-inventory', openingForm(form));
