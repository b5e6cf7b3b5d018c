import { describe, expect, test } from 'vitest';
import {
  buildBalanceSheetStatement,
  buildDocumentTradingRows,
  buildProfitLossStatement,
  buildTradingStatement,
  computeClosingStockValue,
  computeStockValues,
  mergeFinalAccountRows,
  normalizeFinalAccountRow,
  withFinalAccountOfCard,
  type TradingDocuments,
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
  const operation = {
    operationDate: '2026-03-01',
    consumedItems: [{ item: 'شاي', quantity: 1 }],
    producedItems: [{ item: 'علب', quantity: 5 }],
    warehouseName: 'الرئيسي',
    extraCosts: [{ amountBase: 7 }],
  };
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
    ]);
  });

  test.each<[string, TradingDocuments, number]>([
    ['drafts', { sales: [invoice(5, 9, { documentStatus: 'draft' })] }, 40],
    [
      'invoices that leave the warehouses alone',
      { purchases: [invoice(5, 9, { inventoryMode: 'none' })] },
      40,
    ],
    ['other purchases', { purchases: [invoice(5, 9, { inventoryMode: 'manual' })] }, 40 + 2 * 9],
    ['operations still planned', { manufacturing: [{ ...operation, postingStatus: 'draft' }] }, 40],
    ['finished operations', { manufacturing: [{ ...operation, postingStatus: 'posted' }] }, 40 + 7],
  ])('the closing stock with %s', (_, more, value) => {
    const { beginningInventory } = documents;
    expect(computeClosingStockValue({ beginningInventory, ...more }, '2026-12-31')).toBe(value);
  });

  test.each<[string, string[], number]>([
    ['neither purchase nor stock', ['useTtc'], 100],
    ['both where the pattern says so', ['useTtc', 'ttcSalesOrPurchases'], 115],
  ])('a tax that prices include is %s', (_, invoiceProperties, value) => {
    const purchase = {
      ...invoice(5, 0, { taxTotal: 15, patternSnapshot: { invoiceProperties } }),
      rows: [{ item: 'بن', quantity: 1, price: '115', taxRate: 15 }],
    };
    const bought = { purchases: [purchase] };
    const [row] = buildDocumentTradingRows(bought, {}, new Set());
    expect(row!.balance).toBeCloseTo(value);
    expect(computeClosingStockValue(bought, '')).toBeCloseTo(value);
  });

  test('what was in stock before a period opens it, beside what was entered then', () => {
    const later = { id: 2, entryDate: '2026-04-01', rows: [{ item: 'بن', quantity: 1, cost: 7 }] };
    const all = { ...documents, beginningInventory: [...documents.beginningInventory, later] };
    expect(computeStockValues(all, { fromDate: '2026-04-01', toDate: '2026-12-31' })).toEqual({
      available: true,
      opening: (10 - 2 * 2) * 4,
      beginning: 7,
      closing: (10 - 2 * 2) * 4 + 7,
    });
  });
});
