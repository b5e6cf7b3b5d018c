import { expect, test } from 'vitest';
import {
  cleanNumber,
  parseNumberOrZero,
  parseRate,
  readTypedNumber,
  storedNumber,
  wholeNumber,
} from './numbers.ts';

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

/** A typed text as an amount, and as a rate where that differs. */
const typed: [text: string, amount: string | null, rate?: string | null][] = [
  ['1250000', '1250000'],
  ['1,250,000.50', '1250000.50'],
  ['1،250،000', '1250000'],
  ['1،250,000', '1250000'],
  ['١٬٢٥٠٬٠٠٠٫٥', '1250000.5'],
  ['2 500', '2500'],
  ['1\u00A0250\u202F000', '1250000'],
  ['\u202A-1,250.5\u202C', '-1250.5'],
  ['+5', '5'],
  ['.5', '.5'],
  ['5.', '5.'],
  ['485,000', '485000'],
  ['  ', ''],
  ['2,5', null, '2.5'],
  ['٢،٥', null, '2.5'],
  ['0,125', null, '0.125'],
  ['-47,5', null, '-47.5'],
  ['1485,000', null],
  ['1.250.000', null],
  ['1,250,00', null],
  ['12,5.5', null],
  ['2 50', null],
  ['500\t250', null],
  ['500\n250', null],
  ['1o5', null],
  ['9..5', null],
  ['12abc', null],
  ['1e3', null],
  ['10+5', null],
  ['2026-01-01', null],
  ['-', null],
  ['.', null],
];

test.each(typed)('typed, %j is the amount %j', (text, amount, rate = amount) => {
  expect([readTypedNumber(text), readTypedNumber(text, true)]).toEqual([amount, rate]);
});
