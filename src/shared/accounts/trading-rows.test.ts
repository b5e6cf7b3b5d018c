import { describe, expect, test } from 'vitest';
import {
  buildDocumentTradingRows,
  computeClosingStockValue,
  computeStockValues,
  type TradingDocuments,
} from './trading-rows.ts';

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
