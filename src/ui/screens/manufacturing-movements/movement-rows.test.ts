import { expect, test } from 'vitest';
import { manufacturingOperation } from '../../testing.ts';
import { movementRows } from './movement-rows.ts';

const day = { fromDate: '2026-03-10', toDate: '2026-03-10' };
const on = (id: number, operationDate: string, createdAt = '') =>
  manufacturingOperation(id, { operationDate, createdAt });

test('both ends of the period count, and of one day the last created comes first', () => {
  const operations = [
    on(1, '2026-03-09'),
    on(2, '2026-03-10', '2026-03-10T08:00:00.000Z'),
    on(3, '2026-03-10', '2026-03-10T09:00:00.000Z'),
    on(4, '2026-03-11'),
    on(5, ''),
  ];
  expect(movementRows(operations, day).map(({ id }) => id)).toEqual([3, 2]);
});

test('what has no total yet counts by its unit cost, and a cost stored as 0 is 0', () => {
  const operation = on(1, '2026-03-10');
  operation.consumedItems = [
    { ...operation.consumedItems[0]!, quantity: '4', cost: '2.5', total: '' },
    { ...operation.consumedItems[1]!, quantity: '3', cost: '9', total: '30' },
  ];
  operation.extraCosts[0]!.amountBase = 0;
  Object.assign(operation, { outputWarehouseName: '', inputWarehouseName: '', warehouseName: '' });
  expect(movementRows([operation], day)).toMatchObject([
    {
      ...{ materialCost: 4 * 2.5 + 30, extraCosts: 0, outputWarehouse: 'معمل', inputWarehouse: 'معمل' },
      consumed: { names: 'سماق، سمسم محمص', quantity: '7.00' },
    },
  ]);
});
