/** Between the columns of a stored invoice and the record that windows know. Beginning inventory has these columns too. */
import type {
  InvoiceAdjustmentLine,
  InvoiceHeaderDetails,
  InvoiceLine,
  InvoiceLineDetails,
  InvoicePolicyHeader,
  InvoiceRecord,
  PostingMode,
} from '../../contract/invoice-records.ts';
import { stampIn } from '../../data/saving/record-stamps.ts';
import type { SqlRow } from '../../data/server/client.ts';
import { formatDatabaseDate, toIsoTimestamp } from '../../shared/dates.ts';
import {
  normalizeInvoicePatternSnapshot,
  QUANTITY_DECIMALS,
  type InvoiceCalculation,
} from '../../shared/documents/invoice-calculation.ts';
import { storedNumber, wholeNumber } from '../../shared/numbers.ts';
import { cleanText, isSetFlag, parseStoredJsonObject, round } from '../../shared/values.ts';
import { INVOICE_LINE_DETAIL_KEYS } from '../line-details.ts';
import { cellText, idOrEmpty, rateText } from '../stored-cells.ts';

// ── header ───────────────────────────────────────────────────────────────────────────────────────────────────

const HEADER_TEXT_KEYS = [
  'address',
  'branch',
  'branchId',
  'distributor',
  'seller',
  'costCenter',
  'costCenterId',
  'paymentTerms',
  'dueDate',
  'electronicPaymentReference',
] as const;

const readHeaderDetails = (source: { readonly [Key in keyof InvoiceHeaderDetails]?: unknown }) =>
  ({
    ...Object.fromEntries(HEADER_TEXT_KEYS.map((key) => [key, cleanText(source[key])])),
    customerRenewalValid: source.customerRenewalValid === true,
  }) as InvoiceHeaderDetails;

/** The columns that the pattern decides. A quotation stays one, whatever status was chosen. */
export function getInvoicePolicyHeaderValues(
  form: { readonly [Key in keyof InvoiceHeaderDetails | 'documentStatus']?: unknown },
  { policy, rows, taxableTotal, taxTotal }: InvoiceCalculation,
) {
  const { snapshot, journalMode, inventoryMode } = policy;
  const isAutomatic = journalMode === 'automatic' || inventoryMode === 'automatic';
  const chosenStatus = cleanText(form.documentStatus) || (isAutomatic ? 'posted' : 'draft');
  return {
    pattern_snapshot: JSON.stringify(snapshot),
    pattern_revision: snapshot.version,
    journal_mode: journalMode,
    inventory_mode: inventoryMode,
    affects_average_cost: policy.affectsAverageCost,
    affects_profit: policy.affectsProfit,
    tax_rate: rows[0]?.taxRate || snapshot.taxRate,
    taxable_total: taxableTotal,
    tax_total: taxTotal,
    header_details: JSON.stringify(readHeaderDetails(form)),
    document_status: policy.has('showPriceOffer') ? 'quotation' : chosenStatus,
  };
}

export const policyHeaderColumns = [
  'pattern_snapshot',
  'pattern_revision',
  'journal_mode',
  'inventory_mode',
  'affects_average_cost',
  'affects_profit',
  'tax_rate',
  'taxable_total',
  'tax_total',
  'header_details',
  'document_status',
  'print_count',
];

const isFalse = (flag: unknown): boolean => flag != null && !isSetFlag(flag);

export const mapStoredInvoicePolicyHeader = (row: SqlRow): InvoicePolicyHeader => ({
  patternSnapshot: normalizeInvoicePatternSnapshot(row.pattern_snapshot),
  patternRevision: wholeNumber(row.pattern_revision) || 1,
  journalMode: (cleanText(row.journal_mode) || 'automatic') as PostingMode,
  inventoryMode: (cleanText(row.inventory_mode) || 'automatic') as PostingMode,
  affectsAverageCost: !isFalse(row.affects_average_cost),
  affectsProfit: !isFalse(row.affects_profit),
  taxRate: storedNumber(row.tax_rate),
  taxableTotal: storedNumber(row.taxable_total),
  taxTotal: storedNumber(row.tax_total),
  documentStatus: cleanText(row.document_status) || 'posted',
  printCount: storedNumber(row.print_count),
  ...readHeaderDetails(parseStoredJsonObject(row.header_details)),
});

export const invoiceHeaderColumns = [
  'id',
  'invoice_number',
  'pattern_id',
  ...policyHeaderColumns,
  'party_account_id',
  'currency_name',
  'equivalent_rate',
  'exchange_rate',
  'base_currency_name',
  'total_foreign',
  'total_base',
  'payment_type',
  'invoice_date',
  'warehouse_name',
  'warehouse_id',
  'notes',
  'created_at',
];

export const mapStoredInvoice = (
  row: SqlRow,
  partyColumn: string,
  rows: InvoiceLine[],
  adjustmentRows: InvoiceAdjustmentLine[],
): InvoiceRecord => ({
  id: Number(row.id),
  invoiceNumber: cleanText(row.invoice_number),
  patternId: cleanText(row.pattern_id),
  ...mapStoredInvoicePolicyHeader(row),
  ...('source_invoice_id' in row && { sourceInvoiceId: idOrEmpty(row.source_invoice_id) }),
  supplier: cleanText(row[partyColumn]),
  partyAccountId: idOrEmpty(row.party_account_id),
  currencyName: cleanText(row.currency_name),
  equivalentRate: rateText(row.equivalent_rate),
  exchangeRate: rateText(row.exchange_rate),
  baseCurrencyName: cleanText(row.base_currency_name),
  totalForeign: storedNumber(row.total_foreign),
  totalBase: storedNumber(row.total_base),
  paymentType: cleanText(row.payment_type),
  invoiceDate: formatDatabaseDate(row.invoice_date),
  warehouseName: cleanText(row.warehouse_name),
  warehouseId: idOrEmpty(row.warehouse_id),
  notes: cleanText(row.notes),
  createdAt: toIsoTimestamp(row.created_at),
  ...stampIn(row),
  rows,
  adjustmentRows,
});

// ── lines ────────────────────────────────────────────────────────────────────────────────────────────────────

export const invoiceLineColumns = [
  'item_name',
  'material_id',
  'unit_name',
  'quantity',
  'price',
  'stock_quantity',
  'discount_amount',
  'addition_amount',
  'taxable_amount',
  'tax_rate',
  'tax_amount',
  'warehouse_id',
  'warehouse_name',
  'line_details',
];

function readLineDetails(value: unknown): InvoiceLineDetails {
  const stored = parseStoredJsonObject(value);
  const details = INVOICE_LINE_DETAIL_KEYS.map((key) => [key, stored[key] ?? '']);
  return Object.fromEntries(details) as InvoiceLineDetails;
}

/** `extras` are the fields of the kind, and the line's place in its document. */
export function mapStoredInvoiceLine<Extras extends object>(row: SqlRow, extras: Extras) {
  const details = readLineDetails(row.line_details);
  const quantity = storedNumber(row.quantity);
  return {
    ...details,
    // The details tell whether the line has a warehouse of its own; its column, what that is called by now.
    warehouse: details.warehouse && cleanText(row.warehouse_name),
    warehouseId: details.warehouseId && idOrEmpty(row.warehouse_id),
    ...extras,
    item: cleanText(row.item_name),
    materialId: idOrEmpty(row.material_id),
    unit: cleanText(row.unit_name),
    quantity: cellText(quantity),
    price: cellText(row.price),
    giftQuantity:
      details.giftQuantity ||
      round(Math.max(storedNumber(row.stock_quantity) - quantity, 0), QUANTITY_DECIMALS),
    discountValue: storedNumber(row.discount_amount) || details.discountValue || 0,
    additionValue: storedNumber(row.addition_amount) || details.additionValue || 0,
    taxableBase: storedNumber(row.taxable_amount),
    taxRate: storedNumber(row.tax_rate),
    taxAmount: storedNumber(row.tax_amount),
  };
}

// ── account lines ────────────────────────────────────────────────────────────────────────────────────────────

export const accountLineColumns = [
  'account_id',
  'account_label',
  'discount_amount',
  'discount_percent',
  'addition_amount',
  'addition_percent',
  'statement',
  'currency_name',
  'equivalent_rate',
  'exchange_rate',
  'category',
  'counter_account_id',
  'counter_account_label',
  'is_beside_goods',
];

export const mapStoredAccountLine = (row: SqlRow, id: number): InvoiceAdjustmentLine => ({
  id,
  account: cleanText(row.account_label),
  accountId: idOrEmpty(row.account_id),
  discount: cellText(row.discount_amount),
  discountPercent: cellText(row.discount_percent),
  addition: cellText(row.addition_amount),
  additionPercent: cellText(row.addition_percent),
  statement: cleanText(row.statement),
  currencyName: cleanText(row.currency_name),
  equivalentRate: rateText(row.equivalent_rate),
  exchangeRate: rateText(row.exchange_rate),
  category: cleanText(row.category),
  counterAccount: cleanText(row.counter_account_label),
  counterAccountId: idOrEmpty(row.counter_account_id),
  isBesideGoods: isSetFlag(row.is_beside_goods),
});
