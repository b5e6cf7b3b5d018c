import { expect, test } from 'vitest';
import { convertEntryToBase } from './base-amounts.ts';

const base = { equivalentRate: 1, exchangeRate: 1 };
const dollar = { equivalentRate: 0.0000689655, exchangeRate: 14500 };
const lira = { equivalentRate: 47.8, exchangeRate: 0.0209205021 };

test.each([
  {
    name: 'the converted amount takes what the save let pass',
    rows: [
      { debit: 209.21, ...base },
      { credit: 10000, ...lira }, // 209.20502…
    ],
    amounts: [209.21, -209.21],
  },
  {
    name: 'the largest of several does',
    rows: [
      { debit: 100, ...lira }, // 2.09205…
      { debit: 9900, ...lira }, // 207.11297…, and 207.11 would be a hundredth too little
      { credit: 209.21, ...base },
    ],
    amounts: [2.09, 209.21 - 2.09, -209.21],
  },
  {
    name: 'a third of a dollar is stored without its last pounds, and stays balanced',
    rows: [
      { debit: 33.3333, ...dollar },
      { credit: 483333.33, ...base }, // 33.3333 dollars are 483332.85
    ],
    amounts: [483333.33, -483333.33],
  },
  {
    name: 'an old entry that never balanced stays as it is',
    rows: [
      { debit: 5, ...base },
      { credit: 4, ...base },
    ],
    amounts: [5, -4],
  },
])('$name', ({ rows, amounts }) => {
  const converted = convertEntryToBase(rows).map((row) => row.baseDebit - row.baseCredit);
  expect(converted).toEqual(amounts.map((amount) => Number(amount.toFixed(2))));
});
