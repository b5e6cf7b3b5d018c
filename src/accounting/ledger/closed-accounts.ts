/**
 * Who holds nothing in any currency owes nothing, nor does a loan that was repaid: what the books still say is what exchange rates
 * have made of it.
 */
import { isSameCurrency } from '../../shared/currencies/currency-rates.ts';
import { decimalsOf, halfUnit } from '../../shared/currencies/decimals.ts';
import { normalizeKey } from '../../shared/lookup.ts';
import { round } from '../../shared/values.ts';
import type { PaymentShift } from './payment-currencies.ts';

/** A part of what one account has moved, in a currency and in base currency. */
export interface MovedAmount {
  /** Empty for what counts in base currency alone. */
  currencyName: string;
  balance: number;
  baseBalance: number;
}

/** In base currency a payment comes to the same, whichever currency it counts in. */
export const shiftedAmount = ({
  currencyName,
  debit,
  credit,
}: Pick<PaymentShift, 'currencyName' | 'debit' | 'credit'>): MovedAmount => ({
  currencyName,
  balance: debit - credit,
  baseBalance: 0,
});

/** By how much a period has changed it: an account that was closed in summer may have been opened in spring. */
export const differenceLeftSince = (
  before: readonly MovedAmount[],
  moved: readonly MovedAmount[],
  baseCurrencyName: string,
): number =>
  round(
    differenceLeftIn([...before, ...moved], baseCurrencyName) - differenceLeftIn(before, baseCurrencyName),
  );

/** What the account is left with in base currency, 0 unless it has moved foreign money and holds none of any kind. */
function differenceLeftIn(moved: readonly MovedAmount[], baseCurrencyName: string): number {
  const isForeign = ({ currencyName }: MovedAmount) =>
    currencyName !== '' && !isSameCurrency(currencyName, baseCurrencyName);
  if (!moved.some(isForeign)) return 0;
  const held = new Map<string, number>();
  for (const { currencyName, balance } of moved) {
    const key = normalizeKey(currencyName);
    if (key !== '') held.set(key, (held.get(key) ?? 0) + balance);
  }
  const isClosed = [...held].every(
    ([currency, balance]) => Math.abs(balance) < halfUnit(decimalsOf(currency)),
  );
  return isClosed ? round(moved.reduce((sum, { baseBalance }) => sum + baseBalance, 0)) : 0;
}
