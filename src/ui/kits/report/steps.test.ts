import { expect, test } from 'vitest';
import { sortInSteps } from './steps.ts';

test.each([0, 1, 2000, 2001, 9500])(
  '%i rows are sorted as in one go; equal ones keep their order',
  async (count) => {
    const rows = Array.from({ length: count }, (_, index) => ({ index, value: (index * 7919) % 501 }));
    const compare = (one: { value: number }, other: { value: number }) => one.value - other.value;
    expect(await sortInSteps(rows, compare)).toEqual(rows.toSorted(compare));
  },
);
