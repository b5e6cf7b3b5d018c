/*
 * Checks the rate pairs from typing to posting: how a pair is made precise for storage, which side
 * of a stored pair governs, and what invoices and journal entries come to in base currency. The
 * tables set pairs whose sides are shortened reciprocals beside pairs that are incomplete or don't
 * belong together.
 */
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
  ['0.0000689655', '14500', '0.0000689655', '14500.0000000000'],
  ['0.92593', '1.08', '0.9259259259', '1.0800000000'],
  ['89,500', '0.00001', '89500.0000000000', '0.0000111732'],
  ['2', '0.501', '2', '0.501'], // 1.002: not the same rate
  ['', '0.5', '', '0.5'],
])('the typed pair %s and %s is stored as %s and %s', (equivalentRate, exchangeRate, ...stored) => {
  // Values are compared in field order, equivalent first. In the fourth pair 0.92593 is 1 / 1.08
  // cut to five decimals, so 1.08 governs and the other side is worked out anew.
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
  // A currency card has no equivalentRate; its kind makes the function read rate in its place.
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
  ['12,500', '', 1 / 12500],
  // The typed side governs, and the other was shortened to ten or to five decimals.
  [89500, 0.0000111732, 1 / 89500],
  [0.0000689655, 14500, 14500],
  [47.8, 0.02092, 1 / 47.8],
  [47.80115, 0.02092, 0.02092],
  [33.33333, 0.03, 0.03],
  [0.92593, 1.08, 1.08],
  [1.08, 0.92593, 1 / 1.08],
  [0.00007, 14500, 14500],
])('the stored pair %d and %d means %d to the base', (equivalent, exchange, rate) => {
  // Compared exactly, so the rate must keep all digits of the division. For 47.8 and 0.02092 the
  // result is 1 / 47.8, not the shortened side; for 47.80115 and 0.02092 each could come from the
  // other, and the shorter text is taken as typed.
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
  // 94,000 / 47.5 is 1978.9474 in four decimals. The second record is in the base currency,
  // whatever its letter case, so its rates of 99 and 0.01 are ignored.
  expect(buildInvoiceCurrencyLock(record).totalBase).toBe(totalBase);
});

test.each([
  // 10000 / 47.8 = 209.20502…
  ['a difference that would be shown as zero', 209.21, [10000], 47.8, 0.02092, 0],
  ['a difference that would be shown', 209.22, [10000], 47.8, 0.02092, 0.01],
  // 9793.98 / 47.8 = 204.89498…
  ['half a hundredth, nearly, on the other side', 204.89, [9793.98], 47.8, 0.0209205021, 0],
  ['pounds in dollar books', 3600, [322_200_000], 89500, 0.0000111732, 0],
  ['dollars in pound books', 145_000_000, [10000], 0.0000689655, 14500, 0],
  ['a hundred small lines', 100 / 7, Array<number>(100).fill(1), 7, 0.1428571429, 0],
])('an entry with %s', (_, debit, credits, equivalentRate, exchangeRate, difference) => {
  const rows = [
    { debit, equivalentRate: 1, exchangeRate: 1 },
    ...credits.map((credit) => ({ credit, equivalentRate, exchangeRate })),
  ];
  // The default decimals apply. 209.21 less 209.20502 is 0.00498 and shows as zero. From the other
  // side the rest is -0.00498, and toBe would tell -0 from 0, so the function must return a plain
  // zero. The hundred lines of 1 / 7 show why single lines aren't rounded: at 0.14 each they would
  // come to 14, not 14.29.
  expect(journalBaseBalanceDifference(rows)).toBe(difference);
});
