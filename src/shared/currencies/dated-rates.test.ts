import { expect, test } from 'vitest';
import { chooseDatedRate, getOwnRate, keepLockedRate, readLockedRate } from './dated-rates.ts';

const bulletin = { equivalentRate: 50, exchangeRate: 0.02 };

test.each([
  ['an entered rate comes before a bulletin', { rateToBase: '0.03', source: 'manual' }, bulletin, 0.03],
  [
    'a bulletin before what an earlier one left',
    { rateToBase: 0.03, source: 'currency-bulletin' },
    bulletin,
    0.02,
  ],
  ['what it left, without a bulletin', { rateToBase: 0.03, source: 'currency-bulletin' }, null, 0.03],
  ['a bulletin of earlier files', null, { equivalentRate: 4, exchangeRate: null }, 1 / 4],
  ['a bulletin with all its digits', null, { equivalentRate: 89500, exchangeRate: 0.0000111732 }, 1 / 89500],
  ['never the rate of a card', { rateToBase: 0.03, source: 'currency-card-snapshot' }, null, undefined],
  ['nor one from nowhere', null, null, undefined],
])('the rate of a day: %s', (_, stored, found, rate) => {
  expect(chooseDatedRate(stored, found)?.rate).toBe(rate);
});

test.each([
  ['TRY', 47.5, 0.0210526316, 1 / 47.5],
  ['TRY', 1, 1, null],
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
