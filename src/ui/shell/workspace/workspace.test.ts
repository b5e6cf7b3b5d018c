import { afterEach, expect, test, vi } from 'vitest';
import { SUPPORT_CHAT_URL } from '../../../shared/support.ts';
import { openExternalLink } from './support.ts';
import { buildWeekCalendarDays } from './week.ts';

test.each([
  { today: '2026-05-14', days: [11, 12, 13, 14, 15, 16, 17], active: 3 },
  { today: '2026-03-01', days: [23, 24, 25, 26, 27, 28, 1], active: 6 },
  { today: '2026-06-01', days: [1, 2, 3, 4, 5, 6, 7], active: 0 },
])('the week of $today runs from Monday to Sunday', ({ today, days, active }) => {
  const week = buildWeekCalendarDays(today);
  expect(week.map(({ day }) => day)).toEqual(days);
  expect(week.map(({ name }) => name).join(' ')).toBe('اث ثل أر خم جم سب أح');
  expect(week.flatMap((day, place) => (day.active ? [place] : []))).toEqual([active]);
});

afterEach(() => vi.unstubAllGlobals());

test('what the host refuses, the page opens only when it is an address of support', async () => {
  const opened = vi.fn();
  vi.stubGlobal('window', { open: opened });
  vi.stubGlobal('morvaneWindow', { openExternalUrl: () => Promise.resolve({ ok: false, error: 'refused' }) });
  for (const address of ['https://example.com/', `${SUPPORT_CHAT_URL}.example.com/`, 'javascript:alert(1)'])
    await openExternalLink(address);
  expect(opened).not.toHaveBeenCalled();
  await openExternalLink(SUPPORT_CHAT_URL);
  expect(opened).toHaveBeenCalledWith(SUPPORT_CHAT_URL, '_blank', 'noopener,noreferrer');
});
