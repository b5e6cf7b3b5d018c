import { describe, expect, test } from 'vitest';
import { computeProductivityMetrics, scaleManufacturingPlan } from './manufacturing-plan.ts';
import {
  computeMaterialQuantities,
  replayInventoryCosts,
  stockBucketsOf,
  type StockDocuments,
} from './stock-replay.ts';

const document = (day: number, rows: object[], more: object = {}) => ({
  id: day,
  entryDate: `2026-01-0${day}`,
  invoiceDate: `2026-01-0${day}`,
  operationDate: `2026-01-0${day}`,
  warehouseName: 'الرئيسي',
  rows,
  ...more,
});
const tea = (quantity: number, price?: number, unit = 'كغ') => ({ item: 'شاي', unit, quantity, price });

describe('replayInventoryCosts', () => {
  const cases: {
    name: string;
    documents: StockDocuments;
    warehouse?: string;
    stock: [quantity: number, value: number][];
  }[] = [
    {
      name: 'sales leave at the average of what came in, whatever order the lists have',
      documents: {
        sales: [document(3, [tea(5, 99)])],
        purchases: [document(1, [tea(10, 2)]), document(2, [tea(10, 4, 'kg')])],
      },
      stock: [[15, 60 - 5 * 3]],
    },
    {
      name: 'a transfer moves value with the goods',
      documents: {
        purchases: [document(1, [tea(10, 5)])],
        transfers: [document(2, [tea(4)], { fromWarehouseName: 'الرئيسي', toWarehouseName: 'الفرع' })],
      },
      warehouse: 'الفرع',
      stock: [[4, 20]],
    },
    {
      name: 'products carry what they consumed and their other costs',
      documents: {
        purchases: [document(1, [tea(10, 5)])],
        manufacturing: [
          document(2, [], {
            outputWarehouseName: 'الرئيسي',
            inputWarehouseName: 'المنتجات',
            consumedItems: [tea(10)],
            producedItems: [{ item: 'علب', quantity: 20 }],
            extraCosts: [{ amount: 5, exchangeRate: 2 }],
          }),
        ],
      },
      warehouse: 'المنتجات',
      stock: [[20, 10 * 5 + 5 * 2]],
    },
    {
      name: 'a product without a share beside others that have one costs nothing',
      documents: {
        purchases: [document(1, [tea(10, 10)])],
        manufacturing: [
          document(2, [], {
            inputWarehouseName: 'المنتجات',
            consumedItems: [tea(10)],
            producedItems: [
              { item: 'علب', quantity: 10, allocationPercent: '100' },
              { item: 'غبار', quantity: 10, cost: '0', allocationPercent: '0' },
            ],
          }),
        ],
      },
      warehouse: 'المنتجات',
      stock: [
        [10, 10 * 10],
        [10, 0],
      ],
    },
    {
      name: 'sold goods come back at what they cost, not at their price',
      documents: {
        purchases: [document(1, [tea(10, 4)])],
        sales: [document(2, [tea(5, 50)])],
        returnSales: [document(3, [tea(1, 50)]), document(4, [{ ...tea(1, 50), unitCost: 3 }])],
      },
      stock: [[7, 5 * 4 + 4 + 3]],
    },
    {
      name: 'what was never received goes below zero',
      documents: { sales: [document(1, [tea(3, 7)])] },
      stock: [[-3, -21]],
    },
    {
      name: 'a warehouse known by id and by name is one',
      documents: {
        purchases: [
          document(1, [tea(1, 1)]),
          document(2, [tea(1, 1)], { warehouseId: 5 }),
          document(3, [tea(1, 1)], { warehouseId: 5, warehouseName: '' }),
        ],
      },
      stock: [[3, 3]],
    },
  ];
  test.each(cases)('$name', ({ documents, warehouse, stock }) => {
    const buckets = stockBucketsOf(replayInventoryCosts(documents), warehouse);
    expect(buckets.map((bucket) => [bucket.quantity, bucket.value])).toEqual(stock);
  });
});

test('a material is counted in its own unit, else over all units', () => {
  const stock = replayInventoryCosts({
    purchases: [document(1, [tea(8), tea(3, 1, 'صندوق'), { item: 'سكر', unit: 'كيس', quantity: 2 }])],
  });
  const quantities = computeMaterialQuantities(
    [
      { id: 1, materialName: 'شاي', unitName: 'kg' },
      { id: 2, materialName: 'سكر', unitName: 'طن' },
      { id: 3, materialName: 'بن' },
    ],
    stock,
  );
  expect([...quantities.values()]).toEqual([8, 2, 0]);
});

test('a production model scales with its waste', () => {
  const plan = scaleManufacturingPlan(
    { outputQuantity: 50, outputItemName: 'علب', lines: [{ plannedQuantity: 4, wastePercent: 5 }] },
    '1,250',
  );
  expect(plan).toMatchObject({ scaleFactor: 25, outputs: [{ quantity: 1250, allocationPercent: 100 }] });
  expect(plan.inputs).toMatchObject([{ netQuantity: 4 * 25, wasteQuantity: 5, quantity: 105 }]);
});

test.each([
  [
    {
      quantitiesComparable: true,
      actualInputQuantity: 200,
      actualOutputQuantity: 150,
      scrapQuantity: 10,
      actualCost: 300,
    },
    [75, 5, 2],
  ],
  [
    { quantitiesComparable: false, actualInputQuantity: 200, actualOutputQuantity: 150, actualCost: 300 },
    [null, null, null],
  ],
])('productivity of %j', (summary, figures) => {
  const metrics = computeProductivityMetrics(summary);
  expect([metrics.productivityPercent, metrics.wastePercent, metrics.costPerOutputUnit]).toEqual(figures);
});
