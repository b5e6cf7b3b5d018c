/**
 * Which rate a document gets that brings none of its own. Rates are to the base currency: what one unit of a
 * currency is worth. Today's rate of a currency card never counts; a document without a dated rate is refused.
 */
import {
  isPlaceholderRatePair,
  isReciprocal,
  isSameCurrency,
  RATE_DECIMALS,
  rateToBaseFromStored,
} from './currency-rates.ts';
import { EPSILON } from '../documents/posting-rules.ts';
import { storedNumber } from '../numbers.ts';
import { round } from '../values.ts';

const toRate = (value: number) => round(value, RATE_DECIMALS);

export const missingDatedRateError = (currencyName: string, baseCurrencyName: string, date: string): Error =>
  new Error(
    `لا يوجد سعر صرف تاريخي للعملة ${currencyName} مقابل ${baseCurrencyName} في تاريخ ${date} أو قبله`,
  );

// ── the rate that a document keeps ───────────────────────────────────────────────────────────────────────────

/** The rate that the document itself holds; null for a foreign one whose pair was left at 1 and 1. */
export function getOwnRate(document: {
  currencyName: string;
  baseCurrencyName: string;
  equivalentRate: unknown;
  exchangeRate: unknown;
}): number | null {
  if (isSameCurrency(document.currencyName, document.baseCurrencyName)) return 1;
  const equivalent = toRate(storedNumber(document.equivalentRate));
  const exchange = toRate(storedNumber(document.exchangeRate));
  const isTyped = !isPlaceholderRatePair({ equivalentRate: equivalent, exchangeRate: exchange });
  return exchange > 0 && isTyped ? rateToBaseFromStored(equivalent, exchange) : null;
}

export interface RateLock {
  currencyName: string;
  baseCurrencyName: string;
  documentDate: string;
  rateToBase: number;
}

/** A later bulletin does not move a document that keeps its currencies and its date. */
export function keepLockedRate(
  locked: RateLock | null,
  document: Omit<RateLock, 'rateToBase'>,
  datedRate: number | undefined,
): number | undefined {
  const isKept =
    locked !== null &&
    isSameCurrency(locked.currencyName, document.currencyName) &&
    isSameCurrency(locked.baseCurrencyName, document.baseCurrencyName) &&
    locked.documentDate === document.documentDate &&
    !(datedRate && isOpposite(locked.rateToBase, datedRate));
  return isKept ? locked.rateToBase : datedRate;
}

/**
 * The rate of a stored lock for amounts. A lock keeps ten decimals, too few for large amounts of a weak currency; where
 * it was taken from the document's own pair, that has the others.
 */
export function readLockedRate(
  lockedRate: unknown,
  document: { equivalentRate: unknown; exchangeRate: unknown },
): number {
  const locked = storedNumber(lockedRate);
  const own = rateToBaseFromStored(document.equivalentRate, document.exchangeRate);
  return toRate(own) === locked ? own : locked;
}

/** Locks of old files can hold units for one base unit instead. */
const isOpposite = (locked: number, dated: number) =>
  isReciprocal(locked, dated) && Math.abs(locked - dated) > EPSILON;
