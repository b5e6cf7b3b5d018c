/** What was paid of each invoice, from the documents of this desktop. */
import type { InvoiceSettlementStatus, SettlementSummary } from '../../contract/engine-reports.ts';
import { DOCUMENTS, isCashPayment, type PostedDocumentKind } from '../../shared/documents/posting-rules.ts';
import { normalizeKey, normalizeKeyText } from '../../shared/lookup.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';
import {
  allocateFifo,
  partyKey,
  summarizeSettlements,
  toPaidBalance,
  VOUCHERS,
  type ObligationBalance,
} from '../settlements/allocate-payments.ts';
import {
  type InvoiceSettlement,
  type SettlementDirection,
  type SettlementObligation,
  type SettlementPayment,
} from '../settlements/settlement-types.ts';
import { toBalanceRow } from '../settlements/stored-settlements.ts';
import {
  baseCurrencyOf,
  documentTotal,
  firstText,
  isoDate,
  linesOf,
  recordRows,
  storedRate,
  type LocalCollections,
  type LocalRecord,
  type LocalReportOptions,
} from './collections.ts';

/**
 * A voucher line must exceed this to count as a payment.
 */
const EPSILON = 1e-9;

// ── invoices ─────────────────────────────────────────────────────────────────────────────────────────────────

const directionOf = ({ direction }: PostedDocumentKind): SettlementDirection =>
  direction.startsWith('payable') ? 'payable' : 'receivable';

/**
 * Amounts stay in the currency of the invoice, with the rate beside them. An invoice that names no
 * currency is taken to be in the base currency.
 */
function toObligation(
  kind: PostedDocumentKind,
  invoice: LocalRecord,
  baseCurrencyName: string,
): SettlementObligation {
  const partyName = firstText(invoice.supplier, invoice.customer);
  // A missing account becomes null, and the party key is then built from null and the normalized
  // name. toVoucherPayments builds its key in the same way; if the two differed, payments would
  // not find their invoices.
  const partyAccountId = (invoice.partyAccountId as string | number | null | undefined) ?? null;
  return {
    invoiceType: kind.sourceType,
    id: cleanText(invoice.id),
    invoiceNumber: cleanText(invoice.invoiceNumber),
    date: isoDate(invoice.invoiceDate),
    partyAccountId,
    partyName,
    partyKey: partyKey(partyAccountId, normalizeKeyText(partyName)),
    currencyName: cleanText(invoice.currencyName) || baseCurrencyName,
    rate: storedRate(invoice),
    totalForeign: round(documentTotal(invoice)),
    direction: directionOf(kind),
  };
}

/** A return on credit pays like a voucher. */
const toPayment = (
  sourceType: 'return_purchase_invoice' | 'return_sales_invoice',
  { id, totalForeign, ...invoice }: SettlementObligation,
): SettlementPayment => ({ ...invoice, sourceType, sourceId: id, amountForeign: totalForeign });

// ── vouchers ─────────────────────────────────────────────────────────────────────────────────────────────────

function toVoucherPayments(entry: LocalRecord, baseCurrencyName: string): SettlementPayment[] {
  // Entries that are neither receipts nor payments settle nothing. The check also narrows the
  // type, so that VOUCHERS can be read with it.
  const type = normalizeKey(entry.voucherType);
  if (type !== 'receipt' && type !== 'payment') return [];
  // Here amount is the name of a line's column, not a number: the column in which this type of
  // voucher holds the party's money.
  const { sourceType, direction, amount } = VOUCHERS[type];
  // Lines with nothing in that column, or with neither an account id nor a name, are passed over.
  // One voucher can pay several parties, with a payment for each line that is left.
  return linesOf(entry)
    .filter((line) => storedNumber(line[amount]) > EPSILON && firstText(line.accountId, line.account))
    .map((line) => {
      const partyAccountId = (line.accountId as string | number | null | undefined) ?? null;
      return {
        sourceType,
        sourceId: cleanText(entry.id),
        date: isoDate(entry.entryDate),
        partyAccountId,
        partyKey: partyKey(partyAccountId, normalizeKeyText(line.account)),
        currencyName: firstText(line.currencyName, entry.currencyName) || baseCurrencyName,
        rate: storedRate(entry, line),
        amountForeign: storedNumber(line[amount]),
        direction,
      };
    });
}

// ── the report ───────────────────────────────────────────────────────────────────────────────────────────────

/** Nothing is stored here, and the rate stays as exact as its document has it. */
const toRow = (balance: ObligationBalance) => ({
  ...toBalanceRow(balance),
  exchange_rate: balance.rate,
  direction: balance.direction,
});

/**
 * An empty status or invoiceType means no filter.
 */
export interface LocalSettlementOptions extends LocalReportOptions {
  status?: InvoiceSettlementStatus | '';
  invoiceType?: string;
}

export interface LocalSettlements {
  /**
   * These are the rows that are left after the filters.
   */
  rows: ReturnType<typeof toRow>[];
  /** Of all invoices, whichever are asked for. */
  summary: SettlementSummary;
  /**
   * Like the summary, these are not narrowed by the filters.
   */
  settlements: InvoiceSettlement[];
  local: true;
}

/**
 * Documents are first sorted into obligations, cash invoices and payments, then the payments are
 * allocated, and filters come last. Filtering earlier would take invoices out of the allocation
 * and let their payments fall on others.
 */
export function localSettlementData(
  collections: LocalCollections,
  options: LocalSettlementOptions = {},
): LocalSettlements {
  const baseCurrencyName = baseCurrencyOf(options);
  const obligations: SettlementObligation[] = [];
  // Kept out of the allocation, so that no voucher is used up on an invoice that is already paid.
  const paidInCash: SettlementObligation[] = [];
  const payments: SettlementPayment[] = [];
  for (const kind of DOCUMENTS) {
    const { sourceType } = kind;
    const isReturn = sourceType === 'return_purchase_invoice' || sourceType === 'return_sales_invoice';
    for (const record of recordRows(collections[kind.kind])) {
      const invoice = toObligation(kind, record, baseCurrencyName);
      const isCash = isCashPayment(record.paymentType);
      // Four cases: an invoice on credit is owed, one in cash is already paid, a return on credit
      // becomes a payment, and a return in cash leaves no trace here.
      if (!isReturn) (isCash ? paidInCash : obligations).push(invoice);
      // Money for goods that came back was paid at once, too.
      else if (!isCash) payments.push(toPayment(sourceType, invoice));
    }
  }
  const vouchers = recordRows(collections['journal-entry']);
  payments.push(...vouchers.flatMap((entry) => toVoucherPayments(entry, baseCurrencyName)));

  // This has to wait until both lists are full, since returns and vouchers alike can pay an
  // invoice read earlier.
  const { settlements, balances: onCredit } = allocateFifo(obligations, payments);
  // Cash invoices join as fully paid balances, so that rows and summary cover them as well.
  const balances = [...onCredit, ...paidInCash.map(toPaidBalance)];
  const { status = '', invoiceType = '' } = options;
  return {
    rows: balances
      .map(toRow)
      .filter(
        (row) => (!status || row.status === status) && (!invoiceType || row.invoice_type === invoiceType),
      ),
    summary: summarizeSettlements(balances, settlements),
    settlements,
    local: true,
  };
}
