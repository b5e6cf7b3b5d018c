import { afterEach, expect, test } from 'vitest';
import { formatAmount, formatAmountFixed2, formatUnitCost } from '../formats.ts';
import { isEntryBalanced } from './currency-rates.ts';
import { decimalsOf, learnDecimals, roundMoney, roundToBase, setBaseDecimals } from './decimals.ts';

afterEach(() => setBaseDecimals(() => 2));

test('money has the decimals of its code or of its card, and two at least', () => {
  learnDecimals([{ currencyName: 'دينار', partsPrecision: '1000' }]);
  expect(['USD', 'kwd', 'SYP', 'JPY', 'دينار', 'نقطة', ''].map(decimalsOf)).toEqual([2, 3, 2, 2, 3, 2, 2]);
});

test('halves are rounded as they are printed, on both sides', () => {
  for (const amount of [2.135, 1.005, 4.145, 0.335, 1234567.125]) {
    expect(formatAmountFixed2(amount)).toBe(formatAmountFixed2(roundMoney(amount, 2)));
    expect(roundMoney(-amount, 2)).toBe(-roundMoney(amount, 2));
  }
});

test('books in dinars count and show thousandths; documents in dollars show hundredths', () => {
  setBaseDecimals(() => decimalsOf('KWD'));
  expect([
    formatAmount(1.915),
    formatAmount(1.915, 'USD'),
    formatUnitCost(1.375),
    roundToBase(0.4554),
  ]).toEqual(['1.915', '1.92', '1.375', 0.455]);
  const entry = (credit: number) => [{ debit: 10.004 }, { credit }];
  expect([isEntryBalanced(entry(10)), isEntryBalanced(entry(10.004))]).toEqual([false, true]);
});
