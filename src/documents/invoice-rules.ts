/** What every save of an invoice works out and refuses before it writes. */
import {
  calculateInvoiceDocument,
  validateInvoicePolicyDocument,
  type InvoiceAdjustmentAmounts,
  type InvoiceAmountsLine,
  type InvoiceCalculation,
  type InvoicePolicyHeader,
  type LeftOfSource,
} from '../shared/documents/invoice-calculation.ts';
import { cleanText } from '../shared/values.ts';

/** Invoices of all four kinds carry their customer or supplier in one field. */
export function requireInvoiceParty(
  invoice: { supplier?: unknown } | null | undefined,
  partyLabel: string,
): string {
  const party = cleanText(invoice?.supplier);
  if (!party) throw new Error(`اختر ${partyLabel} قبل حفظ الفاتورة`);
  return party;
}

export interface InvoiceFormForCalculation<Line extends InvoiceAmountsLine> extends InvoicePolicyHeader {
  rows?: readonly Line[];
  adjustmentRows?: readonly InvoiceAdjustmentAmounts[];
  /** The copy of the pattern, or its JSON text. */
  patternSnapshot?: unknown;
  patternId?: unknown;
  invoiceProperties?: unknown;
  visibleFields?: unknown;
  taxRate?: unknown;
  decimals?: number;
  left?: LeftOfSource | undefined;
}

/**
 * The invoice's amounts under its pattern; fails with the first rule of the pattern that it breaks. Goods that have expired
 * since its `day` were sold in time, and without one nothing expires.
 */
export function getInvoicePatternCalculation<Line extends InvoiceAmountsLine>(
  invoice: InvoiceFormForCalculation<Line>,
  day = '',
): InvoiceCalculation<Line> {
  const { rows, adjustmentRows, patternId, invoiceProperties, visibleFields, taxRate, decimals, left } =
    invoice;
  const calculation = calculateInvoiceDocument({
    rows,
    adjustmentRows,
    patternSnapshot: invoice.patternSnapshot || { id: patternId, invoiceProperties, visibleFields },
    taxRate,
    ...(decimals !== undefined && { decimals }),
    left,
    today: day,
  });
  const [broken] = validateInvoicePolicyDocument(calculation, invoice);
  if (broken) throw new Error(broken.message);
  return calculation;
}
