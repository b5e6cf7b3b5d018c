import { expect, test } from 'vitest';
import type { ManufacturingOperation } from '../../contract/manufacturing-records.ts';
import { toMovements } from './movements.ts';

const operation = (more: Partial<ManufacturingOperation>) =>
  ({
    ...{ id: 1, operationNumber: 'MF-0001', operationDate: '2026-03-10', createdAt: '', notes: '' },
    ...{ outputWarehouseName: 'الرئيسي', inputWarehouseName: 'المشغل', warehouseName: 'الرئيسي' },
    ...{ consumedItems: [], producedItems: [], extraCosts: [], ...more },
  }) as unknown as ManufacturingOperation;
const line = (item: string, quantity: string, cost: string, total: string) => ({
  ...{ id: 1, materialId: 1, unit: 'كغ', allocationPercent: '' },
  ...{ item, quantity, cost, total },
});
const wages = { id: 1, description: '', account: '512', accountId: 5, amount: '7', currencyName: 'USD' };

test('of one day the last created comes first', () => {
  const operations = [
    operation({ id: 1, createdAt: '2026-03-10T09:00:00.000Z' }),
    operation({ id: 2, createdAt: '2026-03-10T08:00:00.000Z' }),
    operation({ id: 3, operationDate: '2026-03-11', createdAt: '2026-03-09T08:00:00.000Z' }),
  ];
  expect(toMovements(operations).map(({ id }) => id)).toEqual([3, 1, 2]);
});

test('what has no total yet counts by its unit cost, and a cost stored as 0 is 0', () => {
  const [movement] = toMovements([
    operation({
      consumedItems: [line('سماق', '4', '2.5', ''), line('سمسم', '3', '9', '30')],
      extraCosts: [{ ...wages, amountBase: 0, equivalentRate: '1', exchangeRate: '1' }],
      ...{ outputWarehouseName: '', inputWarehouseName: '', warehouseName: '' },
    }),
  ]);
  expect(movement).toMatchObject({
    ...{ materialCost: 4 * 2.5 + 30, extraCosts: 0, outputWarehouse: 'معمل', inputWarehouse: 'معمل' },
    consumed: { names: 'سماق، سمسم', quantity: 4 + 3 },
    produced: { names: '', quantity: 0 },
  });
});
