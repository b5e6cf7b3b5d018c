import { expect, test } from 'vitest';
import { formatQueueDate } from './queue-rows.ts';

const saved = new Date(2026, 4, 14, 9, 3).toISOString();

test.each([
  ['', true, '—'],
  ['2026-05-14', false, '14/05/2026'],
  [saved, false, '14/05/2026'],
  [saved, true, '14/05/2026, 09:03'],
  ['قبل العيد', true, 'قبل العيد'],
])('the date "%s", with its time: %s', (value, withTime, shown) => {
  expect(formatQueueDate(value, withTime)).toBe(shown);
});
