import { expect, test } from 'vitest';
import { UNKNOWN_MATERIAL, WRONG_UNIT } from '../../refusals.ts';
import { blankMaterialLine } from './stock-line.ts';
import { blameLine } from './use-materials.ts';

test.each([
  ['the longest name that it holds', 'لا يكفي المخزون من زيت زيتون', { rowId: 2, columnId: 'quantity' }],
  ['a wrong unit', `${WRONG_UNIT} زيت: كرتونة`, { rowId: 1, columnId: 'unit' }],
  ['an unknown material', `${UNKNOWN_MATERIAL}: زيت زيتون`, { rowId: 2, columnId: 'item' }],
  ['nothing of the lines', 'تعذر الاتصال بالخادم', undefined],
])('a refusal leads to the cell that it speaks of: %s', (_, refusal, cell) => {
  const lines = ['زيت', 'زيت زيتون', ''].map((item, index) => ({ ...blankMaterialLine(index + 1), item }));
  expect(blameLine(refusal, lines)).toEqual(cell && { grid: 'lines', cell });
});
