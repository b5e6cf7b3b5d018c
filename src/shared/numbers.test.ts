import { expect, test } from 'vitest';
import { cleanNumber, parseNumberOrZero, parseRate, storedNumber, wholeNumber } from './numbers.ts';

const readings = { cleanNumber, parseRate, storedNumber, parseNumberOrZero, wholeNumber };

/** What each function makes of a value, in the order above. */
const values: [value: unknown, ...numbers: number[]][] = [
  ['1,234.5', 1234.5, 1234.5, 0, 1, 1],
  ['1,234', 1234, 1234, 0, 1, 1],
  ['1,234,567', 1234567, 1234567, 0, 1, 1],
  ['47,5', 475, 47.5, 0, 47, 47],
  ['0,125', 125, 0.125, 0, 0, 0],
  ['-00,125', -125, -0.125, 0, 0, 0],
  [',125', 125, 0.125, 0, 0, 0],
  ['1,2,3', 123, 123, 0, 1, 1],
  ['12 kg', 12, 12, 0, 12, 12],
  [' -2.5 ', -2.5, -2.5, -2.5, -2.5, -2],
  ['1e3', 1000, 1000, 1000, 1000, 1],
  [7.9, 7.9, 7.9, 7.9, 7.9, 7],
  ['', 0, 0, 0, 0, 0],
  ['٣', 0, 0, 0, 0, 0],
  [null, 0, 0, 0, 0, 0],
  [Infinity, 0, 0, 0, 0, 0],
];

test.each(values)('%j is read as %d, %d, %d, %d, %d', (value, ...numbers) => {
  expect(Object.values(readings).map((read) => read(value) + 0)).toEqual(numbers);
});
