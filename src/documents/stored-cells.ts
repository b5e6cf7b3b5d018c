/** Stored values as the fields and cells of document windows hold them. */
import { RATE_DECIMALS } from '../shared/currencies/currency-rates.ts';
import { storedNumber, wholeNumber } from '../shared/numbers.ts';

export const idOrEmpty = (value: unknown): number | '' => wholeNumber(value) || '';

export const rateText = (value: unknown): string => (storedNumber(value) || 1).toFixed(RATE_DECIMALS);

/** Numbers stand in cells that people type into: a zero is an empty cell. */
export const cellText = (value: unknown): string => {
  const number = storedNumber(value);
  return number ? String(number) : '';
};
