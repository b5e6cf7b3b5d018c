import { expect, test } from 'vitest';
import {
  computeBalancingAmount,
  convertAmountBetweenRates,
  effectiveRateFactor,
  inferCounterAccounts,
  lineExchangeRateText,
  roundedDifference,
} from './journal-lines.ts';

test.each([
  ['1', '3.5', 3.5],
  ['4', '0.25', 1 / 4],
  ['', '', 1],
  ['2', '', 1 / 2],
  ['2', '1', 1 / 2],
  ['3', '5', 5],
])(
  'equivalent rate "%s" and exchange rate "%s" make one unit %d base units',
  (equivalent, exchange, factor) => {
    expect(effectiveRateFactor(equivalent, exchange)).toBe(factor);
  },
);

test('an amount moves between currencies through the base', () => {
  expect(convertAmountBetweenRates('1,000', '', '2', '', '4')).toBe((1000 * 2) / 4);
});

test('the balancing amount is what the other lines leave open, in the currency of its line', () => {
  const lines = [
    { id: 1, account: 'أ', debit: '100' },
    { id: 2, account: 'ب', credit: '30' },
    { id: 3, account: 'ج', exchangeRate: '2' },
    { id: 4, account: '', credit: '500' },
  ];
  expect(computeBalancingAmount(lines, 3, 'credit')).toBe((100 - 30) / 2);
  expect(computeBalancingAmount(lines, 3, 'debit')).toBe(0);
  expect(computeBalancingAmount(lines, 2, 'credit')).toBe(100);
  expect(computeBalancingAmount(lines, 9, 'credit')).toBe(0);
  expect(computeBalancingAmount(lines, 3, 'account')).toBe(0);
});

const debit = (id: number, account: string, amount = '100') => ({ id, account, debit: amount });
const credit = (id: number, account: string, amount = '100') => ({ id, account, credit: amount });

test.each([
  { name: 'one against one', lines: [debit(1, 'A'), credit(2, 'B')], counter: ['B', 'A'] },
  {
    name: 'one against two',
    lines: [debit(1, 'A'), credit(2, 'B'), credit(3, 'C')],
    counter: ['', 'A', 'A'],
  },
  {
    name: 'one account twice',
    lines: [debit(1, 'A'), credit(2, 'B'), credit(3, ' b ')],
    counter: ['B', 'A', 'A'],
  },
  { name: 'a line without amount', lines: [debit(1, 'A'), { id: 2, account: 'B' }], counter: ['B', 'A'] },
  { name: 'the cash account', lines: [debit(1, 'A'), debit(2, '')], fallback: 'Cash', counter: ['Cash', ''] },
])('counter accounts: $name', ({ lines, fallback, counter }) => {
  expect([...inferCounterAccounts(lines, fallback).values()]).toEqual(counter);
});

test('a difference is never minus zero', () => {
  expect(roundedDifference('0.3', 0.1 + 0.2)).toBe(0);
  expect(roundedDifference('10', '12.345', 9)).toBe(-2.345);
});

test('rates stand only on lines in another currency, and "0" until those have an amount', () => {
  const upper = (name: unknown) => String(name).toUpperCase();
  const line = { id: 1, account: 'أ', currencyName: 'EUR', exchangeRate: '1.1' };
  expect(lineExchangeRateText(line, 'usd', upper)).toBe('0');
  expect(lineExchangeRateText({ ...line, debit: '5' }, 'usd', upper)).toBe('1.1');
  expect(lineExchangeRateText({ ...line, debit: '5' }, 'eur', upper)).toBe('');
});
