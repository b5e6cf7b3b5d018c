import { describe, expect, test } from 'vitest';
import { rollUpAccountHierarchy } from './account-tree.ts';
import type { LedgerEntry } from './ledger-rows.ts';
import { createRandom } from '../testing/random.ts';
import {
  computeTrialBalance,
  finalAccountOfRow,
  type AccountSource,
  type TrialBalanceFilter,
} from './trial-balance.ts';

const accounts: AccountSource[] = [
  { id: 1, accountNumber: '1', accountName: 'الأصول', currencyName: 'USD' },
  { id: 12, accountNumber: '12', accountName: 'الذمم', parentAccountName: 'الاصول' },
  { id: 121, accountNumber: '121', accountName: 'الزبائن', currencyName: 'USD' },
  { id: 13, accountNumber: '13', accountName: 'النقدية', parentAccountName: 'الأصول', currencyName: 'USD' },
  { id: 41, accountNumber: '41', accountName: 'المبيعات', finalAccountName: 'المتاجرة', currencyName: 'USD' },
  { id: 99, accountNumber: '121002', accountName: 'زبون تركي', currencyName: 'TRY' },
];

const entry = (rows: LedgerEntry['rows'], more: Partial<LedgerEntry> = {}): LedgerEntry => ({
  entryDate: '2026-03-01',
  currencyName: 'USD',
  rows,
  ...more,
});
const sale = entry([
  { accountId: 121, account: '121 - الزبائن', debit: 100, credit: 0 },
  { account: '41 - المبيعات', debit: 0, credit: 100 },
]);

const balance = (entries: LedgerEntry[], filter: TrialBalanceFilter = {}) =>
  computeTrialBalance({ currencyName: 'USD', ...filter }, { accounts }, { entries }, null).rows.map((row) => [
    row.accountNumber || row.accountName,
    row.balance,
  ]);

describe('computeTrialBalance', () => {
  const cases: { name: string; entries: LedgerEntry[]; filter?: TrialBalanceFilter; rows: unknown[][] }[] = [
    {
      name: 'one sale, accounts in the order of their numbers',
      entries: [sale],
      rows: [
        ['41', -100],
        ['121', 100],
      ],
    },
    { name: 'a draft counts nowhere', entries: [{ ...sale, postingStatus: 'draft' }], rows: [] },
    { name: 'nor does another currency', entries: [{ ...sale, currencyName: 'TRY' }], rows: [] },
    { name: 'nor a day outside the period', entries: [sale], filter: { toDate: '2026-02-28' }, rows: [] },
    {
      name: 'an account takes those below it',
      entries: [sale],
      filter: { accountNumber: '12' },
      rows: [['121', 100]],
    },
    {
      name: 'a final account takes its accounts',
      entries: [sale],
      filter: { accountName: 'المتاجرة' },
      rows: [['41', -100]],
    },
    {
      name: 'an account without a card is known by its words',
      entries: [
        entry([
          { account: '9999 - مصاريف متفرقة', debit: 5 },
          { account: '9999 - مصاريف متفرقة', debit: 2 },
        ]),
      ],
      rows: [['9999', 7]],
    },
    {
      name: 'fractions that cancel out leave nothing',
      entries: [
        entry([{ debit: 0.1 }, { debit: 0.2 }, { credit: 0.3 }].map((side) => ({ accountId: 41, ...side }))),
      ],
      rows: [['41', 0]],
    },
    { name: 'or left out', entries: [entry([{ account: 'xyz', debit: 5 }])], rows: [] },
  ];
  test.each(cases)('$name', ({ entries, filter, rows }) => {
    expect(balance(entries, filter)).toEqual(rows);
  });

  test('a failed source is reported, not added up without it', () => {
    expect(() => computeTrialBalance({}, { accounts }, { ok: false, error: '' }, null)).toThrow(
      'تعذر قراءة ميزان المراجعة',
    );
  });
});

test.each([
  [{ finalAccountName: 'الأرباح والخسائر', accountNumber: '41' }, 'الأرباح والخسائر'],
  [{ accountNumber: '601' }, 'الأرباح والخسائر'],
  [{ accountNumber: '02' }, 'المتاجرة'],
  [{ accountNumber: '9' }, 'الميزانية'],
])('%j closes into %s', (row, name) => {
  expect(finalAccountOfRow(row)).toBe(name);
});

describe('rollUpAccountHierarchy', () => {
  const roll = (balances: object[], filter: object, tree: object[] = accounts) =>
    rollUpAccountHierarchy(tree, balances, filter);

  test('parents are found by name, else by number, and carry the sum of what is below', () => {
    const { rows } = roll(
      [
        { id: 121, debit: 70, credit: 10 },
        { accountNumber: '12', debit: 5 },
      ],
      { accountNumber: '1' },
    );
    expect(rows.map((row) => [row.accountNumber, row.depth, row.balance, row.isOwn])).toEqual([
      ['1', 0, 65, undefined],
      ['12', 1, 65, undefined],
      ['12', 2, 5, true],
      ['121', 2, 60, undefined],
    ]);
    expect(rows[3]?.hasChildren).toBe(true);
  });

  test('accounts whose names differ by letters that people write for one another keep their own sums', () => {
    const tree = [
      { id: 1, accountNumber: '51', accountName: 'مصاريف ادارية عامة' },
      { id: 2, accountNumber: '511', accountName: 'قرطاسية', parentAccountName: 'مصاريف ادارية عامة' },
      { id: 3, accountNumber: '52', accountName: 'مصاريف إدارية عامة' },
      { id: 4, accountNumber: '521', accountName: 'ضيافة', parentAccountName: 'مصاريف إدارية عامة' },
      { id: 5, accountNumber: '522', accountName: 'ضيافه', parentAccountName: 'مصاريف إدارية عامة' },
    ];
    const balances = [
      { id: 2, accountName: 'قرطاسية', debit: 10 },
      { id: 4, accountName: 'ضيافة', debit: 70 },
    ];
    const sumOf = (filter: object) => roll(balances, filter, tree).rows[0]?.balance;
    expect([sumOf({ accountId: 1 }), sumOf({ accountId: 3 })]).toEqual([10, 70]);
    expect(sumOf({ accountName: 'مصاريف إدارية عامة' })).toBe(70);
  });

  test('an account alone is no hierarchy, and parents that form a loop end', () => {
    expect(roll([], { accountName: 'المبيعات' })).toEqual({ isHierarchy: false, rows: [] });
    const loop = [
      { id: 1, accountName: 'أ', parentAccountName: 'ب' },
      { id: 2, accountName: 'ب', parentAccountName: 'أ' },
    ];
    expect(
      roll(
        [
          { id: 1, debit: 1 },
          { id: 2, debit: 2 },
        ],
        { accountId: 1 },
        loop,
      ).rows.map((row) => row.balance),
    ).toEqual([3, 1, 2]);
  });

  test('the root equals the sum of all accounts below it', () => {
    const random = createRandom(7);
    for (let run = 0; run < 50; run += 1) {
      const tree = random.list(60, (index) => ({
        id: index + 1,
        accountName: `حساب ${index}`,
        parentAccountName: index === 0 ? '' : `حساب ${random.whole(0, index)}`,
      }));
      const balances = tree.map(({ id }) => ({
        id,
        debit: random.whole(0, 99),
        credit: random.whole(0, 99),
      }));
      const sum = balances.reduce((total, row) => total + row.debit - row.credit, 0);
      expect(roll(balances, { accountId: 1 }, tree).rows[0]?.balance).toBe(sum);
    }
  });
});
