/**
 * How many rows a read may look at, told from the way that SQLite takes and the size of the tables now. Who names a row
 * by its key looks at one, however large the table.
 */
import { quote, type TableInfo } from '../check/catalogue.ts';
import type { OpenDatabase } from '../context.ts';
import type { StoredValue } from '../types.ts';

/** An index that isn't unique seldom finds many rows for one key, but it may find all. */
const mostToSearch = 20_000;
const rowsOfOneKey = 10;
const sizeIsKnownFor = 1000;

interface Loop {
  table: TableInfo;
  /** Looks for the rows of one key. */
  isSearch: boolean;
}

/** One query of a statement. */
export interface Way {
  /** One within the other; those that find a single row are left out. */
  loops: Loop[];
  inner: { way: Way; isRepeated: boolean }[];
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

  const below = (parent: number): Way => {
    const way: Way = { loops: [], inner: [] };
    for (const { id, detail } of steps.filter((step) => step.parent === parent)) {
      const [, kind, name] = /^(SCAN|SEARCH) (.+?)(?: USING | LEFT-JOIN|$)/.exec(detail) ?? [];
      const table = tables.get(name ?? '');
      if (!kind) way.inner.push({ way: below(id), isRepeated: detail.startsWith('CORRELATED') });
      else if (table && !findsOne(detail, table)) {
        way.loops.push({ table, isSearch: kind === 'SEARCH' && !/\(rowid|[<>]/.test(detail) });
      }
    }
    return way;
  };
  return below(0);
}

function findsOne(detail: string, table: TableInfo): boolean {
  // The first or last entry of an index, for MIN and MAX.
  if (detail.startsWith('SEARCH') && !detail.includes('(')) return true;
  if (detail.includes('(rowid=?)')) return true;
  const id = Number(/ INDEX ix \d+ (\d+) \(/.exec(detail)?.[1]);
  const index = table.indexes.find((one) => one.id === id);
  return index?.unique === true && detail.split('=?').length - 1 === index.columns.length;
}

export function mostRows({ loops, inner }: Way, database: OpenDatabase): number {
  let rows = 1;
  for (const { table, isSearch } of loops) {
    const size = sizeOf(table, database);
    if (isSearch && size > mostToSearch) return Infinity;
    rows *= isSearch ? Math.min(size, rowsOfOneKey) : size;
  }
  return inner.reduce(
    (sum, { way, isRepeated }) => sum + mostRows(way, database) * (isRepeated ? rows : 1),
    rows,
  );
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
