/** The lines of one account as its ledger shows them, with their counter accounts and the running balance. */
import { accountMatches, parseAccountLabel, type ParsedAccountLabel } from './accounts.ts';
import { normalizeCurrencyCode } from '../currencies/currencies.ts';
import { parseNumberOrZero, storedNumber } from '../numbers.ts';
import { normalizeKey, normalizeKeyText } from '../lookup.ts';
import { EPSILON } from '../documents/posting-rules.ts';
import { cleanText, round } from '../values.ts';

export interface LedgerEntryLine {
  accountId?: unknown;
  accountNumber?: unknown;
  accountName?: unknown;
  account?: unknown;
  debit?: unknown;
  credit?: unknown;
  currencyName?: unknown;
  description?: unknown;
  statement?: unknown;
}

export interface LedgerEntry {
  id?: unknown;
  entryNumber?: unknown;
  entryDate?: unknown;
  date?: unknown;
  createdAt?: unknown;
  databaseSequence?: unknown;
  description?: unknown;
  currencyName?: unknown;
  postingStatus?: unknown;
  voucherType?: unknown;
  sourceType?: unknown;
  sourceId?: unknown;
  rows?: readonly LedgerEntryLine[];
}

export interface LedgerFilters {
  fromDate?: unknown;
  toDate?: unknown;
  accountId?: unknown;
  accountNumber?: unknown;
  accountName?: unknown;
  customerId?: unknown;
  customerNumber?: unknown;
  customerName?: unknown;
  currencyName?: unknown;
}

export interface LedgerSource {
  sourceId: string;
  label: string;
}

export interface LedgerRow {
  date: string;
  voucher: string;
  entryType: string;
  entryId: string;
  sourceId: string;
  currencyName: string;
  customerName: string;
  account: string;
  displayAccount: string;
  statement: string;
  statementAccount: ParsedAccountLabel | null;
  debit: number;
  credit: number;
  balance: number;
  details: unknown[];
  detailsTitle: string;
  insertionOrder: InsertionOrder;
  sortIndex: number;
}

/** What an invoice sold or bought in one of its lines. */
export interface LedgerInvoiceLine {
  item: string;
  unit: string;
  quantity: number;
  price: number;
  /** The line's own. */
  discount: number;
  addition: number;
  /** As the invoice has it: without shares of what stands below its lines. */
  total: number;
}

export interface LedgerInvoice {
  currencyName: string;
  lines: LedgerInvoiceLine[];
  /** Of the whole invoice, below its lines. */
  discount: number;
  addition: number;
  tax: number;
}

/** What a shown ledger needs of them. */
export interface ShownLedgerRow extends Pick<
  LedgerRow,
  'date' | 'voucher' | 'entryId' | 'sourceId' | 'sortIndex' | 'statement' | 'debit' | 'credit' | 'balance'
> {
  /** What a typed line without a statement was booked against. */
  otherSide?: string;
  /** Where it was asked for. */
  invoice?: LedgerInvoice;
}

// ── the order in which lines were entered ────────────────────────────────────────────────────────────────────

export interface InsertionOrder {
  documentDate?: string;
  documentDateFallback?: string;
  insertedAt?: string;
  databaseSequence?: string;
  sourceId?: string;
  sortIndex?: number;
}

const byValue = new Intl.Collator('en', { numeric: true });
const compareTexts = (left = '', right = '') => (left === right ? 0 : byValue.compare(left, right));

export const compareInsertionOrder = (left: InsertionOrder, right: InsertionOrder): number =>
  compareTexts(
    left.documentDate || left.documentDateFallback,
    right.documentDate || right.documentDateFallback,
  ) ||
  compareTexts(left.insertedAt, right.insertedAt) ||
  compareTexts(left.databaseSequence, right.databaseSequence) ||
  compareTexts(left.sourceId, right.sourceId) ||
  (left.sortIndex ?? 0) - (right.sortIndex ?? 0);

const toDay = (value: unknown) => cleanText(value).slice(0, 10);

export const buildInsertionOrder = (
  entry: LedgerEntry,
  sourceId: string,
  sortIndex: number,
): InsertionOrder => ({
  documentDate: toDay(entry.entryDate || entry.date),
  documentDateFallback: toDay(entry.createdAt),
  insertedAt: cleanText(entry.createdAt),
  databaseSequence: cleanText(entry.databaseSequence) || cleanText(entry.id),
  sourceId,
  sortIndex,
});

// ── which lines belong to a ledger ───────────────────────────────────────────────────────────────────────────

/** Whether a day lies in a period whose missing ends are open. A missing day lies in none. */
export function isDateWithinRange(date: unknown, fromDate?: unknown, toDate?: unknown): boolean {
  const day = toDay(date);
  const from = cleanText(fromDate);
  const to = cleanText(toDate);
  return day !== '' && (from === '' || day >= from) && (to === '' || day <= to);
}

export function matchesCurrencyFilter(currencyName: unknown, filter: unknown): boolean {
  const wanted = normalizeCurrencyCode(filter, '');
  return wanted === '' || normalizeCurrencyCode(currencyName, '') === wanted;
}

/** Without a customer every entry passes; with one, those that move it. */
export function entryTouchesAccount(entry: LedgerEntry, filters: LedgerFilters): boolean {
  const customer = {
    accountId: filters.customerId,
    accountNumber: filters.customerNumber,
    accountName: filters.customerName,
  };
  if (!Object.values(customer).some((value) => cleanText(value) !== '')) return true;
  return (entry.rows ?? []).some((line) =>
    accountMatches(
      {
        accountId: line.accountId,
        accountNumber: line.accountNumber,
        accountName: cleanText(line.account) || line.accountName,
      },
      customer,
    ),
  );
}

const SOURCE_IDS: Record<string, string> = {
  payment_voucher: 'payment-voucher',
  receipt_voucher: 'receipt-voucher',
};
const VOUCHER_SOURCE_IDS: Record<string, string> = {
  journal: 'journal-voucher',
  payment: 'payment-voucher',
  receipt: 'receipt-voucher',
  daily: 'daily-voucher',
};

export const getLedgerJournalSourceId = (entry: LedgerEntry, fallback: string): string =>
  SOURCE_IDS[cleanText(entry.sourceType)] ?? VOUCHER_SOURCE_IDS[cleanText(entry.voucherType)] ?? fallback;

export function buildLedgerJournalRows(
  entries: readonly LedgerEntry[],
  filters: LedgerFilters,
  source: LedgerSource,
): LedgerRow[] {
  const account = {
    accountId: filters.accountId,
    accountNumber: filters.accountNumber,
    accountName: filters.accountName,
  };
  return entries
    .filter((entry) => isDateWithinRange(entry.entryDate, filters.fromDate, filters.toDate))
    .filter((entry) => entryTouchesAccount(entry, filters))
    .flatMap((entry) =>
      (entry.rows ?? []).flatMap((line, position) => {
        const debit = storedNumber(line.debit);
        const credit = storedNumber(line.credit);
        const currencyName = cleanText(line.currencyName) || cleanText(entry.currencyName);
        const belongs =
          (debit > 0 || credit > 0) &&
          accountMatches({ accountId: line.accountId, accountName: line.account }, account) &&
          matchesCurrencyFilter(currencyName, filters.currencyName);
        if (!belongs) return [];
        const counterparts = counterpartAccounts(entry.rows ?? [], position);
        const lineAccount = cleanText(line.account) || '-';
        return {
          date: cleanText(entry.entryDate),
          voucher: cleanText(entry.entryNumber) || '-',
          entryType: source.label,
          entryId: cleanText(entry.id),
          sourceId: getLedgerJournalSourceId(entry, source.sourceId),
          currencyName,
          customerName: cleanText(filters.customerName),
          account: lineAccount,
          displayAccount: counterAccountLabel(counterparts) || lineAccount,
          statement: lineDescription(line) || cleanText(entry.description),
          statementAccount: counterparts.length === 1 ? (counterparts[0] ?? null) : null,
          debit,
          credit,
          balance: 0,
          details: [],
          detailsTitle: '',
          insertionOrder: buildInsertionOrder(entry, source.sourceId, position),
          sortIndex: position,
        };
      }),
    );
}

/** The newest row first, each with the balance after it. */
export const withRunningBalance = <Row extends Pick<LedgerRow, 'debit' | 'credit' | 'insertionOrder'>>(
  rows: readonly Row[],
): (Row & { balance: number })[] =>
  balanceInOrder(
    [...rows].sort((left, right) => compareInsertionOrder(left.insertionOrder, right.insertionOrder)),
  );

/** The same of rows that stand in the order in which they were entered. */
export function balanceInOrder<Row extends Pick<LedgerRow, 'debit' | 'credit'>>(
  rows: readonly Row[],
): (Row & { balance: number })[] {
  let balance = 0;
  return rows
    .map((row) => ({ ...row, balance: (balance = round(balance + row.debit - row.credit)) }))
    .reverse();
}

// ── the other side of a line ─────────────────────────────────────────────────────────────────────────────────

export const lineDescription = (line: LedgerEntryLine): string =>
  cleanText(line.description) || cleanText(line.statement);

const descriptionMatchKey = (line: LedgerEntryLine) => normalizeKeyText(lineDescription(line));

/** The lines that a line was booked against; the one of the same amount and words, where it stands out. */
export function findCounterpartCandidates(
  lines: readonly LedgerEntryLine[],
  position: number,
): LedgerEntryLine[] {
  const line = lines[position] ?? {};
  const debit = parseNumberOrZero(line.debit);
  const credit = parseNumberOrZero(line.credit);
  const opposite = credit > 0 && debit <= 0 ? 'debit' : debit > 0 && credit <= 0 ? 'credit' : null;
  const hasAmount = (other: LedgerEntryLine) =>
    opposite
      ? parseNumberOrZero(other[opposite]) > 0
      : parseNumberOrZero(other.debit) > 0 || parseNumberOrZero(other.credit) > 0;
  const candidates = lines.filter(
    (other, index) => index !== position && cleanText(other.account) !== '' && hasAmount(other),
  );
  const words = descriptionMatchKey(line);
  if (candidates.length <= 1 || !opposite || words === '') return candidates;
  const amount = opposite === 'debit' ? credit : debit;
  const alike = candidates.filter(
    (other) =>
      descriptionMatchKey(other) === words &&
      Math.abs(parseNumberOrZero(other[opposite]) - amount) <= EPSILON,
  );
  return alike.length === 1 ? alike : candidates;
}

export function counterpartAccounts(
  lines: readonly LedgerEntryLine[],
  position: number,
): ParsedAccountLabel[] {
  const accounts = new Map<string, ParsedAccountLabel>();
  for (const candidate of findCounterpartCandidates(lines, position)) {
    const account = parseAccountLabel(candidate.account);
    if (!account) continue;
    const key = `${normalizeKey(account.accountNumber)}|${normalizeKey(account.accountName)}`;
    if (!accounts.has(key)) accounts.set(key, account);
  }
  return [...accounts.values()];
}

/** "a / b + 1": two by name, the others counted. */
export function counterAccountLabel(accounts: readonly ParsedAccountLabel[]): string {
  const named = accounts.slice(0, 2).map((account) => account.rawLabel);
  return named.join(' / ') + (accounts.length > 2 ? ` + ${accounts.length - 2}` : '');
}
