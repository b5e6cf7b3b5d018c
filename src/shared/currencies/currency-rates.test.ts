import { expect, test } from 'vitest';
import {
  buildInvoiceCurrencyLock,
  isPlaceholderRatePair,
  journalBaseBalanceDifference,
  normalizeCurrencyRatesForStorage,
  normalizeRatePair,
  rateToBaseFromStored,
} from './currency-rates.ts';

test.each([
  ['47.8000000000', '0.02092', '47.8000000000', '0.0209205021'],
  ['47,8', '0.0209205021', '47.8000000000', '0.0209205021'],
  ['2', '0.501', '2', '0.501'], // 1.002: not the same rate
  ['', '0.5', '', '0.5'],
])('the typed pair %s and %s is stored as %s and %s', (equivalentRate, exchangeRate, ...stored) => {
  expect(Object.values(normalizeRatePair({ equivalentRate, exchangeRate }))).toEqual(stored);
});

test('every pair of a request is made precise; a currency card keeps its own in rate', () => {
  const pair = { equivalentRate: 47.8, exchangeRate: 0.02092 };
  const precise = { equivalentRate: '47.8000000000', exchangeRate: '0.0209205021' };
  expect(
    normalizeCurrencyRatesForStorage('sales-invoice', {
      id: 6,
      ...pair,
      rows: [pair],
      adjustmentRows: [pair],
    }),
  ).toEqual({ id: 6, ...precise, rows: [precise], adjustmentRows: [precise] });
  expect(normalizeCurrencyRatesForStorage('currency', { rate: 4, exchangeRate: 0.25 })).toEqual({
    rate: '4.0000000000',
    exchangeRate: '0.2500000000',
  });
});

test('only 1 and 1 is the pair that nobody typed', () => {
  expect(isPlaceholderRatePair({ equivalentRate: '1.0000000000', exchangeRate: 1 })).toBe(true);
  expect(isPlaceholderRatePair({ equivalentRate: 47.8, exchangeRate: 0.020921 })).toBe(false);
});

test.each([
  [2, 0.5, 0.5],
  [1, 0.5, 0.5],
  [2, 1, 0.5],
  [0, 3, 3],
  [0, 0, 1],
])('the stored pair %d and %d means %d to the base', (equivalent, exchange, rate) => {
  expect(rateToBaseFromStored(equivalent, exchange)).toBe(rate);
});

test.each([
  [
    {
      nativeTotal: '94,000',
      currencyName: 'TRY',
      baseCurrencyName: 'USD',
      equivalentRate: 47.5,
      exchangeRate: 1 / 47.5,
    },
    1978.9474,
  ],
  [
    {
      nativeTotal: 500,
      currencyName: 'try',
      baseCurrencyName: 'TRY',
      equivalentRate: 99,
      exchangeRate: 0.01,
    },
    500,
  ],
  [
    { nativeTotal: 500, currencyName: 'EUR', baseCurrencyName: 'USD', equivalentRate: 4, exchangeRate: 0 },
    125,
  ],
])('an invoice is locked at its value in base currency', (record, totalBase) => {
  expect(buildInvoiceCurrencyLock(record).totalBase).toBe(totalBase);
});

test('an entry balances when its difference would be shown as zero', () => {
  const credit = { credit: 10000, equivalentRate: 47.8, exchangeRate: 0.02092 };
  expect(journalBaseBalanceDifference([{ debit: 209.21, equivalentRate: 1, exchangeRate: 1 }, credit])).toBe(
    0,
  );
  expect(journalBaseBalanceDifference([{ debit: 209.22, equivalentRate: 1, exchangeRate: 1 }, credit])).toBe(
    0.01,
  );
});
