/**
 * How many rows a search by an index finds at most and as a rule. Counted in a thread when it is first asked for, and
 * again when the table has grown by half.
 */
import { columnById, quote, type IndexInfo, type TableInfo } from '../check/catalogue.ts';
import type { OpenDatabase } from '../context.ts';
import type { ReadingThreads } from '../long-reads/threads.ts';
import { storedKey } from './writing/keys.ts';

interface Count {
  most: number;
  usual: number;
  /** Of the whole table, then. */
  size: number;
}

const counts = new WeakMap<IndexInfo, Map<number, Count>>();
/** One after the other: the threads are for the users. */
let lastCount: Promise<unknown> = Promise.resolve();

/** `columns`: so many of the index are given. `size`: the rows of the table now; the answer until it is counted. */
export function rowsOfOneKey(
  table: TableInfo,
  index: IndexInfo,
  columns: number,
  size: number,
  threads: ReadingThreads,
  { path }: OpenDatabase,
): Count {
  const known = counts.get(index) ?? new Map<number, Count>();
  counts.set(index, known);
  const count = known.get(columns);
  if (count && size <= count.size * 1.5) return count;
  const before = { ...(count ?? { most: size, usual: size }), size };
  known.set(columns, before);

  const keys = index.columns
    .slice(0, columns)
    .map(({ column }) => storedKey(table, columnById(table, column)));
  const sql = `select max(n), avg(n) from (select count(*) as n from main.${quote(table.storedAs)}
    where ${keys.map((key) => `${key} is not null`).join(' and ')} group by ${keys.join(', ')})`;
  lastCount = lastCount
    .then(() => threads.readAll(path, sql))
    .then(
      ([row]) => known.set(columns, { most: Number(row![0]), usual: Number(row![1]), size }),
      () => known.delete(columns), // The table has changed, or the server ends.
    );
  return before;
}
