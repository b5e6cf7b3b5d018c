import { expect, test } from 'vitest';
import type { RefusedPlace } from '../../../contract/forms.ts';
import { findRefusedCell } from './refused-cell.ts';

/** A receipt's first row is its money; the window shows one blank line between the others. */
const sent = {
  rows: { grid: 'lines', lines: ['cashAccountName', { id: 1 }, { id: 3 }] },
  producedItems: {
    grid: 'produced',
    lines: [
      { id: 1, item: 'زيت زيتون' },
      { id: 2, item: 'زيت' },
    ],
  },
};

test.each<[string, RefusedPlace, object]>([
  ['a field', { field: 'supplier' }, { field: 'supplier' }],
  ['a line', { line: 3, field: 'costCenter' }, { grid: 'lines', cell: { rowId: 3, columnId: 'costCenter' } }],
  ['a line that the window has added', { line: 1, field: 'costCenter' }, { field: 'cashAccountName' }],
  [
    'a line of another list',
    { list: 'producedItems', line: 1, field: 'item' },
    { grid: 'produced', cell: { rowId: 1, columnId: 'item' } },
  ],
  [
    'a material, and none whose name only begins with it',
    { item: 'زيت', field: 'quantity' },
    { grid: 'produced', cell: { rowId: 2, columnId: 'quantity' } },
  ],
  ['a material of other documents', { item: 'سكر', field: 'quantity' }, {}],
])('a refusal leads to its cell: %s', (_, place, cell) => {
  expect(findRefusedCell(place, sent)).toEqual(cell);
});
