/**
 * Brings stored rows in line with those that were worked out. What is the same stays untouched: a written row costs time,
 * counts as a change, and makes others wait.
 *
 *   const differences = compareRows(wanted, stored, ['invoice_id'], columns);
 *   await writeRows(client, writingsOf(invoiceBalances, ['invoice_id'], columns, differences));
 */
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { cleanText, splitList } from '../../shared/values.ts';
import type { Table } from './form.ts';
import { jsonRows, rowsFrom } from './json-rows.ts';

export type Row = Record<string, unknown>;

export interface Differences {
  missing: Row[];
  /** As wanted, each with the id of its stored row. */
  changed: Row[];
  /** Those in which some of the changed rows differ. */
  changedColumns: Set<string>;
  /** Stored, and no longer there. */
  gone: Row[];
}

export function compareRows(
  wanted: readonly Row[],
  stored: readonly SqlRow[],
  keys: readonly string[],
  columns: readonly string[],
): Differences {
  const keyOf = (row: Row): string => keys.map((key) => cleanText(row[key])).join('::');
  const found = new Map(stored.map((row) => [keyOf(row), row]));
  const differences: Differences = { missing: [], changed: [], changedColumns: new Set(), gone: [] };
  for (const row of wanted) {
    const key = keyOf(row);
    const before = found.get(key);
    found.delete(key);
    if (!before) {
      differences.missing.push(row);
      continue;
    }
    const differing = columns.filter((column) => differs(row[column], before[column]));
    for (const column of differing) differences.changedColumns.add(column);
    if (differing.length) differences.changed.push({ ...row, id: before.id });
  }
  differences.gone = [...found.values()];
  return differences;
}

/**
 * Amounts count as equal up to half of their last stored digit. In a number the driver hands over sixteen digits: columns
 * that hold millions with ten decimals are compared to the last one when they come as texts.
 */
export function differs(wanted: unknown, stored: unknown, decimals = 10): boolean {
  if (typeof wanted === 'number') {
    const unsure = typeof stored === 'number' ? Math.abs(wanted) * 2 * Number.EPSILON : 0;
    return !(Math.abs(wanted - Number(stored)) <= Math.max(0.5 / 10 ** decimals, unsure));
  }
  return wanted == null ? stored != null : stored == null || String(wanted) !== String(stored);
}

// ── writing ──────────────────────────────────────────────────────────────────────────────────────────────────

export interface Writing {
  /** Gets the name of the parameter that brings the rows. */
  statement: (parameter: string) => string;
  rows: readonly Row[];
  columns: readonly string[];
}

/** Says when a row was last written. */
const stampOf = ({ columns }: Table): string[] =>
  ['rebuilt_at', 'updated_at'].filter((name) => name in columns).map((name) => `${name} = SYSUTCDATETIME()`);

interface WritingOptions {
  /** Columns that often change alone; no index has them, so they are written more quickly. */
  figures?: readonly string[];
  /** Derived figures in a document of the user: for whoever has it open it is the same as before. */
  isUnnoticed?: boolean;
}

export function writingsOf(
  table: Table,
  keys: readonly string[],
  columns: readonly string[],
  rows: Differences,
  { figures = [], isUnnoticed = false }: WritingOptions = {},
): Writing[] {
  const matched = keys.map((key) => `s.${key} = r.${key}`).join(' AND ');
  const list = columns.join(', ');
  const onlyFigures = [...rows.changedColumns].every((column) => figures.includes(column));
  const written = columns.filter((column) => !onlyFigures || figures.includes(column));
  const changing = [...new Set([...keys, ...written])];
  const stamps = isUnnoticed ? [] : stampOf(table);
  const set = [...written.map((column) => `${column} = r.${column}`), ...stamps].join(', ');
  return [
    {
      rows: rows.gone,
      columns: keys,
      statement: (parameter) =>
        `DELETE s FROM dbo.${table.name} AS s INNER JOIN ${rowsFrom(parameter, table, keys, keys)} AS r ON ${matched};`,
    },
    {
      rows: rows.changed,
      columns: changing,
      statement: (parameter) =>
        `UPDATE s SET ${set} FROM dbo.${table.name} AS s INNER JOIN ${rowsFrom(parameter, table, changing, keys)} AS r ON ${matched};`,
    },
    {
      rows: rows.missing,
      columns,
      statement: (parameter) =>
        `INSERT INTO dbo.${table.name} (${list}) SELECT ${list} FROM ${rowsFrom(parameter, table, columns)} AS r;`,
    },
  ];
}

/** More rows in one statement, and a server would lock the whole table. */
const MOST_ROWS = 500;
const STATEMENTS_AT_ONCE = 10;

/** In one request, unless there are very many rows; in a save together with what is asked next. */
export async function writeRows(
  client: Pick<SqlServerClient, 'write'>,
  writings: readonly Writing[],
): Promise<void> {
  const parts = writings.flatMap(({ rows, columns, statement }) =>
    splitList(rows, MOST_ROWS).map((some) => ({ statement, json: jsonRows(some, columns) })),
  );
  for (const together of splitList(parts, STATEMENTS_AT_ONCE)) {
    await client.write(
      together.map(({ statement }, index) => statement(`$${index + 1}`)).join('\n'),
      together.map(({ json }) => json),
    );
  }
}
