/**
 * Rate pairs. `equivalentRate` is the units of a currency for one unit of the base currency, `exchangeRate` the
 * base units for one unit of the currency: the two are reciprocal. A rate to base is the second.
 */
import { cleanNumber, parseRate, storedNumber } from '../numbers.ts';
import { normalizeKey } from '../lookup.ts';
import { cleanText, MONEY_DECIMALS, round } from '../values.ts';
import { baseDecimals, halfUnit } from './decimals.ts';

export const RATE_DECIMALS = 10;

/** Windows show rates with five decimals, so a shown pair is reciprocal only about so far. */
const RECIPROCAL_TOLERANCE = 0.001;
/** What a typed pair must keep. */
export const TYPED_RECIPROCAL_TOLERANCE = 0.0005;
const PLACEHOLDER_TOLERANCE = 0.000001;

export interface CurrencyRatePair {
  equivalentRate: number;
  exchangeRate: number;
}

/** The lengths in which rates are shown and stored, or were in older files. */
export const SHORTENED_RATE_DECIMALS: readonly number[] = [4, 5, 6, RATE_DECIMALS];

export const isReciprocal = (equivalent: number, exchange: number, tolerance = RECIPROCAL_TOLERANCE) =>
  equivalent > 0 && exchange > 0 && Math.abs(equivalent * exchange - 1) <= tolerance;

export const isTypedRatePairReciprocal = (equivalent: number, exchange: number) =>
  isReciprocal(equivalent, exchange, TYPED_RECIPROCAL_TOLERANCE);

/**
 * Whether a rate is nothing more than the reciprocal of the other, cut to the length of its field. Where a half is left, windows,
 * services and the server don't all go the same way.
 */
function isShortenedReciprocal(rate: number, other: number): boolean {
  for (const decimals of SHORTENED_RATE_DECIMALS) {
    const isCut = Math.abs(1 / other - rate) <= halfUnit(decimals) * (1 + 1e-5);
    if (isCut && round(rate, decimals) === rate) return true;
  }
  return false;
}

/**
 * The side of a reciprocal pair that somebody typed; the other was worked out from it and lost digits. In books of a
 * weak currency that is the equivalent rate: 0.0000689655 dollars for a pound stand beside 14,500 pounds for a dollar.
 */
function findGoverningRate(equivalent: number, exchange: number): 'equivalent' | 'exchange' | null {
  if (!(equivalent > 0 && exchange > 0)) return null;
  const isExchangeShortened = isShortenedReciprocal(exchange, equivalent);
  if (isShortenedReciprocal(equivalent, exchange)) {
    // Either could be the other's reciprocal: people type 1.08, not 0.92593.
    const isTypedExchange = !isExchangeShortened || String(exchange).length < String(equivalent).length;
    return isTypedExchange ? 'exchange' : 'equivalent';
  }
  return isExchangeShortened || isReciprocal(equivalent, exchange) ? 'equivalent' : null;
}

/**
 * The rate to base of a pair that may be incomplete: a side at exactly 1 beside another that differs was never
 * filled. It has all its digits: ten decimals of a weak currency's rate are too few for large amounts.
 */
export function rateToBase(equivalent: number, exchange: number): number {
  const governing = findGoverningRate(equivalent, exchange);
  if (governing) return governing === 'exchange' ? exchange : 1 / equivalent;
  if (exchange > 0 && (equivalent <= 0 || (equivalent === 1 && exchange !== 1))) return exchange;
  if (equivalent > 0 && (exchange <= 0 || (exchange === 1 && equivalent !== 1))) return 1 / equivalent;
  if (exchange > 0) return exchange;
  return equivalent > 0 ? 1 / equivalent : 1;
}

/** For every amount that is converted: checks, postings and reports must come to the same. */
export const rateToBaseFromStored = (equivalentRate: unknown, exchangeRate: unknown): number =>
  rateToBase(parseRate(equivalentRate), parseRate(exchangeRate));

// ── before saving ────────────────────────────────────────────────────────────────────────────────────────────

/** Rewrites a reciprocal pair with ten decimals each, as the typed side has it; leaves any other as typed. */
export function normalizeRatePair<RecordType extends object>(
  record: RecordType,
  equivalentField = 'equivalentRate',
  exchangeField = 'exchangeRate',
): RecordType {
  const fields = record as Record<string, unknown>;
  const equivalent = parseRate(fields[equivalentField]);
  const exchange = parseRate(fields[exchangeField]);
  const governing = findGoverningRate(equivalent, exchange);
  if (!governing) return { ...record };
  return {
    ...record,
    [equivalentField]: (governing === 'exchange' ? 1 / exchange : equivalent).toFixed(RATE_DECIMALS),
    [exchangeField]: (governing === 'exchange' ? exchange : 1 / equivalent).toFixed(RATE_DECIMALS),
  };
}

/** Every pair of a request: its own, its lines', and those of what is added to them. */
export function normalizeCurrencyRatesForStorage<RecordType extends object>(
  documentKind: string,
  record: RecordType,
): RecordType {
  const copy = normalizeRatePair(
    record,
    documentKind === 'currency' ? 'rate' : 'equivalentRate',
  ) as RecordType & Record<string, unknown>;
  for (const list of ['rows', 'adjustmentRows', 'extraCosts']) {
    const lines: unknown = copy[list];
    if (!Array.isArray(lines)) continue;
    Object.assign(copy, {
      [list]: lines.map((line: unknown) =>
        typeof line === 'object' && line !== null ? normalizeRatePair(line) : line,
      ),
    });
  }
  return copy;
}

/** The pair 1 and 1 of a foreign document: nobody has typed a rate yet. */
export const isPlaceholderRatePair = (record: {
  equivalentRate?: unknown;
  exchangeRate?: unknown;
}): boolean =>
  [record.equivalentRate, record.exchangeRate].every(
    (rate) => Math.abs(storedNumber(rate) - 1) <= PLACEHOLDER_TOLERANCE,
  );

export class MissingHistoricalRateError extends Error {
  readonly code = 'MISSING_HISTORICAL_EXCHANGE_RATE';
}

export const missingHistoricalRateError = (currencyName: string, date: string): MissingHistoricalRateError =>
  new MissingHistoricalRateError(
    `لا يوجد سعر صرف مسجل للعملة ${currencyName} في تاريخ ${date} أو قبله. أدخل السعر يدويًا في الفاتورة أو أضف نشرة أسعار لهذا التاريخ.`,
  );

// ── the value of an invoice in base currency ─────────────────────────────────────────────────────────────────

export interface InvoiceCurrencyLock {
  currencyName: string;
  baseCurrencyName: string;
  rateToBase: number;
  totalForeign: number;
  totalBase: number;
}

export const isSameCurrency = (left: unknown, right: unknown): boolean =>
  left === right || normalizeKey(left) === normalizeKey(right);

export function buildInvoiceCurrencyLock(record: {
  nativeTotal: unknown;
  currencyName: unknown;
  baseCurrencyName: unknown;
  equivalentRate: unknown;
  exchangeRate: unknown;
}): InvoiceCurrencyLock {
  const currencyName = cleanText(record.currencyName);
  const baseCurrencyName = cleanText(record.baseCurrencyName);
  const exchange = parseRate(record.exchangeRate);
  const equivalent = parseRate(record.equivalentRate);
  const ownRate = exchange > 0 || equivalent > 0 ? rateToBase(equivalent, exchange) : 0;
  const lockedRate = isSameCurrency(currencyName, baseCurrencyName) ? 1 : ownRate;
  if (!currencyName || !baseCurrencyName || lockedRate <= 0) {
    throw new Error('A valid document currency, main currency, and exchange rate are required');
  }
  const totalForeign = round(cleanNumber(record.nativeTotal));
  return {
    currencyName,
    baseCurrencyName,
    rateToBase: lockedRate,
    totalForeign,
    totalBase: round(totalForeign * lockedRate),
  };
}

// ── journal lines ────────────────────────────────────────────────────────────────────────────────────────────

export interface ForeignAmountRow {
  debit?: unknown;
  credit?: unknown;
  equivalentRate?: unknown;
  exchangeRate?: unknown;
}

interface BaseTotals {
  debit: number;
  credit: number;
}

/** Not rounded: a hundredth lost in every line would refuse an entry that balances. */
function sumInBase(rows: readonly ForeignAmountRow[]): BaseTotals {
  const totals = { debit: 0, credit: 0 };
  for (const row of rows) {
    const rate = rateToBaseFromStored(row.equivalentRate, row.exchangeRate);
    totals.debit += storedNumber(row.debit) * rate;
    totals.credit += storedNumber(row.credit) * rate;
  }
  return totals;
}

export function baseTotalsFromForeignRows(rows: readonly ForeignAmountRow[] = []): BaseTotals {
  const totals = sumInBase(rows);
  return { debit: round(totals.debit), credit: round(totals.credit) };
}

/** What an entry's sides differ by, as it would be shown: entries of several currencies seldom match to the last digit. */
export function journalBaseBalanceDifference(
  rows: readonly ForeignAmountRow[],
  decimals: unknown = baseDecimals(),
): number {
  const digits = Number.isInteger(decimals) ? Math.min(Math.max(decimals as number, 0), 6) : 2;
  const totals = sumInBase(rows);
  return Number((totals.debit - totals.credit).toFixed(digits)) || 0;
}

/** What an amount can lose: windows convert to six decimals, and entries are stored with four. */
const LOST_IN_WINDOWS = 0.5 / 10 ** 6;
const LOST_IN_STORAGE = 0.5 / 10 ** MONEY_DECIMALS;

/**
 * Half of the last decimal may be missing, and what rounding the amounts has taken away: where a dollar is 14,500 pounds, the last
 * digit of an amount in dollars is worth more than a hundredth of a pound.
 */
export function isEntryBalanced(rows: readonly ForeignAmountRow[], { stored = false } = {}): boolean {
  const rates = rows.map((row) => rateToBaseFromStored(row.equivalentRate, row.exchangeRate));
  const lost = LOST_IN_WINDOWS + (stored ? LOST_IN_STORAGE : 0);
  const allowed = halfUnit(baseDecimals()) + rates.reduce((sum, rate) => sum + rate, 0) * lost;
  return Math.abs(journalBaseBalanceDifference(rows, 6)) < allowed;
}
