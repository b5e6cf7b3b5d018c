import { describe, expect, test } from 'vitest';
import { buildDocumentTradingRows, computeBeginningStock } from './trading-rows.ts';

describe('rows from documents', () => {
  const invoice = (id: number, price: number, more: object = {}) => ({
    id,
    invoiceDate: '2026-03-01',
    warehouseName: 'الرئيسي',
    rows: [{ item: 'شاي', quantity: 2, price }],
    ...more,
  });
  const documents = {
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

  test.each<[string, string[], number]>([
    ['no purchase', ['useTtc'], 100],
    ['one where the pattern says so', ['useTtc', 'ttcSalesOrPurchases'], 115],
  ])('a tax that prices include is %s', (_, invoiceProperties, value) => {
    const purchase = {
      ...invoice(5, 0, { taxTotal: 15, patternSnapshot: { invoiceProperties } }),
      rows: [{ item: 'بن', quantity: 1, price: '115', taxRate: 15 }],
    };
    const bought = { purchases: [purchase] };
    const [row] = buildDocumentTradingRows(bought, {}, new Set());
    expect(row!.balance).toBeCloseTo(value);
  });

  test('stock counts as there from the start in the period in which it was entered', () => {
    const entry = (entryDate: string, more: object = {}) => ({
      ...{ entryDate, rows: [{ quantity: 10, cost: 4 }] },
      ...more,
    });
    const entries = [
      entry('2026-01-01'),
      entry('2026-04-01', { rows: [{ quantity: 1, price: 7, cost: 9 }] }),
      entry('2026-04-02', { documentStatus: 'draft' }),
    ];
    expect(computeBeginningStock(entries, { fromDate: '2026-04-01', toDate: '2026-12-31' })).toBe(7);
  });
});
