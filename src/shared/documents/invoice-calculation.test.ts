import { describe, expect, test } from 'vitest';
import {
  calculateInvoiceDocument,
  computeInvoiceTotals,
  normalizeInvoicePatternSnapshot,
  resolveInvoicePatternPolicy,
  isDiscountAboveGoods,
  shownAdjustments,
  validateInvoicePolicyDocument,
  type InvoiceAdjustmentAmounts,
  type InvoiceAmountsLine,
} from './invoice-calculation.ts';
import { INVOICE_PROPERTY_IDS, type InvoicePropertyId } from './invoice-properties.ts';
import { createRandom } from '../testing/random.ts';
import { round } from '../values.ts';

const today = '2026-05-14';
const line = (quantity: unknown, price: unknown, more: InvoiceAmountsLine = {}) => ({
  item: 'شاي',
  quantity,
  price,
  ...more,
});

describe('calculateInvoiceDocument', () => {
  const cases: {
    name: string;
    properties?: InvoicePropertyId[];
    taxRate?: unknown;
    rows: InvoiceAmountsLine[];
    adjustments?: InvoiceAdjustmentAmounts[];
    decimals?: number;
    totals?: object;
    lines?: object[];
  }[] = [
    {
      name: 'tax and net are what can be paid, and the last line has what rounding took from the tax',
      properties: ['useVat'],
      taxRate: 5,
      decimals: 2,
      rows: [line(1, 10.1), line(1, 10.1)], // 0.505 each
      lines: [{ taxAmount: 0.505 }, { taxAmount: 1.01 - 0.505 }],
      totals: { taxTotal: 1.01, total: 20.2 + 1.01 },
    },
    {
      name: 'half a cent goes up, though it is a little less in binary',
      decimals: 2,
      rows: [line(1, 2.135)],
      lines: [{ itemNet: 2.135, costUnitPrice: 2.135 }],
      totals: { subtotal: 2.135, total: 2.14 },
    },
    {
      name: 'dinars are paid in thousandths',
      properties: ['useVat'],
      taxRate: 5,
      decimals: 3,
      rows: [line(1, 0.335)],
      totals: { taxTotal: 0.017, total: 0.352 },
    },
    {
      name: 'gifts are taxed at the price of the paid units',
      properties: ['useVat', 'taxGifts'],
      taxRate: 10,
      rows: [line(2, 100, { gift: 1, discountPercent: 10 })],
      lines: [
        { gross: 200, itemNet: 200 - 20, stockQuantity: 3, taxAmount: (180 + 100) * 0.1, profitRevenue: 200 },
      ],
      totals: { total: 180 + 28 },
    },
    {
      name: 'free units share the cost of the paid ones',
      properties: ['affectsAverageCost'],
      rows: [line(10, 10, { giftQuantity: 5 })],
      lines: [{ stockQuantity: 15, costUnitPrice: 6.6666666667 }],
    },
    {
      name: 'a general discount lowers the tax',
      properties: ['useVat'],
      taxRate: 10,
      rows: [line(1, 100)],
      adjustments: [{ discount: 10 }],
      lines: [{ itemNet: 90, taxableBase: 90, taxAmount: 9, lineTotal: 99 }],
      totals: { subtotal: 100, taxableTotal: 90, taxTotal: 9, total: 99 },
    },
    {
      name: 'an inclusive tax stays inside the price',
      properties: ['useTtc', 'useVat'],
      taxRate: '20',
      rows: [line(1, 120)],
      totals: { taxTotal: 120 - 120 / 1.2, total: 120 },
    },
    {
      name: 'a tax that the prices include is neither cost nor revenue',
      properties: ['useTtc'],
      taxRate: 15,
      rows: [line(1, 115), line(1, 115, { discountPercent: 10 })],
      lines: [
        { taxAmount: 15, costUnitPrice: 100, profitRevenue: 100 },
        { taxAmount: 13.5, costUnitPrice: 100, profitRevenue: 100 },
      ],
      totals: { total: 115 + 103.5 },
    },
    {
      name: 'unless the pattern counts it as purchases or sales',
      properties: ['useTtc', 'ttcSalesOrPurchases'],
      taxRate: 15,
      rows: [line(1, 115)],
      lines: [{ taxAmount: 15, costUnitPrice: 115, profitRevenue: 115 }],
    },
    {
      name: 'discounts and additions bring their own tax along',
      properties: ['useTtc', 'discountsAffectCost', 'additionsAffectCost'],
      taxRate: 15,
      rows: [line(1, 230, { discountValue: 23 })],
      adjustments: [{ addition: 11.5 }],
      lines: [{ taxAmount: 30 - 3 + 1.5, costUnitPrice: 200 - 20 + 10, profitRevenue: 200 }],
    },
    {
      name: 'the gross amount comes from the price as typed, not as stored',
      rows: [line(570, 142 / 570)],
      lines: [{ price: 0.249122807, gross: 142 }],
      totals: { total: 142 },
    },
    {
      name: 'what rounding leaves of a general discount falls on the last line',
      rows: [line(1, 10), line(1, 10), line(1, 10)],
      adjustments: [{ discount: 10 }],
      lines: [{ itemNet: 6.6667 }, { itemNet: 6.6667 }, { itemNet: 10 - 3.3334 }],
      totals: { total: 20 },
    },
    {
      name: 'a percentage is taken of the gross amount where line discounts do not count',
      properties: ['discountDoesNotAffectItems'],
      rows: [line(1, 200, { discountValue: 50 })],
      adjustments: [{ discountPercent: 10 }],
      lines: [{ itemNet: 150, allocatedDiscount: 20 }],
      totals: { generalDiscount: 200 * 0.1, total: 150 - 20 },
    },
    {
      name: 'an amount wins over its percentage, and nothing falls below zero',
      rows: [line(1, 100, { discountValue: 30, discountPercent: 50 })],
      adjustments: [{ discount: 500 }],
      lines: [{ discountValue: 30, itemNet: 0 }],
      totals: { subtotal: 70, netBeforeTax: 0, total: 0 },
    },
    {
      name: 'incomplete lines are dropped, the others keep their place',
      rows: [line(0, 5), { quantity: 1, price: 5 }, line('1,000', '2.5'), line(1, 0)],
      lines: [{ lineNo: 3, quantity: 1000, gross: 2500 }],
      totals: { total: 2500 },
    },
  ];
  test.each(cases)(
    '$name',
    ({ properties = [], taxRate, rows, adjustments, decimals, totals = {}, lines }) => {
      const result = calculateInvoiceDocument({
        rows,
        ...(decimals && { decimals }),
        adjustmentRows: adjustments,
        taxRate,
        today,
        patternSnapshot: { invoiceProperties: properties },
      });
      expect(result).toMatchObject(totals);
      if (lines) expect(result.rows).toMatchObject(lines);
    },
  );

  test('keeps its laws on any input', () => {
    const random = createRandom(1);
    for (let run = 0; run < 500; run += 1) {
      const pattern = {
        invoiceProperties: INVOICE_PROPERTY_IDS.filter(() => random.chance(0.3)),
        taxRate: random.pick([0, 5, 11, 20]),
      };
      const rows = random.list(random.whole(1, 8), () =>
        line(random.between(0, 50), random.between(0, 1000), {
          gift: random.whole(0, 3),
          discountPercent: random.pick([0, 0, 7.5, 100]),
          additionValue: random.pick([0, 0, 3.3333]),
        }),
      );
      const adjustments = random.list(random.whole(0, 4), () => ({
        discountPercent: random.between(0, 30),
        addition: random.pick([0, 1.23456]),
      }));
      const decimals = random.pick([2, 3, 4]);
      const result = calculateInvoiceDocument({
        rows,
        adjustmentRows: adjustments,
        patternSnapshot: pattern,
        decimals,
        today,
      });
      expect(result.total).toBe(round(result.total, decimals));
      const sum = (amount: (row: (typeof result.rows)[number]) => number) =>
        round(result.rows.reduce((total, row) => total + amount(row), 0));
      expect(sum((row) => row.taxAmount)).toBe(result.taxTotal);
      if (result.subtotal > 0) {
        expect(sum((row) => row.allocatedDiscount)).toBe(result.generalDiscount);
        expect(sum((row) => row.allocatedAddition)).toBe(result.generalAddition);
      }
      expect(result.total).toBeGreaterThanOrEqual(0);
      // Where all parts count as revenue, it is what the invoice comes to without its tax.
      const { has, taxMode, takesTaxOut } = result.policy;
      const isWhole = has('discountsAffectProfit') && has('additionsAffectProfit');
      if (isWhole && result.total > 0 && result.rows.every((row) => row.itemNet > 0)) {
        const tax = takesTaxOut || taxMode === 'exclusive' ? result.taxTotal : 0;
        expect(sum((row) => row.profitRevenue)).toBeCloseTo(result.total - tax, 1);
      }

      const shown = computeInvoiceTotals(rows, adjustments, pattern, { decimals });
      expect([shown.total, shown.taxTotal, shown.subtotal]).toEqual([
        result.total,
        result.taxTotal,
        result.subtotal,
      ]);
    }
  });
});

test('a line without a material shows its amount but does not count yet', () => {
  const totals = computeInvoiceTotals([line(2, 10), { quantity: 3, price: 5 }], [{ discount: 2 }], {
    invoiceProperties: ['useVat'],
    taxRate: 10,
  });
  expect(totals.rows.map((row) => [row.itemNet, row.itemTaxNet])).toEqual([
    [20 - 2, 18 * 1.1],
    [15, 15],
  ]);
  expect(totals).toMatchObject({ total: 19.8, itemCount: 1, quantityTotal: 5 });
});

test.each<[InvoicePropertyId[], string, string, string]>([
  [['autoJournalEntry', 'autoWarehouseTransfer', 'useTtc'], 'automatic', 'automatic', 'inclusive'],
  [[], 'manual', 'manual', 'none'],
  [['noJournalEntry', 'autoJournalEntry', 'useSalesTax'], 'none', 'manual', 'exclusive'],
  [['showPriceOffer', 'autoJournalEntry', 'autoWarehouseTransfer'], 'none', 'none', 'none'],
])('properties %j resolve to %s, %s, %s', (invoiceProperties, journalMode, inventoryMode, taxMode) => {
  expect(resolveInvoicePatternPolicy({ invoiceProperties })).toMatchObject({
    journalMode,
    inventoryMode,
    taxMode,
  });
});

test('a snapshot is cleaned, whatever it comes as', () => {
  const stored = {
    version: '3',
    taxRate: -1,
    visibleFields: ['unit', 'nonsense', 'unit'],
    accounts: { main: ' 41 ' },
  };
  expect(normalizeInvoicePatternSnapshot(JSON.stringify(stored))).toMatchObject({
    version: 3,
    taxRate: 0,
    visibleFields: ['unit', 'item', 'quantity', 'unitPrice'],
    accounts: { main: '41', cash: '' },
  });
  for (const nothing of ['{broken', '[]', 7, null]) {
    expect(normalizeInvoicePatternSnapshot(nothing)).toMatchObject({ version: 1, invoiceProperties: [] });
  }
});

test('the rules of a pattern answer in their order', () => {
  const check = (expiryDate: string, header: object) =>
    validateInvoicePolicyDocument(
      calculateInvoiceDocument({
        rows: [line(1, 1, { expiryDate })],
        today,
        patternSnapshot: {
          invoiceProperties: [
            'requireCostCenter',
            'preventExpiredLots',
            'forceCustomerRenewal',
            'preventPreclosedInvoice',
          ],
        },
      }),
      header,
    ).map(({ message }) => message);
  expect(check('2000-01-01', { documentStatus: ' closed ' })).toEqual([
    'مركز الكلفة مطلوب حسب نمط الفاتورة',
    'تاريخ صلاحية المادة شاي منتهٍ',
    'يجب تجديد العميل قبل حفظ الفاتورة',
    'لا يسمح هذا النمط بإضافة فاتورة مغلقة مسبقاً',
  ]);
  expect(check(today, { costCenterId: 4, customerRenewalValid: true })).toEqual([]);
});

test.each([
  { goods: 0.1, discount: '0.8', addition: '0.7', isAbove: false }, // 0.1 + 0.7 is 0.7999999999999999
  { goods: 0.1, discount: '0.81', addition: '0.7', isAbove: true },
])('a discount of $discount on goods of $goods', ({ goods, discount, addition, isAbove }) => {
  const calculation = calculateInvoiceDocument({
    rows: [line(1, goods)],
    adjustmentRows: [{ discount }, { addition }],
    today,
  });
  expect(isDiscountAboveGoods(calculation)).toBe(isAbove);
});

test.each([
  { adjustments: [{ discountPercent: 2.5 }], decimals: 2, shown: { discount: 24.62, addition: 0 } },
  { adjustments: [{ additionPercent: 2.5 }], decimals: 2, shown: { discount: 0, addition: 24.63 } },
  {
    adjustments: [{ discountPercent: 2.55 }, { addition: 0.4 }],
    decimals: 0,
    shown: { discount: 25, addition: 0 },
  },
])(
  'whoever adds up what stands below $adjustments comes to the total',
  ({ adjustments, decimals, shown }) => {
    const pattern = { invoiceProperties: ['useVat'], taxRate: 10 };
    const totals = computeInvoiceTotals([line(1, 985)], adjustments, pattern, { decimals });
    const { discount, addition } = shownAdjustments(totals, decimals);
    expect({ discount, addition }).toEqual(shown);
    expect(round(totals.subtotal - discount + addition + totals.taxTotal)).toBe(totals.total);
  },
);
