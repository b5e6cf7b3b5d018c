import { expect, test } from 'vitest';
import { isSetFlag, parseStoredJsonObject } from './values.ts';

test.each([true, 1, '1'])('%j is a set flag', (flag) => expect(isSetFlag(flag)).toBe(true));
test.each([false, 0, '0', '', null])('%j is no set flag', (flag) => expect(isSetFlag(flag)).toBe(false));

test.each(['[1]', '7', '{"a":', ' ', null, [1]])('%j holds no object', (stored) => {
  expect(parseStoredJsonObject(stored, null)).toBeNull();
});

test('an object is read from its text, or passes as it is', () => {
  expect(parseStoredJsonObject('{"a":1}')).toEqual({ a: 1 });
  expect(parseStoredJsonObject({ a: 1 })).toEqual({ a: 1 });
});
