import { expect, test } from 'vitest';
import {
  buildFiscalPeriods,
  buildNextFiscalYear,
  buildOpeningBalanceRows,
  buildRolloverCurrencyLine,
  summarizeOpeningRows,
} from './balance-rollover.ts';

test.each([
  [
    ['2026', '2026-01-01', '2026-12-31'],
    ['2027', '2027-01-01', '2027-12-31'],
  ],
  [
    ['2027/2028', '2027-03-01', '2028-02-29'],
    ['2028', '2028-03-01', '2029-02-28'],
  ],
  [
    ['FY-A', new Date('2026-01-01'), '2026-12-31'],
    ['2027', '2027-01-01', '2027-12-31'],
  ],
])('after %j comes %j', ([year_code, date_from, date_to], [yearCode, dateFrom, dateTo]) => {
  expect(buildNextFiscalYear({ year_code, date_from, date_to })).toMatchObject({
    yearCode,
    dateFrom,
    dateTo,
  });
});

test('periods are calendar months cut to the year', () => {
  const periods = buildFiscalPeriods({ dateFrom: '2026-07-15', dateTo: '2027-07-14' });
  expect(periods).toHaveLength(13);
  expect([periods[0], periods[7], periods.at(-1)]).toMatchObject([
    { periodName: 'الفترة 1', dateFrom: '2026-07-15', dateTo: '2026-07-31' },
    { dateFrom: '2027-02-01', dateTo: '2027-02-28' },
    { dateFrom: '2027-07-01', dateTo: '2027-07-14' },
  ]);
});

const account = (id: number, account_number: string, debit: number, credit: number) => ({
  id,
  account_number,
  account_name: `حساب ${account_number}`,
  debit,
  credit,
});
const retained = { id: 4, account_number: '21199', account_name: 'أرباح مدورة' };

test.each([
  {
    name: 'the result of the year closes into the retained account',
    rows: [account(1, '121001', 100, 0), account(2, '221001', 0, 65), account(3, '41', 0, 35)],
    opening: [
      ['21199', 0, 100 - 65],
      ['121001', 100, 0],
      ['221001', 0, 65],
    ],
  },
  {
    name: 'a card may say where its account closes',
    rows: [
      { ...account(1, '901', 100, 0), final_account_name: 'الميزانية' },
      { ...account(2, '129', 0, 100), final_account_name: 'الأرباح والخسائر' },
    ],
    opening: [
      ['901', 100, 0],
      ['21199', 0, 100],
    ],
  },
  {
    name: 'two rows of one account are one balance, and a crumb is none',
    rows: [account(1, '1241', 70, 0), account(1, '1241', 30, 0), account(2, '131', 0.0001, 0)],
    opening: [
      ['1241', 70 + 30, 0],
      ['21199', 0, 100],
    ],
  },
])('$name', ({ rows, opening }) => {
  const result = buildOpeningBalanceRows(rows, retained);
  expect(result.map((row) => [row.accountNumber, row.debit, row.credit])).toEqual(opening);
  expect(summarizeOpeningRows(result).isBalanced).toBe(true);
});

test('an opening row is converted into the currency of its account', () => {
  const row = { accountId: 7, currencyName: 'EUR', debit: 1150, credit: 0 };
  expect(buildRolloverCurrencyLine(row, 'USD', 1.15)).toMatchObject({
    accountId: 7,
    equivalentRate: 0.8695652174,
    exchangeRate: 1.15,
    debit: 1000,
    baseDebit: 1150,
  });
  expect(buildRolloverCurrencyLine({ ...row, currencyName: 'usd' }, 'USD', 9).debit).toBe(1150);
  expect(() => buildRolloverCurrencyLine(row, 'USD', 0)).toThrow('Missing rollover exchange rate for EUR');
});

test('balances in a weak currency lose their last digits, and are balanced all the same', () => {
  const rows = Array.from({ length: 2000 }, (_, index) =>
    account(index + 10, `121${1000 + index}`, 6_543_210_987.6543 * (index + 1), 0),
  );
  expect(summarizeOpeningRows(buildOpeningBalanceRows(rows, retained)).isBalanced).toBe(true);
});
