/** The balanced entry that an invoice makes in the ledger, from the loaded invoice and its accounts to the lines. */
import type { PostingRebuildSummary } from '../../contract/engine-reports.ts';
import { absorbResidue } from './base-amounts.ts';
import {
  baseTotalsFromForeignRows,
  RATE_DECIMALS,
  type ForeignAmountRow,
} from '../../shared/currencies/currency-rates.ts';
import { decimalsOf, halfUnit, roundToBase } from '../../shared/currencies/decimals.ts';
import type { PostingSourceType } from '../../shared/documents/document-kinds.ts';
import {
  getGeneralAmounts,
  getGeneralBases,
  resolveInvoicePatternPolicy,
  type InvoicePatternSnapshot,
} from '../../shared/documents/invoice-calculation.ts';
import type { PatternAccountSlot } from '../../shared/documents/document-patterns.ts';
import {
  assertBalanced,
  EPSILON,
  isBalanced,
  isCashPayment,
  normalizeDate,
  standAloneAccount,
  totals,
  type AccountDirectory,
  type LedgerAccount,
  type PostedDocumentKind,
  type Side,
} from '../../shared/documents/posting-rules.ts';
import { numberInLabel } from '../../shared/lookup.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, cutText, round } from '../../shared/values.ts';

export interface AutomaticPostingLine {
  lineNo: number;
  accountId: string | number | null;
  accountNumber: string;
  accountName: string;
  /** On lines of a party only. */
  partyAccountId: string | number | null;
  description: string;
  foreignDebit: number;
  foreignCredit: number;
  baseDebit: number;
  baseCredit: number;
}

export interface AutomaticPosting {
  sourceType: PostingSourceType;
  sourceId: string | number;
  sourceNumber: string;
  postingDate: string;
  description: string;
  currencyName: string;
  baseCurrencyName: string;
  exchangeRate: number;
  foreignTotal: number;
  baseTotal: number;
  rows: AutomaticPostingLine[];
}

/** The rate that holds for one document for good. */
export interface DocumentCurrencyLock {
  documentType: string;
  documentId: string | number;
  documentDate: string;
  currencyName: string;
  baseCurrencyName: string;
  rateToBase: number;
  foreignTotal: number;
  baseTotal: number;
  /** As stored: JSON of what other currencies of the entry were worth. */
  otherRates?: string;
}

/** A discount or addition that is posted beside the invoice's total. */
export interface PostingAdjustment {
  account: LedgerAccount;
  counterAccount: LedgerAccount | null;
  discount: number;
  addition: number;
  statement: string;
}

export interface PostingDocument {
  id: string | number;
  sourceNumber: string;
  documentDate: unknown;
  total: number;
  subtotal?: number | null;
  isCash: boolean;
  description?: string;
  notes?: string;
}

export function buildDocumentPosting(source: {
  definition: Pick<PostedDocumentKind, 'sourceType' | 'sourceSide'>;
  document: PostingDocument;
  currencyLock: DocumentCurrencyLock;
  sourceAccount: LedgerAccount;
  counterAccount: LedgerAccount;
  adjustments?: readonly PostingAdjustment[];
}): AutomaticPosting {
  const { definition, document, currencyLock, sourceAccount, counterAccount, adjustments = [] } = source;
  const label = `${definition.sourceType}:${document.id}`;
  const rate = currencyLock.rateToBase;
  const foreignTotal = round(document.total);
  const separateAdditions = round(
    adjustments.reduce((sum, row) => sum + (row.counterAccount ? Math.max(row.addition, 0) : 0), 0),
  );
  const partyAmount = round(foreignTotal - separateAdditions);
  if (partyAmount < -EPSILON) throw new Error(`${label} has additions exceeding the invoice total`);

  const sourceSide = definition.sourceSide;
  const otherSide: Side = sourceSide === 'debit' ? 'credit' : 'debit';
  // A line of the ledger has room for so much. The invoice keeps its notes whole.
  const statement = cutText(cleanText(document.description) || document.notes, 255);
  const rows: AutomaticPostingLine[] = [];
  const add = (account: LedgerAccount, side: Side, amount: number, description: string, isParty = false) => {
    const base = roundToBase(amount * rate);
    rows.push({
      lineNo: rows.length + 1,
      accountId: account.id,
      accountNumber: account.accountNumber,
      accountName: account.accountName,
      partyAccountId: isParty ? account.id : null,
      description,
      foreignDebit: side === 'debit' ? amount : 0,
      foreignCredit: side === 'credit' ? amount : 0,
      baseDebit: side === 'debit' ? base : 0,
      baseCredit: side === 'credit' ? base : 0,
    });
  };

  // A tax taken out of the goods' amount can be larger than that: freight and other additions bear tax, too.
  const sourceAmount = round(document.subtotal ?? foreignTotal);
  add(sourceAccount, sourceAmount < 0 ? otherSide : sourceSide, Math.abs(sourceAmount), statement);
  add(counterAccount, otherSide, Math.max(partyAmount, 0), statement, !document.isCash);
  for (const adjustment of adjustments) {
    const description = cleanText(adjustment.statement) || statement;
    const discount = round(adjustment.discount);
    const addition = round(adjustment.addition);
    if (discount > EPSILON) add(adjustment.account, otherSide, discount, description);
    if (addition > EPSILON) {
      add(adjustment.account, sourceSide, addition, description);
      if (adjustment.counterAccount) add(adjustment.counterAccount, otherSide, addition, description, true);
    }
  }
  // What rounding leaves belongs to the invoice's own amount, the first line.
  const foreign = totals(rows.map((row) => ({ debit: row.foreignDebit, credit: row.foreignCredit })));
  const gap = round(foreign.debit - foreign.credit);
  const isRounding = Math.abs(gap) <= halfUnit(decimalsOf(currencyLock.currencyName)) + EPSILON;
  if (rows[0] && isRounding) {
    const amount = round(rows[0].foreignDebit - rows[0].foreignCredit - gap);
    rows[0].foreignDebit = Math.max(amount, 0);
    rows[0].foreignCredit = Math.max(-amount, 0);
    absorbResidue(rows[0], rows);
  }
  assertBalanced(rows, label);
  return {
    sourceType: definition.sourceType,
    sourceId: document.id,
    sourceNumber: cleanText(document.sourceNumber),
    postingDate: normalizeDate(document.documentDate),
    description: statement,
    currencyName: currencyLock.currencyName,
    baseCurrencyName: currencyLock.baseCurrencyName,
    exchangeRate: round(rate, RATE_DECIMALS),
    foreignTotal,
    baseTotal: round(currencyLock.baseTotal),
    rows,
  };
}

// ── from stored rows ─────────────────────────────────────────────────────────────────────────────────────────

/** A stored invoice header, as the postings read it. */
export interface StoredInvoiceForPosting {
  id: string | number;
  sourceNumber: string;
  documentDate: unknown;
  paymentType: unknown;
  subtotal: unknown;
  /** Sum of the lines' amounts before their discounts and additions. */
  grossSubtotal: unknown;
  total: unknown;
  taxTotal: unknown;
  /** Of its account lines. Zero in older invoices, whatever these come to. */
  discountTotal: unknown;
  chargeTotal: unknown;
  patternSnapshot: unknown;
  notes: unknown;
  partyAccountId: string | number | null;
  partyName: unknown;
}

/** A stored account line of an invoice: what was entered, not what it came to. */
export interface StoredInvoiceAccountLine {
  accountId: string | number | null;
  accountLabel: string;
  counterAccountId: string | number | null;
  counterAccountLabel: string;
  discountAmount: unknown;
  discountPercent: unknown;
  additionAmount: unknown;
  additionPercent: unknown;
  statement: string;
}

type StoredAmounts = Pick<
  StoredInvoiceForPosting,
  'patternSnapshot' | 'subtotal' | 'grossSubtotal' | 'total' | 'taxTotal' | 'discountTotal' | 'chargeTotal'
>;

type LineAmounts = Record<'discount' | 'addition', number>;

/**
 * What the account lines come to. A percentage was worked out when the invoice was saved, perhaps under other rules than today's:
 * it comes to what the stored amounts say, or the entry would no longer balance.
 */
function getLineAmounts(invoice: StoredAmounts, lines: readonly StoredInvoiceAccountLine[]): LineAmounts[] {
  if (lines.length === 0) return [];
  const policy = resolveInvoicePatternPolicy(invoice.patternSnapshot);
  const subtotal = storedNumber(invoice.subtotal);
  const bases = getGeneralBases(policy, subtotal, storedNumber(invoice.grossSubtotal));
  const amounts = lines.map((line) =>
    getGeneralAmounts(
      {
        discount: line.discountAmount,
        discountPercent: line.discountPercent,
        addition: line.additionAmount,
        additionPercent: line.additionPercent,
      },
      bases,
    ),
  );
  const sumOf = (side: keyof LineAmounts) => round(amounts.reduce((sum, row) => sum + row[side], 0));
  const workedOut = (side: keyof LineAmounts) =>
    amounts.filter((row, index) => row[side] > 0 && storedNumber(lines[index]![`${side}Amount`]) <= 0);
  const add = (side: keyof LineAmounts, rest: number) => {
    const [first, ...others] = workedOut(side);
    if (!first) return;
    const largest = others.reduce((known, row) => (row[side] > known[side] ? row : known), first);
    largest[side] = round(Math.max(largest[side] + rest, 0));
  };
  const stored = {
    discount: storedNumber(invoice.discountTotal),
    addition: storedNumber(invoice.chargeTotal),
  };
  for (const side of ['discount', 'addition'] as const)
    if (stored[side] > 0) add(side, stored[side] - sumOf(side));

  // Older invoices have their total alone.
  const tax = policy.taxMode === 'exclusive' ? storedNumber(invoice.taxTotal) : 0;
  const rest = subtotal - sumOf('discount') + sumOf('addition') + tax - storedNumber(invoice.total);
  if (!stored.discount && workedOut('discount').length > 0) add('discount', rest);
  else if (!stored.addition) add('addition', -rest);
  return amounts;
}

/** The additions that another account bears: the party owes the invoice's total without them. */
export function getSeparateAdditions(
  invoice: StoredAmounts,
  lines: readonly StoredInvoiceAccountLine[],
): number {
  const amounts = getLineAmounts(invoice, lines);
  return round(
    amounts.reduce(
      (sum, { addition }, index) => sum + (lines[index]!.counterAccountId != null ? addition : 0),
      0,
    ),
  );
}

export function buildInvoicePosting(source: {
  definition: PostedDocumentKind;
  invoice: StoredInvoiceForPosting;
  accountLines: readonly StoredInvoiceAccountLine[];
  currencyLock: DocumentCurrencyLock;
  accounts: AccountDirectory;
  cashAccount: LedgerAccount;
}): AutomaticPosting {
  const { definition, invoice, currencyLock, accounts, cashAccount } = source;
  const policy = resolveInvoicePatternPolicy(invoice.patternSnapshot);
  const accountFor = (number: string, name: string) =>
    accounts.byNumber.get(number) ?? standAloneAccount(number, name);
  const subtotal = storedNumber(invoice.subtotal);
  const taxTotal = round(storedNumber(invoice.taxTotal));
  const taxStaysInside = policy.taxMode === 'inclusive' && !policy.takesTaxOut;

  const amounts = getLineAmounts(invoice, source.accountLines);
  const adjustments = source.accountLines.map((line, index): PostingAdjustment => ({
    account: getLineAccount(accounts, line.accountId, line.accountLabel),
    counterAccount:
      line.counterAccountId == null
        ? null
        : getLineAccount(accounts, line.counterAccountId, line.counterAccountLabel),
    ...amounts[index]!,
    statement: line.statement,
  }));
  if (taxTotal > EPSILON && !taxStaysInside) {
    adjustments.push({
      account: accountFor(definition.taxAccountNumber, definition.taxAccountName),
      counterAccount: null,
      discount: 0,
      addition: taxTotal,
      statement: 'ضريبة الفاتورة',
    });
  }

  const isCash = isCashPayment(invoice.paymentType);
  const { snapshot } = policy;
  const partyAccount =
    accounts.byId.get(String(invoice.partyAccountId)) ??
    standAloneAccount('', cleanText(invoice.partyName), invoice.partyAccountId);
  return buildDocumentPosting({
    definition,
    document: {
      id: invoice.id,
      sourceNumber: invoice.sourceNumber,
      documentDate: invoice.documentDate,
      total: storedNumber(invoice.total),
      subtotal: policy.takesTaxOut ? subtotal - taxTotal : subtotal,
      isCash,
      notes: cleanText(invoice.notes),
    },
    currencyLock,
    sourceAccount: getPatternAccount(
      accounts,
      snapshot,
      'main',
      accountFor(definition.sourceAccountNumber, definition.sourceAccountName),
    ),
    counterAccount: isCash ? getPatternAccount(accounts, snapshot, 'cash', cashAccount) : partyAccount,
    adjustments,
  });
}

function getLineAccount(
  accounts: AccountDirectory,
  id: string | number | null,
  label: string,
): LedgerAccount {
  return accounts.byId.get(String(id)) ?? standAloneAccount(numberInLabel(label), label, id);
}

/** The account of a pattern's slot: by its id, by the number in its label, by its name, else the fallback. */
export function getPatternAccount(
  accounts: AccountDirectory,
  snapshot: Pick<InvoicePatternSnapshot, 'accounts' | 'accountIds'>,
  slot: PatternAccountSlot,
  fallback: LedgerAccount,
): LedgerAccount {
  const label = cleanText(snapshot.accounts[slot]);
  const known =
    accounts.byId.get(cleanText(snapshot.accountIds[slot])) ?? accounts.byNumber.get(numberInLabel(label));
  if (known || !label) return known ?? fallback;
  const wanted = label.toLowerCase();
  for (const account of accounts.byId.values()) {
    const names = [account.accountName, `${account.accountNumber} - ${account.accountName}`];
    if (names.some((name) => name.toLowerCase() === wanted)) return account;
  }
  return fallback;
}

// ── summaries and checks ─────────────────────────────────────────────────────────────────────────────────────

export function summarizeRebuiltPostings(postings: readonly AutomaticPosting[]): PostingRebuildSummary {
  const rows = postings.flatMap((posting) => posting.rows);
  const { debit, credit } = totals(rows);
  return {
    postingCount: postings.length,
    lineCount: rows.length,
    totalDebitBase: debit,
    totalCreditBase: credit,
    balanced: isBalanced(debit, credit),
  };
}

export function addUpPostings(summaries: readonly PostingRebuildSummary[]): PostingRebuildSummary {
  const sum = (read: (summary: PostingRebuildSummary) => number) =>
    round(summaries.reduce((total, summary) => total + read(summary), 0));
  const [debit, credit] = [sum((row) => row.totalDebitBase), sum((row) => row.totalCreditBase)];
  return {
    postingCount: sum((row) => row.postingCount),
    lineCount: sum((row) => row.lineCount),
    totalDebitBase: debit,
    totalCreditBase: credit,
    balanced: isBalanced(debit, credit),
  };
}

const CASH_MOVEMENTS = {
  receipt: { side: 'debit', refusal: 'يجب أن يكون كامل مبلغ سند القبض مديناً في حساب القبض المحدد' },
  payment: { side: 'credit', refusal: 'يجب أن يكون كامل مبلغ سند الدفع دائناً في حساب الدفع المحدد' },
} as const;

/** A receipt debits its cash account for the whole amount, a payment credits it. */
export function assertVoucherCashMovement(
  voucherType: string,
  rows: readonly (ForeignAmountRow & { accountId?: unknown })[],
  cashAccountId: unknown,
): true {
  const movement =
    voucherType === 'receipt' || voucherType === 'payment' ? CASH_MOVEMENTS[voucherType] : null;
  if (!movement) return true;
  const cashId = cleanText(cashAccountId);
  const cash = baseTotalsFromForeignRows(rows.filter((row) => cleanText(row.accountId) === cashId));
  const whole = baseTotalsFromForeignRows(rows);
  const otherSide = movement.side === 'debit' ? 'credit' : 'debit';
  const movesAll =
    cash[movement.side] > EPSILON &&
    cash[otherSide] <= EPSILON &&
    isBalanced(cash[movement.side], whole[movement.side]);
  if (!cashId || !movesAll) throw new Error(movement.refusal);
  return true;
}
