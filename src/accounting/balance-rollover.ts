/** Closing a fiscal year: the next year, its periods, and the balances that open it. */
import { isSameCurrency, RATE_DECIMALS } from '../shared/currencies/currency-rates.ts';
import { addDays } from '../shared/dates.ts';
import { EPSILON } from '../shared/documents/posting-rules.ts';
import { storedNumber } from '../shared/numbers.ts';
import { cleanText, round } from '../shared/values.ts';

const MOST_PERIODS = 24;

/** Fields under their column names, as tables return them, or under their camelCase names. */
type EitherNaming = Record<string, unknown>;

const firstOf = (record: EitherNaming, ...names: string[]): unknown =>
  names.map((name) => record[name]).find((value) => value != null && value !== '');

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

export interface NextFiscalYear {
  yearCode: string;
  dateFrom: string;
  dateTo: string;
  sourceFrom: string;
  sourceTo: string;
}

export function buildNextFiscalYear(year: EitherNaming = {}): NextFiscalYear {
  const sourceFrom = isoDate(firstOf(year, 'date_from', 'dateFrom'));
  const sourceTo = isoDate(firstOf(year, 'date_to', 'dateTo'));
  const dateFrom = addDays(sourceTo, 1);
  const code = Number.parseInt(cleanText(firstOf(year, 'year_code', 'yearCode')), 10);
  return {
    yearCode: Number.isNaN(code) ? dateFrom.slice(0, 4) : String(code + 1),
    dateFrom,
    dateTo: addYears(sourceTo, 1),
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

/** Assets and liabilities with equity; the other accounts start each year at nothing. */
export const isBalanceSheetAccount = (accountNumber: unknown): boolean =>
  /^[12]/.test(cleanText(accountNumber));

const byAccountNumber = new Intl.Collator('ar', { numeric: true });

/** The balances carried into the new year; what the year earned or lost closes into the retained account. */
export function buildOpeningBalanceRows(
  accounts: readonly EitherNaming[] = [],
  retainedAccount: EitherNaming = {},
  options: { excludeAccountNumbers?: readonly unknown[] } = {},
): OpeningBalanceRow[] {
  const retained = readAccount(retainedAccount);
  if (!retained.accountId || !retained.accountNumber || !retained.accountName) {
    throw new Error('A retained earnings account is required');
  }
  const excluded = new Set((options.excludeAccountNumbers ?? []).map(cleanText));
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
      excluded.has(account.accountNumber) ||
      !isBalanceSheetAccount(account.accountNumber)
    ) {
      continue;
    }
    const balance = round(storedNumber(row.debit) - storedNumber(row.credit));
    if (Math.abs(balance) <= EPSILON) continue;
    add(account, balance);
    imbalance = round(imbalance + balance);
  }
  if (Math.abs(imbalance) > EPSILON) add(retained, -imbalance);
  return [...balances.values()]
    .filter(({ balance }) => Math.abs(balance) > EPSILON)
    .sort((left, right) => byAccountNumber.compare(left.account.accountNumber, right.account.accountNumber))
    .map(({ account, balance }, index) => ({
      ...account,
      debit: Math.max(balance, 0),
      credit: Math.max(-balance, 0),
      lineNo: index + 1,
    }));
}

const readAccount = (row: EitherNaming) => ({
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
  const difference = round(debit - credit);
  return { debit, credit, difference, isBalanced: Math.abs(difference) <= EPSILON };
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
export function buildRolloverCurrencyLine<Row extends EitherNaming | OpeningBalanceRow>(
  row: Row,
  baseCurrencyName: unknown = 'USD',
  rateToBase: unknown = 1,
): RolloverCurrencyLine<Row> {
  const fields = row as EitherNaming;
  const currencyName =
    cleanText(fields.currencyName) || cleanText(fields.currency_name) || cleanText(baseCurrencyName) || 'USD';
  const rate = isSameCurrency(currencyName, baseCurrencyName) ? 1 : storedNumber(rateToBase);
  if (rate <= 0) throw new Error(`Missing rollover exchange rate for ${currencyName}`);
  const debit = storedNumber(fields.debit);
  const credit = storedNumber(fields.credit);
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
