/**
 * How many rows a read may look at, told from the way that SQLite takes and the size of the tables now. Who names a row
 * by its key looks at one, however large the table.
 */
import { quote, type IndexInfo, type TableInfo } from '../check/catalogue.ts';
import type { OpenDatabase } from '../context.ts';
import type { ReadingThreads } from '../long-reads/threads.ts';
import type { StoredValue } from '../types.ts';
import { rowsOfOneKey } from './key-counts.ts';

const sizeIsKnownFor = 1000;
/** Of one key, in tables that are too small for counting. */
const usualRows = 10;

interface Loop {
  table: TableInfo;
  /** What its rows are found by, where not all are looked at. */
  key: { index: IndexInfo; columns: number } | null;
}

/** One query of a statement. */
export interface Way {
  /** One within the other; those that find a single row are left out. */
  loops: Loop[];
  inner: { way: Way; isRepeated: boolean }[];
  /** The statement names keys in a list. */
  takesList: boolean;
}

type Values = Record<string, StoredValue>;

interface Step {
  id: number;
  parent: number;
  detail: string;
}

export function wayOf(sql: string, values: Values, { sqlite, catalogue }: OpenDatabase): Way {
  const tables = new Map<string, TableInfo>();
  for (const [, name, alias] of sql.matchAll(/"main"\."((?:[^"]|"")+)"(?: as (\w+))?/g)) {
    const table = catalogue.find(name!.replaceAll('""', '"'));
    if (table?.kind === 'table') tables.set(table.name, table).set(alias ?? table.name, table);
  }
  const steps = sqlite.prepare<[Values], Step>(`explain query plan ${sql}`).safeIntegers(false).all(values);

  const takesList = / in \(|jsonb?_each/.test(sql);
  const below = (parent: number): Way => {
    const way: Way = { loops: [], inner: [], takesList };
    for (const { id, detail } of steps.filter((step) => step.parent === parent)) {
      const [, kind, name] = /^(SCAN|SEARCH) (.+?)(?: USING | LEFT-JOIN|$)/.exec(detail) ?? [];
      const table = tables.get(name ?? '');
      if (!kind) way.inner.push({ way: below(id), isRepeated: detail.startsWith('CORRELATED') });
      else if (table) way.loops.push(...loopOver(table, detail));
    }
    return way;
  };
  return below(0);
}

/** None where a single row is found. */
function loopOver(table: TableInfo, detail: string): Loop[] {
  // Without a key it is the first or last entry of an index, for MIN and MAX.
  if (detail.includes('(rowid=?)') || /^SEARCH [^(]+$/.test(detail)) return [];
  const [, id, given = ''] = / INDEX ix \d+ (\d+) \((?!ANY)(.+)\)/.exec(detail) ?? [];
  const index = table.indexes.find((one) => one.id === Number(id));
  const columns = given.split('=?').length - 1;
  if (!index || !columns) return [{ table, key: null }];
  return index.unique && columns === index.columns.length ? [] : [{ table, key: { index, columns } }];
}

/** `given`: the keys in such a list. */
export function mostRows(
  { loops, inner }: Way,
  given: number,
  database: OpenDatabase,
  threads: ReadingThreads,
): number {
  let rows = given;
  for (const { table, key } of loops) {
    const size = sizeOf(table, database);
    if (!key) rows *= size;
    else if (!threads.isFor(size)) rows *= Math.min(size, usualRows);
    else {
      const { most, usual } = rowsOfOneKey(table, key.index, key.columns, size, threads, database);
      rows = Math.max(most, rows * usual);
    }
  }
  return inner.reduce(
    (sum, { way, isRepeated }) => sum + mostRows(way, given, database, threads) * (isRepeated ? rows : 1),
    rows,
  );
}

/** What one row of a JSON text needs at least. */
const shortestRow = 8;

export function countGiven(values: Iterable<{ value: StoredValue }>): number {
  let count = 1;
  for (const { value } of values) count += typeof value === 'string' ? value.length / shortestRow : 1;
  return count;
}

const sizes = new WeakMap<TableInfo, { rows: number; until: number }>();

/** At least 1. The addresses of the rows tell it at once, if with gaps. */
function sizeOf(table: TableInfo, { sqlite }: OpenDatabase): number {
  const now = performance.now();
  const known = sizes.get(table);
  if (known && known.until > now) return known.rows;
  const stored = `main.${quote(table.storedAs)}`;
  const rows = sqlite
    .prepare<[], number>(
      `select max(1, (select max(_rowid_) from ${stored}) - (select min(_rowid_) from ${stored}) + 1)`,
    )
    .safeIntegers(false)
    .pluck()
    .get();
  sizes.set(table, { rows: rows ?? 1, until: now + sizeIsKnownFor });
  return rows ?? 1;
}
