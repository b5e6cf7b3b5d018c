import { describe, expect, test } from 'vitest';
import {
  buildLedgerJournalRows,
  findCounterpartCandidates,
  withRunningBalance,
  type LedgerEntry,
  type LedgerEntryLine,
  type LedgerFilters,
} from './ledger-rows.ts';

const line = (account: string, debit: number, credit: number, more: LedgerEntryLine = {}) => ({
  account,
  debit,
  credit,
  ...more,
});
const cash = '131 - الصندوق';
const sale: LedgerEntry = {
  id: 9,
  entryNumber: 'JV-9',
  entryDate: '2026-05-02',
  createdAt: '2026-05-02T08:00:00Z',
  currencyName: 'USD',
  description: 'مبيعات اليوم',
  voucherType: 'receipt',
  rows: [line(cash, 100, 0), line('41 - المبيعات', 0, 60, { description: 'شاي' }), line('45 - خدمات', 0, 40)],
};
const source = { sourceId: 'journal-voucher', label: 'قيد' };
const ledger = (entries: LedgerEntry[], filters: LedgerFilters) =>
  buildLedgerJournalRows(entries, filters, source);

test('a line names the accounts on its other side', () => {
  expect(ledger([sale], { accountNumber: '131' })).toMatchObject([
    {
      voucher: 'JV-9',
      sourceId: 'receipt-voucher',
      displayAccount: '41 - المبيعات / 45 - خدمات',
      statementAccount: null,
      statement: 'مبيعات اليوم',
      debit: 100,
    },
  ]);
  expect(ledger([sale], { accountName: 'المبيعات' })).toMatchObject([
    { displayAccount: cash, statementAccount: { accountNumber: '131' }, statement: 'شاي', credit: 60 },
  ]);
});

test.each<[string, LedgerFilters, number]>([
  ['inside the period', { fromDate: '2026-05-02', toDate: '2026-05-02' }, 1],
  ['after it', { toDate: '2026-05-01' }, 0],
  ['in the currency', { currencyName: 'dollar' }, 1],
  ['in another one', { currencyName: 'EUR' }, 0],
  ['of a customer whom the entry does not move', { customerName: 'بقالة' }, 0],
  ['of one whom it moves', { customerNumber: '45' }, 1],
])('an entry %s', (_, filters, count) => {
  expect(ledger([sale], { accountNumber: '131', ...filters })).toHaveLength(count);
});

test('balances run in the order of entering; the newest row stands first', () => {
  const entry = (id: number, amount: number, createdAt: string): LedgerEntry => ({
    ...sale,
    id,
    createdAt,
    rows: [line(cash, Math.max(amount, 0), Math.max(-amount, 0))],
  });
  const rows = ledger(
    [entry(10, -30, '2026-05-02T09:00'), entry(9, 100, '2026-05-02T09:00'), entry(11, 5, '2026-05-02T08:00')],
    { accountNumber: '131' },
  );
  expect(withRunningBalance(rows).map((row) => [row.entryId, row.balance])).toEqual([
    ['10', 5 + 100 - 30],
    ['9', 5 + 100],
    ['11', 5],
  ]);
  const fractions = ledger([entry(1, 0.1, '1'), entry(2, 0.2, '2'), entry(3, -0.3, '3')], {
    accountNumber: '131',
  });
  expect(withRunningBalance(fractions)[0]?.balance).toBe(0);
});

describe('the counterparts of a credit of 100', () => {
  const credit = line('a', 0, 100, { description: 'دفعة  أولى' });
  const debits = [
    line('b', 100.00005, 0, { description: 'دفعة أولى' }),
    line('c', 50, 0, { description: 'دفعة أولى' }),
    line('d', 7, 0),
  ];
  test.each<[string, LedgerEntryLine[], string[]]>([
    ['the one of the same words and amount', debits, ['b']],
    ['all, when two are alike', [...debits, { ...debits[0], account: 'e' }], ['b', 'c', 'd', 'e']],
  ])('%s', (_, others, accounts) => {
    expect(findCounterpartCandidates([credit, ...others], 0).map((other) => other.account)).toEqual(accounts);
  });
});
