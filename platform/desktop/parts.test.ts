import { expect, test, vi } from 'vitest';
import { fromParts, inParts } from './parts.ts';

const long = Array.from({ length: 2500 }, (_, id) => ({ id, name: `حساب ${id}\u001e\n` }));
const values: { name: string; value: unknown; pauses: number }[] = [
  { name: 'nothing', value: undefined, pauses: 0 },
  { name: 'a text', value: 'نعم', pauses: 0 },
  { name: 'a short list', value: { ok: true, rows: [1, 2] }, pauses: 0 },
  {
    name: 'a list of rows that differ',
    value: {
      some: long.map((row, index) => (index % 2 ? { ...row, note: null } : row)),
      unset: long.map(({ id }) => ({ id, note: id % 2 ? 'نعم' : undefined })),
      turned: long.map(({ id }) => (id % 2 ? { id, note: '' } : { note: '', id })),
      plain: long.map(({ id }) => id),
      empty: long.map(() => ({})),
      listed: long.map(({ id }) => [id, null]),
    },
    pauses: 6 * 3,
  },
  { name: 'two lists', value: { ok: true, rows: long, none: [], others: long.toReversed() }, pauses: 6 },
];

test.each(values)('$name arrives as it was sent', async ({ value, pauses }) => {
  const pause = vi.fn(() => Promise.resolve());
  expect(await fromParts(inParts(value), pause)).toEqual(value);
  expect(pause).toHaveBeenCalledTimes(pauses);
});
