import { expect, test } from 'vitest';
import { manufacturingOperation, productionModel } from '../../testing.ts';
import {
  blankOperation,
  checkOperation,
  operationState,
  operationToSave,
  summaryOf,
  type OperationState,
} from './operation-form.ts';
import { applyManufacturingBom, applyProductionOrder, type PlannedOrder } from './operation-plan.ts';

const stored = operationState(manufacturingOperation(27));
const blank = blankOperation({ input: null, output: null });

/** The stored operation with other cells in one line. */
const withLine = <Grid extends 'consumed' | 'produced' | 'costs'>(
  grid: Grid,
  index: number,
  cells: Partial<OperationState[Grid][number]>,
): OperationState => ({
  ...stored,
  [grid]: stored[grid].map((line, at) => (at === index ? { ...line, ...cells } : line)),
});

test.each([
  ['a stored operation', stored, undefined],
  ['no warehouse', blank, undefined, 'outputWarehouseName'],
  ['a material without its quantity', withLine('consumed', 2, { item: 'ملح' }), 'quantity'],
  ['a product without a name', withLine('produced', 0, { item: '' }), 'item'],
  [
    'shares that leave a tenth',
    withLine('produced', 1, { item: 'زعتر', quantity: '1', share: '-10' }),
    undefined,
  ],
  ['shares of more than all', withLine('produced', 1, { item: 'زعتر', quantity: '1', share: '10' }), 'share'],
  [
    'the same account twice',
    withLine('costs', 1, { account: 'أجور', accountId: '5', amount: '1' }),
    'account',
  ],
  ['wages without an amount', withLine('costs', 0, { amount: '' }), 'amount'],
  ['an amount without an account', withLine('costs', 1, { amount: '5' }), 'account'],
])('%s', (_name, form, columnId, field?: string) => {
  const problem = checkOperation(form);
  expect([problem?.cell?.columnId, problem?.field]).toEqual([columnId, field]);
});

test('a stored operation is sent as it was read', () => {
  const sent = operationToSave(stored);
  expect(sent.consumedItems).toMatchObject([
    { item: 'سماق', materialId: '2', quantity: '45.00' },
    { item: 'سمسم محمص', materialId: '3', quantity: '60.00' },
  ]);
  expect(sent.extraCosts).toMatchObject([{ account: '512 - أجور عمال الإنتاج', amount: '160.00' }]);
});

const planned = { ...stored, plannedCost: 200 };
test.each<[name: string, form: OperationState, expected: Partial<ReturnType<typeof summaryOf>>]>([
  ['without a plan', stored, { yieldPercent: (100 / (45 + 60)) * 100, scrap: 5, costVariance: null }],
  ['with one', { ...planned, plannedOutputQuantity: 80 }, { yieldPercent: (100 / 80) * 100 }],
  ['what it cost more than planned', planned, { costVariance: 30 + 31.35 + 160 - 200 }],
  ['boxes of kilos', withLine('produced', 0, { unit: 'علبة' }), { yieldPercent: null, scrap: null }],
  ['nothing typed', blank, { yieldPercent: 0, scrap: 0, costVariance: null }],
])('the summary: %s', (_name, form, expected) => {
  const summary = summaryOf(form);
  for (const [key, value] of Object.entries(expected)) {
    if (value === null) expect(summary[key as keyof typeof summary]).toBeNull();
    else expect(summary[key as keyof typeof summary]).toBeCloseTo(value, 6);
  }
});

const model = productionModel(8, 'خلطة');
const order: PlannedOrder = {
  ...{ id: 3, bomId: 8, warehouseName: 'المشغل' },
  ...{ plannedQuantity: 100, actualQuantity: 40, plannedCost: 500 },
};

test('an order asks for what is left of it, or for all once more', () => {
  const plan = applyProductionOrder(order, model);
  expect(plan).toMatchObject({
    ...{ productionOrderId: '3', bomId: '8', plannedCost: (500 * 60) / 100, plannedOutputQuantity: 60 },
    ...{ outputWarehouseName: 'المشغل', inputWarehouseName: 'المشغل' },
  });
  expect(plan.consumed![0]).toMatchObject({ item: 'سماق', quantity: (((40 * 60) / 100) * 1.05).toFixed(2) });
  expect(applyProductionOrder({ ...order, actualQuantity: 100 }, model).plannedOutputQuantity).toBe(100);
});

test('a model keeps its own order and plans the cost of one batch, and leaves the order of another one', () => {
  const plan = applyManufacturingBom(model, { ...order, plannedQuantity: 150 });
  expect(plan).not.toHaveProperty('productionOrderId');
  expect(plan).toMatchObject({ plannedOutputQuantity: 100, plannedCost: (500 * 100) / 150 });
  expect(applyManufacturingBom(model, { ...order, bomId: 7 })).toMatchObject({
    productionOrderId: '',
    plannedCost: 0,
  });
});
