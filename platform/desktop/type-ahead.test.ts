import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTypeAhead, type Press } from './surface/type-ahead.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Each key with the pause before it. */
test.each<[string, [key: string, pause: number][], string]>([
  [
    'nothing from whoever types on without a look',
    [
      ['7', 80],
      ['Escape', 80],
      ['2', 80],
    ],
    '',
  ],
  [
    'Escape from whoever has seen it at once',
    [
      ['Escape', 80],
      ['2', 80],
    ],
    'Escape 2',
  ],
  [
    'what is typed after a pause',
    [
      ['7', 80],
      ['Escape', 400],
      ['2', 80],
    ],
    'Escape 2',
  ],
])('what has come unexpected gets %s', (_, keys, expected) => {
  const typeAhead = createTypeAhead(() => null);
  const isFree = (key: string) => !typeAhead.hold({ key, code: '' } as Press);
  expect(isFree('Enter')).toBe(true);
  typeAhead.drop();
  const reached = keys.filter(([key, pause]) => {
    vi.advanceTimersByTime(pause);
    return isFree(key);
  });
  expect(reached.map(([key]) => key).join(' ')).toBe(expected);
});
