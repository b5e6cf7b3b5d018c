import { expect, test } from 'vitest';
import type { CostCenterWithBalances } from '../../../contract/master-data.ts';
import { findCenters, inTreeOrder } from './cost-center-tree.ts';

const center = (id: number, centerCode: string, parentId: number | '' = ''): CostCenterWithBalances => ({
  ...{ id, centerCode, centerName: `مركز ${id}`, latinName: '', parentId, parentName: '' },
  ...{
    centerType: id === 1 ? 'main' : 'child',
    notes: '',
    updatedAt: '',
    isActive: true,
    debitBalance: 0,
    creditBalance: 0,
  },
});

test('the tree goes by numbers, and loses no centre whose parents are gone or go round', () => {
  const centers = [
    center(1, '1'),
    center(2, '10', 1),
    center(3, '2', 1),
    center(4, 'A', 99),
    center(5, 'B', 6),
    center(6, 'C', 5),
  ];
  const placed = inTreeOrder(centers);
  expect(placed.map(({ center, depth }) => `${center.centerCode}:${depth}`)).toEqual([
    ...['1:0', '2:1', '10:1'],
    ...['A:0', 'B:0', 'C:0'],
  ]);
  expect(findCenters(placed, 'رئيسي').map(({ center }) => center.id)).toEqual([1]);
});
