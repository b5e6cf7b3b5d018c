/** Closing a fiscal year: the next year, its periods, and the balances that open it. */
import { isBalanceSheetAccount } from '../../shared/accounts/trial-balance.ts';
import { isSameCurrency, RATE_DECIMALS } from '../../shared/currencies/currency-rates.ts';
import { addDays } from '../../shared/dates.ts';
import { EPSILON, isBalanced } from '../../shared/documents/posting-rules.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';

const MOST_PERIODS = 24;

/** Fields stand under their column names, as tables return them, or under their camelCase names. */
const firstOf = (record: object, ...names: string[]): unknown =>
  names
    .map((name) => (record as Record<string, unknown>)[name])
    .find((value) => value != null && value !== '');

export function isoDate(value: unknown): string {
  const date = value instanceof Date ? value : new Date(cleanText(value));
  if (Number.isNaN(date.getTime())) throw new Error('Invalid fiscal-year date');
  return date.toISOString().slice(0, 10);
}

function addYears(date: string, years: number): string {
  const moved = new Date(date);
  moved.setUTCFullYear(moved.getUTCFullYear() + years);
  return isoDate(moved);
}

/** Of the twelve months that end with this day. */
export const buildFirstDay = (lastDay: string): string => addYears(addDays(lastDay, 1), -1);

export interface NextFiscalYear {
  yearCode: string;
  dateFrom: string;
  dateTo: string;
  sourceFrom: string;
  sourceTo: string;
}

export function buildNextFiscalYear(year: object = {}): NextFiscalYear {
  const sourceFrom = isoDate(firstOf(year, 'date_from', 'dateFrom'));
  const sourceTo = isoDate(firstOf(year, 'date_to', 'dateTo'));
  const dateFrom = addDays(sourceTo, 1);
  const code = Number.parseInt(cleanText(firstOf(year, 'year_code', 'yearCode')), 10);
  return {
    yearCode: Number.isNaN(code) ? dateFrom.slice(0, 4) : String(code + 1),
    dateFrom,
    dateTo: addDays(addYears(dateFrom, 1), -1),
    sourceFrom,
    sourceTo,
  };
}

export interface FiscalPeriod {
  periodNumber: number;
  periodName: string;
  dateFrom: string;
  dateTo: string;
}

/** Calendar months, the first and the last one cut to the year. */
export function buildFiscalPeriods(year: { dateFrom: unknown; dateTo: unknown }): FiscalPeriod[] {
  const end = isoDate(year.dateTo);
  const periods: FiscalPeriod[] = [];
  let dateFrom = isoDate(year.dateFrom);
  while (dateFrom <= end && periods.length < MOST_PERIODS) {
    const start = new Date(dateFrom);
    const monthEnd = isoDate(new Date(Date.UTC(start.getUTCFullYear(), start.getUTCMonth() + 1, 0)));
    const dateTo = monthEnd < end ? monthEnd : end;
    const periodNumber = periods.length + 1;
    periods.push({ periodNumber, periodName: `الفترة ${periodNumber}`, dateFrom, dateTo });
    dateFrom = addDays(dateTo, 1);
  }
  return periods;
}

export interface OpeningBalanceRow {
  accountId: unknown;
  accountNumber: string;
  accountName: string;
  currencyName: string;
  debit: number;
  credit: number;
  lineNo: number;
}

/** As people list names and numbers. */
export const inOrder = new Intl.Collator('ar', { numeric: true });

export const byAccountNumber = (left: { accountNumber: string }, right: { accountNumber: string }): number =>
  inOrder.compare(left.accountNumber, right.accountNumber);

/** The balances carried into the new year; what the year earned or lost closes into the retained account. */
export function buildOpeningBalanceRows(
  accounts: readonly object[] = [],
  retainedAccount: object = {},
): OpeningBalanceRow[] {
  const retained = readAccount(retainedAccount);
  if (!retained.accountId || !retained.accountNumber || !retained.accountName) {
    throw new Error('A retained earnings account is required');
  }
  const balances = new Map<string, { account: ReturnType<typeof readAccount>; balance: number }>();
  // An account can arrive in several rows: their balances belong together.
  const add = (account: ReturnType<typeof readAccount>, balance: number) => {
    const known = balances.get(String(account.accountId));
    if (known) known.balance = round(known.balance + balance);
    else balances.set(String(account.accountId), { account, balance });
  };
  let imbalance = 0;
  for (const row of accounts) {
    const account = readAccount(row);
    if (
      !account.accountId ||
      !isBalanceSheetAccount(account.accountNumber, firstOf(row, 'final_account_name', 'finalAccountName'))
    ) {
      continue;
    }
    const balance = round(storedNumber(firstOf(row, 'debit')) - storedNumber(firstOf(row, 'credit')));
    if (Math.abs(balance) <= EPSILON) continue;
    add(account, balance);
    imbalance = round(imbalance + balance);
  }
  if (Math.abs(imbalance) > EPSILON) add(retained, -imbalance);
  return [...balances.values()]
    .filter(({ balance }) => Math.abs(balance) > EPSILON)
    .sort((left, right) => byAccountNumber(left.account, right.account))
    .map(({ account, balance }, index) => ({
      ...account,
      debit: Math.max(balance, 0),
      credit: Math.max(-balance, 0),
      lineNo: index + 1,
    }));
}

const readAccount = (row: object) => ({
  accountId: firstOf(row, 'id', 'account_id', 'accountId') || null,
  accountNumber: cleanText(firstOf(row, 'account_number', 'accountNumber')),
  accountName: cleanText(firstOf(row, 'account_name', 'accountName')),
  currencyName: cleanText(firstOf(row, 'currency_name', 'currencyName')),
});

export interface OpeningBalanceSummary {
  debit: number;
  credit: number;
  difference: number;
  isBalanced: boolean;
}

export function summarizeOpeningRows(
  rows: readonly { debit?: unknown; credit?: unknown }[] = [],
): OpeningBalanceSummary {
  const debit = round(rows.reduce((total, row) => total + storedNumber(row.debit), 0));
  const credit = round(rows.reduce((total, row) => total + storedNumber(row.credit), 0));
  return { debit, credit, difference: round(debit - credit), isBalanced: isBalanced(debit, credit) };
}

export type RolloverCurrencyLine<Row> = Omit<Row, 'currencyName' | 'debit' | 'credit'> & {
  currencyName: string;
  equivalentRate: number;
  exchangeRate: number;
  debit: number;
  credit: number;
  baseDebit: number;
  baseCredit: number;
};

/** An opening row in its account's own currency; `rateToBase` is what one unit of it is worth. */
export function buildRolloverCurrencyLine<Row extends object>(
  row: Row,
  baseCurrencyName: unknown = 'USD',
  rateToBase: unknown = 1,
): RolloverCurrencyLine<Row> {
  const currencyName =
    cleanText(firstOf(row, 'currencyName', 'currency_name')) || cleanText(baseCurrencyName) || 'USD';
  const rate = isSameCurrency(currencyName, baseCurrencyName) ? 1 : storedNumber(rateToBase);
  if (rate <= 0) throw new Error(`Missing rollover exchange rate for ${currencyName}`);
  const debit = storedNumber(firstOf(row, 'debit'));
  const credit = storedNumber(firstOf(row, 'credit'));
  return {
    ...row,
    currencyName,
    equivalentRate: round(1 / rate, RATE_DECIMALS),
    exchangeRate: round(rate, RATE_DECIMALS),
    debit: round(debit / rate),
    credit: round(credit / rate),
    baseDebit: round(debit),
    baseCredit: round(credit),
  };
}
