/** What the journal and voucher grids work out while people type: factors, balancing amounts, counter accounts. */

import { rateToBase } from '../currencies/currency-rates.ts';
import { parseEntryDecimal } from '../numbers.ts';
import { normalizeKey } from '../lookup.ts';
import { cleanText, round } from '../values.ts';

/** Base units for one unit of a line's currency, from the rates as people type them. */
export const effectiveRateFactor = (equivalentRate: unknown, exchangeRate: unknown): number =>
  rateToBase(parseEntryDecimal(equivalentRate), parseEntryDecimal(exchangeRate));

/** The amount in the currency of the second pair of rates. */
export const convertAmountBetweenRates = (
  amount: unknown,
  fromEquivalentRate: unknown,
  fromExchangeRate: unknown,
  toEquivalentRate: unknown,
  toExchangeRate: unknown,
): number =>
  (parseEntryDecimal(amount) * effectiveRateFactor(fromEquivalentRate, fromExchangeRate)) /
  effectiveRateFactor(toEquivalentRate, toExchangeRate);

/** One line of a journal entry or voucher as the grid holds it: texts as typed. */
export interface EntryGridLine {
  id: number | string;
  account?: unknown;
  debit?: unknown;
  credit?: unknown;
  currencyName?: unknown;
  equivalentRate?: unknown;
  exchangeRate?: unknown;
}

export const lineHasAmount = (line: EntryGridLine): boolean =>
  parseEntryDecimal(line.debit) > 0 || parseEntryDecimal(line.credit) > 0;

/** The amount that, put on that side of that line, balances the entry, in the line's currency. */
export function computeBalancingAmount(
  lines: readonly EntryGridLine[],
  lineId: number | string,
  side: string,
): number {
  const target = lines.find((line) => String(line.id) === String(lineId));
  if (!target || (side !== 'debit' && side !== 'credit')) return 0;
  let excessOfCredit = 0;
  for (const line of lines) {
    if (cleanText(line.account) === '') continue;
    const debit = line === target && side === 'debit' ? 0 : parseEntryDecimal(line.debit);
    const credit = line === target && side === 'credit' ? 0 : parseEntryDecimal(line.credit);
    excessOfCredit += (credit - debit) * effectiveRateFactor(line.equivalentRate, line.exchangeRate);
  }
  const missing = Math.max(0, side === 'debit' ? excessOfCredit : -excessOfCredit);
  return missing / effectiveRateFactor(target.equivalentRate, target.exchangeRate);
}

interface NamedAccount {
  key: string;
  account: string;
}

const distinct = (accounts: readonly NamedAccount[]): string[] => [
  ...new Map(accounts.toReversed().map(({ key, account }) => [key, account])).values(),
];

/** The account on the other side of each line, by line id; empty when there is none or more than one. */
export function inferCounterAccounts(
  lines: readonly EntryGridLine[],
  fallbackAccount: unknown = '',
): Map<EntryGridLine['id'], string> {
  const named = lines.map((line) => {
    const account = cleanText(line.account);
    return {
      id: line.id,
      account,
      key: normalizeKey(account),
      isDebit: parseEntryDecimal(line.debit) > 0,
      isCredit: parseEntryDecimal(line.credit) > 0,
    };
  });
  const withAccount = named.filter((line) => line.account !== '');
  const debitAccounts = distinct(withAccount.filter((line) => line.isDebit));
  const creditAccounts = distinct(withAccount.filter((line) => line.isCredit));
  const fallback = cleanText(fallbackAccount);

  return new Map(
    named.map((line) => {
      if (line.account === '') return [line.id, ''];
      const opposite = line.isDebit ? creditAccounts : line.isCredit ? debitAccounts : [];
      const others = opposite.length > 0 ? opposite : distinct(withAccount.filter((other) => other !== line));
      const candidates = others.length > 0 ? others : [fallback];
      return [line.id, candidates.length === 1 ? candidates[0]! : ''];
    }),
  );
}

export const counterAccountOfLine = (
  lines: readonly EntryGridLine[],
  lineId: EntryGridLine['id'],
  fallbackAccount: unknown = '',
): string => inferCounterAccounts(lines, fallbackAccount).get(lineId) ?? '';

/** a − b with so many decimals, never minus zero. */
export function roundedDifference(left: unknown, right: unknown, decimals = 2): number {
  const kept = Math.min(6, Math.max(0, decimals));
  return round(parseEntryDecimal(left) - parseEntryDecimal(right), kept);
}

type RateField = 'equivalentRate' | 'exchangeRate';

/** Rates are shown only on lines in another currency than the entry's; "0" until such a line has an amount. */
const lineRateText =
  (field: RateField) =>
  (line: EntryGridLine, entryCurrency: unknown, normalizeCurrency: (name: unknown) => string): string => {
    const isUnused = cleanText(line.account) === '' && !lineHasAmount(line);
    const currency = normalizeCurrency(cleanText(line.currencyName) || entryCurrency);
    if (isUnused || currency === normalizeCurrency(entryCurrency)) return '';
    return lineHasAmount(line) ? cleanText(line[field]) : '0';
  };

export const lineEquivalentRateText = lineRateText('equivalentRate');
export const lineExchangeRateText = lineRateText('exchangeRate');
