/** Columns of a checked query, called c1, c2 … in SQLite whatever their names outside. */
import { SqlError, type SqlType } from '../types.ts';
import { isText, isWhole } from '../values/types.ts';
import { equalityKey, orderKey } from './conversion.ts';
import type { Checked, CheckedColumn } from './scope.ts';

/** Names by which a derived table, a view or WITH is known: each column must have one, and each name once. */
export function namedColumns(
  columns: CheckedColumn[],
  names: string[] | null,
  table: string,
): CheckedColumn[] {
  assertAllNamed(columns, names, table);
  const seen = new Set<string>();
  return columns.map((column, index) => {
    const name = names?.[index] ?? column.name;
    if (!name)
      throw new SqlError(8155, `No column name was specified for column ${index + 1} of '${table}'.`);
    if (seen.has(name.toLowerCase())) {
      throw new SqlError(8156, `The column '${name}' was specified multiple times for '${table}'.`);
    }
    seen.add(name.toLowerCase());
    return { ...column, name };
  });
}

export function assertAllNamed(columns: CheckedColumn[], names: string[] | null, table: string): void {
  if (!names || names.length === columns.length) return;
  throw columns.length > names.length
    ? new SqlError(8158, `'${table}' has more columns than were specified in the column list.`)
    : new SqlError(8159, `'${table}' has fewer columns than were specified in the column list.`);
}

/**
 * Where the rows are joined, each text needs its sort key as a column of its own, called k1, k2 …: SQLite makes
 * indexes for a join over columns only. Texts without limit do without.
 */
export function keyed(columns: CheckedColumn[]): CheckedColumn[] {
  return columns.map((column, index) => {
    const { type } = column;
    return type && isText(type) && type.length !== 'max' ? { ...column, key: `k${index + 1}` } : column;
  });
}

/** The select list that gives these values as these columns. */
export function listSql(values: Checked[], columns: CheckedColumn[]): string {
  const texts = values.map(({ sql }, index) => named(sql, `c${index + 1}`));
  const keys = columns.flatMap(({ key }, index) => (key ? [named(orderKey(values[index]!), key)] : []));
  return [...texts, ...keys].join(', ');
}

function named(sql: string, name: string): string {
  return sql === name ? name : `${sql} as ${name}`;
}

/** A value of SQLite's own table functions, declared as stored columns are: it looks up only what is declared alike. */
export function declaredSql(value: string, type: SqlType | null): string {
  if (type && isWhole(type)) return `cast(${value} as integer)`;
  return type?.name === 'float' ? `cast(${value} as real)` : `(${value})`;
}

/** The columns of a query as values for the one around it. */
export function asValues(columns: CheckedColumn[]): Checked[] {
  return columns.map(({ type, key }, index) => {
    return { type, nullable: true, sql: `c${index + 1}`, ...(key && { key }) };
  });
}

type KeyOf = (value: Checked) => string;

/** Whether SQLite groups or sorts such a column rightly by itself. */
export function needsNoKey({ type }: CheckedColumn, keyOf: KeyOf): boolean {
  return keyOf({ type, nullable: true, sql: 'x' }) === 'x';
}

/** The rows of a query without those that are equal to others. */
export function distinctRows(sql: string, columns: CheckedColumn[]): string {
  const values = asValues(columns);
  return `select ${listSql(values, columns)} from (${sql}) group by ${values.map(equalityKey).join(', ')}`;
}
