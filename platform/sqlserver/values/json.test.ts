/*
 * Checks that strings of a million signs and more are read whole, an escaped slash counting as one
 * letter, and that a text missing its closing quote is refused.
 */
import { expect, test } from 'vitest';
import { isJson, readJsonList } from './json.ts';

test.each([
  { name: 'a photo', written: 'aB3+'.repeat(3_000_000), letters: 12_000_000 },
  { name: 'one whose strokes are escaped', written: '\\/'.repeat(500_000), letters: 500_000 },
])('$name is read, however long', ({ written, letters }) => {
  expect((readJsonList(`["${written}"]`) as string[])[0]).toHaveLength(letters);
});

test('a text without an end is refused at once', () => {
  expect(isJson(`["${'a'.repeat(100_000)}`)).toBe(false);
});
