/** How many decimals money has: dinars are paid in thousandths. */
import { normalizeKey } from '../lookup.ts';
import { storedNumber } from '../numbers.ts';
import { MONEY_DECIMALS, round } from '../values.ts';
import { findIsoCurrency } from './currencies.ts';

/** Also of pounds, which have lost their parts: their books show hundredths all the same. */
const LEAST_DECIMALS = 2;

const decimalsOfParts = (parts: unknown): number => {
  const decimals = Math.round(Math.log10(Math.max(storedNumber(parts), 1)));
  return Math.min(Math.max(decimals, LEAST_DECIMALS), MONEY_DECIMALS);
};

const known = new Map<string, number>();

/** A card can say more than the currency's code does, and a name that is no code says nothing. */
export function learnDecimals(cards: readonly { currencyName: string; partsPrecision?: string }[]): void {
  for (const { currencyName, partsPrecision } of cards) {
    const ofCode = decimalsOfParts(findIsoCurrency(currencyName)?.partsPrecision);
    known.set(normalizeKey(currencyName), Math.max(ofCode, decimalsOfParts(partsPrecision)));
  }
}

export function decimalsOf(currencyName: string): number {
  const key = normalizeKey(currencyName);
  if (!known.has(key)) learnDecimals([{ currencyName }]);
  return known.get(key) ?? LEAST_DECIMALS;
}

/** Names and parts of those that have more than hundredths, for pages that read no cards. */
export const knownParts = (): [currencyName: string, partsPrecision: string][] =>
  [...known].flatMap(([name, decimals]) =>
    decimals > LEAST_DECIMALS ? [[name, String(10 ** decimals)]] : [],
  );

/** What is less than half of the last decimal can neither be paid nor seen. */
export const halfUnit = (decimals: number): number => 0.5 / 10 ** decimals;

let readBaseDecimals = (): number => LEAST_DECIMALS;

/** Host and windows each know in their own way which company is open. */
export function setBaseDecimals(read: typeof readBaseDecimals): void {
  readBaseDecimals = read;
}

/** Those of the currency in which the books are kept. */
export const baseDecimals = (): number => readBaseDecimals();

/** As it is printed, also where the half is a little less in binary: 2.135 is 2.14. */
export function roundMoney(amount: number, decimals: number): number {
  const smallest = Math.round(Math.abs(round(amount)) * 10 ** MONEY_DECIMALS);
  const units = Math.round(smallest / 10 ** (MONEY_DECIMALS - decimals)) / 10 ** decimals;
  return amount < 0 ? 0 - units : units;
}

/** Amounts of the books, so that what reports print adds up to what stands below it. */
export const roundToBase = (amount: number): number => roundMoney(amount, baseDecimals());
