/** Columns of a checked query, called c1, c2 … in SQLite whatever their names outside. */
import { SqlError } from '../types.ts';
import { equalityKey } from './conversion.ts';
import type { Checked, CheckedColumn } from './scope.ts';

/** Names by which a derived table, a view or WITH is known: each column must have one, and each name once. */
export function namedColumns(
  columns: CheckedColumn[],
  names: string[] | null,
  table: string,
): CheckedColumn[] {
  if (names && names.length !== columns.length) {
    throw names.length > columns.length
      ? new SqlError(8158, `'${table}' has more columns than were specified in the column list.`)
      : new SqlError(8159, `'${table}' has fewer columns than were specified in the column list.`);
  }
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

type KeyOf = (value: Checked) => string;

/** Whether SQLite groups or sorts such a column rightly by itself. */
export function needsNoKey({ type }: CheckedColumn, keyOf: KeyOf): boolean {
  return keyOf({ type, nullable: true, sql: 'x' }) === 'x';
}

export function columnKey({ type }: CheckedColumn, index: number, keyOf: KeyOf): string {
  return keyOf({ type, nullable: true, sql: `c${index + 1}` });
}

export function columnNames(columns: unknown[]): string {
  return columns.map((_, index) => `c${index + 1}`).join(', ');
}

/** The rows of a query without those that are equal to others. */
export function distinctRows(sql: string, columns: CheckedColumn[]): string {
  const keys = columns.map((column, index) => columnKey(column, index, equalityKey));
  return `select ${columnNames(columns)} from (${sql}) group by ${keys.join(', ')}`;
}
