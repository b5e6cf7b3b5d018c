/** What invoices and stock documents say of the trading account where the ledger doesn't hold them. */
import { parseNumberOrZero } from '../numbers.ts';
import { isDateWithinRange } from './ledger-rows.ts';
import { takesTaxOut } from '../documents/invoice-calculation.ts';
import { isPosted, movesStock, type InvoiceSourceType } from '../documents/posting-rules.ts';
import { cleanText } from '../values.ts';
import { isEmptyRow, normalizeFinalAccountRow, type FinalAccountRow } from './final-accounts.ts';
import { FINAL_ACCOUNT_NAMES } from './trial-balance.ts';

interface PricedLine {
  quantity?: unknown;
  price?: unknown;
  cost?: unknown;
  taxRate?: unknown;
}

interface PricedDocument {
  documentStatus?: unknown;
  inventoryMode?: unknown;
  rows?: readonly PricedLine[];
}

export interface OpeningEntry extends PricedDocument {
  entryDate?: unknown;
}

export interface TradingInvoice extends PricedDocument {
  id?: unknown;
  invoiceDate?: unknown;
  total?: unknown;
  taxTotal?: unknown;
  patternSnapshot?: unknown;
}

export interface TradingDocuments {
  purchases?: readonly TradingInvoice[];
  sales?: readonly TradingInvoice[];
  returnPurchases?: readonly TradingInvoice[];
  returnSales?: readonly TradingInvoice[];
}

/** Names an invoice as its automatic posting does. */
export const postedInvoiceKey = (sourceType: unknown, sourceId: unknown): string =>
  `${cleanText(sourceType)}:${cleanText(sourceId)}`;

const linesValue = (
  document: PricedDocument,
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

export const documentRowsValue = (entry: PricedDocument): number =>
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

/** What was entered within a period as there from the start. */
export const computeBeginningStock = (
  entries: readonly OpeningEntry[],
  period: { fromDate: string; toDate: string },
): number =>
  entries
    .filter(movesStock)
    .filter((entry) => isDateWithinRange(entry.entryDate, period.fromDate, period.toDate))
    .reduce((total, entry) => total + documentRowsValue(entry), 0);
