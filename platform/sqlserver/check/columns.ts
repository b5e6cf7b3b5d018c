/** The columns by which a derived table, a view or a WITH name is known outside. */
import { SqlError } from '../types.ts';
import type { CheckedColumn } from './scope.ts';

/** Each must have a name, and each name once. */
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
