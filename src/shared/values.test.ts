import { expect, test } from 'vitest';
import { cleanNumber, isSetFlag, parseStoredJsonObject, wholeNumber } from './values.ts';

test.each([
  ['1,234.50', 1234.5],
  ['2,5', 25],
  [' -3', -3],
  ['12abc', 12],
  ['1e3', 1000],
  [7, 7],
  ['', 0],
  ['٣', 0],
  [true, 0],
  [Infinity, 0],
])('%j is typed as the number %d', (typed, number) => {
  expect(cleanNumber(typed)).toBe(number);
});

test.each([
  [' 12abc', 12],
  ['12', 12],
  [12.9, 12],
  ['abc', 0],
  [null, 0],
])('%j names the record %d', (id, number) => {
  expect(wholeNumber(id)).toBe(number);
});

test.each([true, 1, '1'])('%j is a set flag', (flag) => expect(isSetFlag(flag)).toBe(true));
test.each([false, 0, '0', '', null])('%j is no set flag', (flag) => expect(isSetFlag(flag)).toBe(false));

test.each(['[1]', '7', '{"a":', ' ', null, [1]])('%j holds no object', (stored) => {
  expect(parseStoredJsonObject(stored, null)).toBeNull();
});

test('an object is read from its text, or passes as it is', () => {
  expect(parseStoredJsonObject('{"a":1}')).toEqual({ a: 1 });
  expect(parseStoredJsonObject({ a: 1 })).toEqual({ a: 1 });
});
