import { describe, expect, test } from 'vitest';
import {
  buildBalanceSheetStatement,
  buildProfitLossStatement,
  buildTradingStatement,
  mergeFinalAccountRows,
  normalizeFinalAccountRow,
  withFinalAccountOfCard,
} from './final-accounts.ts';

const row = (accountNumber: string, accountName: string, debit: number, credit: number) =>
  normalizeFinalAccountRow({ accountNumber, accountName, debit, credit });

const trade = [
  row('41', 'المبيعات', 0, 1000),
  row('31', 'المشتريات', 600, 0),
  row('71', 'أول', 100, 0),
  row('72', 'آخر', 0, 150),
];

describe('the three statements', () => {
  const trading = buildTradingStatement(trade);
  const profitLoss = buildProfitLossStatement([row('51', 'رواتب', 200, 0)], trading);

  test('gross profit makes both sides of trading equal', () => {
    expect(trading).toMatchObject({
      resultValue: 1000 + 150 - 600 - 100,
      resultLabel: 'مجمل الربح',
      totals: { debit: 1150, credit: 1150 },
      operationalMetrics: { sales: 1000, costOfSales: 600 + 100 - 150 },
    });
  });

  test('net profit goes on into the balance sheet', () => {
    expect(profitLoss).toMatchObject({
      resultValue: 450 - 200,
      resultLabel: 'صافي الربح',
      totals: { debit: 450, credit: 450 },
    });
    const sheet = buildBalanceSheetStatement(
      [row('131', 'الصندوق', 280, 0), row('221', 'مورد', 30, 0)],
      profitLoss,
    );
    expect(
      sheet.sections.map((section) => section.rows.map((line) => [line.label, line.debit, line.credit])),
    ).toEqual([
      [['131 - الصندوق', 280, 0]],
      [
        ['221 - مورد', 0, -30],
        ['صافي الربح', 0, 250],
      ],
    ]);
    expect(sheet).toMatchObject({ resultValue: 280 - (250 - 30), resultLabel: 'فرق لصالح الأصول' });
  });

  test.each([
    [0.005, 'الميزانية متوازنة'],
    [-0.02, 'فرق لصالح المطاليب'],
  ])('a balance sheet that misses by %d', (difference, label) => {
    const sheet = buildBalanceSheetStatement([row('1', 'أ', 100 + difference, 0), row('2', 'ب', 0, 100)], {
      resultValue: 0,
    });
    expect(sheet.resultLabel).toBe(label);
  });
});

test('one account with two notes is one row', () => {
  const merged = mergeFinalAccountRows([
    { accountNumber: '31', accountName: 'المشتريات', debit: 5, sourceNote: 'أ' },
    { accountNumber: '31', accountName: 'المشتريات', debit: 7, sourceNote: 'ب' },
    { accountNumber: '32', accountName: 'المردود', debit: 0 },
  ]);
  expect(merged).toMatchObject([{ debit: 12, sourceNote: 'أ + ب' }]);
});

test('a card says where its account closes; the number speaks only without one', () => {
  const rows = withFinalAccountOfCard(
    [{ accountNumber: '55' }, { accountNumber: '56' }],
    [{ accountNumber: '55', finalAccountName: 'المتاجرة' }],
  );
  expect(rows.map((source) => normalizeFinalAccountRow(source).finalAccountName)).toEqual([
    'المتاجرة',
    'الأرباح والخسائر',
  ]);
});
