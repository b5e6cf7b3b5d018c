/** What invoices and stock documents say of the trading account where the ledger doesn't hold them. */
import { addDays } from '../dates.ts';
import { parseNumberOrZero } from '../numbers.ts';
import { isDateWithinRange } from './ledger-rows.ts';
import type { StockValues } from './stock-in-accounts.ts';
import { takesTaxOut } from '../documents/invoice-calculation.ts';
import { isPosted, movesStock, type InvoiceSourceType } from '../documents/posting-rules.ts';
import {
  replayInventoryCosts,
  stockBucketsOf,
  type StockDocument,
  type StockDocuments,
  type StockLine,
  type StockOperation,
} from '../stock/stock-replay.ts';
import { cleanText } from '../values.ts';
import { isEmptyRow, normalizeFinalAccountRow, type FinalAccountRow } from './final-accounts.ts';
import { FINAL_ACCOUNT_NAMES } from './trial-balance.ts';

interface PatternDocument extends StockDocument {
  documentStatus?: unknown;
  inventoryMode?: unknown;
}

export interface TradingInvoice extends PatternDocument {
  total?: unknown;
  taxTotal?: unknown;
  patternSnapshot?: unknown;
  rows?: readonly (StockLine & { taxRate?: unknown })[];
}

export interface TradingDocuments extends StockDocuments {
  beginningInventory?: readonly PatternDocument[];
  manufacturing?: readonly (StockOperation & { postingStatus?: unknown })[];
  purchases?: readonly TradingInvoice[];
  sales?: readonly TradingInvoice[];
  returnPurchases?: readonly TradingInvoice[];
  returnSales?: readonly TradingInvoice[];
}

/** Names an invoice as its automatic posting does. */
export const postedInvoiceKey = (sourceType: unknown, sourceId: unknown): string =>
  `${cleanText(sourceType)}:${cleanText(sourceId)}`;

const linesValue = (
  document: StockDocument,
  unitValue: (line: { cost?: unknown; price?: unknown }) => unknown,
) =>
  (document.rows ?? []).reduce(
    (total, line) =>
      total + Math.max(parseNumberOrZero(line.quantity) * parseNumberOrZero(unitValue(line)), 0),
    0,
  );

/** Prices may include a tax that is neither purchase nor sale; the tax of the whole invoice then leaves its total. */
function withoutIncludedTax(invoice: TradingInvoice): TradingInvoice {
  const taxTotal = parseNumberOrZero(invoice.taxTotal);
  if (taxTotal <= 0 || !takesTaxOut(invoice.patternSnapshot)) return invoice;
  return {
    ...invoice,
    total: cleanText(invoice.total) === '' ? '' : Number(invoice.total) - taxTotal,
    rows: invoice.rows?.map((line) => ({
      ...line,
      price: parseNumberOrZero(line.price) / (1 + parseNumberOrZero(line.taxRate) / 100),
    })),
  };
}

export function documentValue(invoice: TradingInvoice): number {
  const hasTotal = cleanText(invoice.total) !== '' && Number.isFinite(Number(invoice.total));
  return hasTotal ? Math.max(Number(invoice.total), 0) : linesValue(invoice, (line) => line.price);
}

export const documentRowsValue = (entry: StockDocument): number =>
  (entry.rows ?? []).reduce((total, line) => {
    const unitValue = cleanText(line.price) === '' ? line.cost : line.price;
    return total + Math.abs(parseNumberOrZero(line.quantity)) * parseNumberOrZero(unitValue);
  }, 0);

/**
 * The rows that invoices add to the trading account. Those with an automatic posting are in the balances already; those that
 * the ledger never counts are left out as well.
 */
export function buildDocumentTradingRows(
  documents: TradingDocuments,
  period: { fromDate?: unknown; toDate?: unknown },
  postedInvoices: ReadonlySet<string>,
): FinalAccountRow[] {
  const invoices = (list: readonly TradingInvoice[] | undefined, sourceType: InvoiceSourceType) =>
    (list ?? [])
      .filter((invoice) => isPosted(invoice.documentStatus))
      .filter((invoice) => !postedInvoices.has(postedInvoiceKey(sourceType, invoice.id)))
      .filter((invoice) => isDateWithinRange(invoice.invoiceDate, period.fromDate, period.toDate))
      .reduce((total, invoice) => total + documentValue(withoutIncludedTax(invoice)), 0);
  const row = (id: string, accountNumber: string, accountName: string, sourceNote: string, amounts: object) =>
    normalizeFinalAccountRow({
      id,
      accountNumber,
      accountName,
      sourceNote,
      finalAccountName: FINAL_ACCOUNT_NAMES.trading,
      ...amounts,
    });
  // prettier-ignore
  return [
    row('derived-purchases', '31', 'المشتريات', 'من فواتير الشراء', { debit: invoices(documents.purchases, 'purchase_invoice') }),
    row('derived-purchase-returns', '32', 'مردود المشتريات', 'من مردود الشراء', { credit: invoices(documents.returnPurchases, 'return_purchase_invoice') }),
    row('derived-sales', '41', 'المبيعات', 'من فواتير المبيعات', { credit: invoices(documents.sales, 'sales_invoice') }),
    row('derived-sales-returns', '42', 'مردود المبيعات', 'من مردود المبيعات', { debit: invoices(documents.returnSales, 'return_sales_invoice') }),
  ].filter((derived) => !isEmptyRow(derived));
}

/** What the stock of all warehouses is worth at both ends of a period. */
export function computeStockValues(
  documents: TradingDocuments,
  period: { fromDate: string; toDate: string },
): StockValues {
  const beginning = (documents.beginningInventory ?? [])
    .filter(movesStock)
    .filter((entry) => isDateWithinRange(entry.entryDate, period.fromDate, period.toDate))
    .reduce((total, entry) => total + documentRowsValue(entry), 0);
  return {
    available: Object.values(documents).some((list: readonly unknown[]) => list.length > 0),
    opening: period.fromDate ? computeClosingStockValue(documents, addDays(period.fromDate, -1)) : 0,
    closing: computeClosingStockValue(documents, period.toDate),
    beginning,
  };
}

/** What stands in the warehouses at the end of a day, counted as the costing of the host does. */
export function computeClosingStockValue(documents: TradingDocuments, date: unknown): number {
  const invoices = (list: readonly TradingInvoice[] | undefined) =>
    list?.filter(movesStock).map(withoutIncludedTax);
  const stock = replayInventoryCosts(
    {
      ...documents,
      beginningInventory: documents.beginningInventory?.filter(movesStock),
      purchases: invoices(documents.purchases),
      sales: invoices(documents.sales),
      returnPurchases: invoices(documents.returnPurchases),
      returnSales: invoices(documents.returnSales),
      manufacturing: documents.manufacturing?.filter(({ postingStatus }) => isPosted(postingStatus)),
    },
    (day) => isDateWithinRange(day, '', date),
  );
  return Math.max(
    stockBucketsOf(stock).reduce((total, bucket) => total + bucket.value, 0),
    0,
  );
}
