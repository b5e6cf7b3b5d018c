import { expect, test } from 'vitest';
import { parseOrderNumber } from './orders.ts';

test.each([
  ['2,5', 2.5],
  ['1,234', 1.234],
  ['١٬٢٣٤٫٥٠', 1234.5],
  ['1,234.50', 1234.5],
  ['1.234,50', 1234.5],
  ['-1 234,50', -1234.5],
  ['1,234,567', 1_234_567],
  ['1,234,56', 0],
  ['5 10', 0],
  ['12 كيس', 0],
])('"%s" in an order from outside counts for %d', (text, amount) => {
  expect(parseOrderNumber(text)).toBe(amount);
});
