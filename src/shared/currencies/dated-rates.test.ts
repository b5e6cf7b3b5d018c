import { expect, test } from 'vitest';
import { getOwnRate, keepLockedRate, readLockedRate } from './dated-rates.ts';

test.each([
  ['TRY', 47.5, 0.0210526316, 1 / 47.5],
  ['TRY', 1, 1, null],
  ['USDT', 0.99995, 1.00005, 1 / 0.99995],
  ['usd', 1, 1, 1],
  ['USD', 47.5, 0.0210526316, 1], // left from another currency
])(
  'a document in %s with the pair %d and %d holds the rate %j',
  (currencyName, equivalentRate, exchangeRate, rate) => {
    expect(getOwnRate({ currencyName, baseCurrencyName: 'USD', equivalentRate, exchangeRate })).toBe(rate);
  },
);

const document = { currencyName: 'TRY', baseCurrencyName: 'USD', documentDate: '2026-08-10' };

test.each([
  ['keeps its rate when the bulletin changes', { ...document, rateToBase: 0.02 }, 0.02],
  ['takes the rate of its new date', { ...document, documentDate: '2026-08-01', rateToBase: 0.02 }, 0.025],
  ['drops a rate that was stored upside down', { ...document, rateToBase: 40 }, 0.025],
  ['takes the rate of its day at first', null, 0.025],
])('a document %s', (_, locked, rate) => {
  expect(keepLockedRate(locked, document, 0.025)).toBe(rate);
});

test.each([
  ['of the document itself has all its digits', 0.0000111732, 1 / 89500],
  ['of a bulletin stays as it is', 0.0000111111, 0.0000111111],
])('a locked rate %s', (_, locked, rate) => {
  expect(readLockedRate(locked, { equivalentRate: 89500, exchangeRate: 0.0000111732 })).toBe(rate);
});
