import { describe, expect, test } from 'vitest';
import {
  buildBalanceSheetStatement,
  buildDocumentTradingRows,
  buildProfitLossStatement,
  buildTradingStatement,
  joinPeriodRows,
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

describe('rows from documents', () => {
  const invoice = (id: number, price: number, more: object = {}) => ({
    id,
    invoiceDate: '2026-03-01',
    warehouseName: 'الرئيسي',
    rows: [{ item: 'شاي', quantity: 2, price }],
    ...more,
  });
  const documents = {
    beginningInventory: [
      {
        id: 1,
        entryDate: '2026-01-01',
        warehouseName: 'الرئيسي',
        rows: [{ item: 'شاي', quantity: 10, cost: 4 }],
      },
    ],
    sales: [
      invoice(1, 50),
      invoice(2, 9),
      invoice(3, 9, { documentStatus: 'quotation' }),
      invoice(4, 9, { invoiceDate: '2027-01-01' }),
    ],
  };
  const derived = buildDocumentTradingRows(
    documents,
    { fromDate: '2026-01-01', toDate: '2026-12-31' },
    new Set(['sales_invoice:2']),
  );

  test('an invoice that is posted already is not added again', () => {
    expect(derived.map((source) => [source.accountNumber, source.debit, source.credit])).toEqual([
      ['41', 0, 2 * 50],
      ['71', 10 * 4, 0],
      ['72', 0, (10 - 2 * 3) * 4],
    ]);
  });

  test('the opening stock of documents takes the place of the posted one', () => {
    const rows = joinPeriodRows(
      [{ accountNumber: '71', accountName: 'بضاعة أول المدة', debit: 33 }],
      derived,
    );
    expect(rows.find((source) => source.accountNumber === '71')?.debit).toBe(40);
  });
});
