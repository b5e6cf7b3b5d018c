/** All currencies of the world, for the windows that offer new ones. Loading this file describes every code. */

import { describeCurrency, knownCurrencyCodes, type IsoCurrency } from './currencies.ts';

const arabicOrder = new Intl.Collator('ar');

export const ISO_CURRENCY_CATALOGUE: readonly IsoCurrency[] = [...knownCurrencyCodes]
  .map(describeCurrency)
  .sort((left, right) => arabicOrder.compare(left.arabicName, right.arabicName));

export const ISO_CURRENCY_CODES: readonly string[] = ISO_CURRENCY_CATALOGUE.map((currency) => currency.code);

/** A currency record to start from; its Latin name field holds the Arabic name, for its name is the code. */
export const CURRENCY_RECORD_TEMPLATES = ISO_CURRENCY_CATALOGUE.map((currency) => ({
  currencyName: currency.code,
  latinName: currency.arabicName,
  englishName: currency.englishName,
  symbol: currency.symbol,
  partsName: 'جزء',
  latinPartsName: 'Minor unit',
  partsPrecision: currency.partsPrecision,
  rate: '1.00000',
  exchangeRate: '1.00000',
}));

export type CurrencyTemplate = (typeof CURRENCY_RECORD_TEMPLATES)[number];

export const CURRENCY_RECORDS_BY_CODE: ReadonlyMap<string, CurrencyTemplate> = new Map(
  CURRENCY_RECORD_TEMPLATES.map((currency) => [currency.currencyName, currency]),
);
