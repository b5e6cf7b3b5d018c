/** What indexes hold of a column, and look-ups compare it by: the very text that `=` in a query becomes. */
import { keyColumn, quote, type ColumnInfo, type TableInfo } from '../../check/catalogue.ts';
import { equalityKey } from '../../check/conversion.ts';

/** `prefix`: the table's alias and a point, where it has one. */
export function storedKey(table: TableInfo, column: ColumnInfo, prefix = ''): string {
  const key = keyColumn(table, column);
  return key ? prefix + quote(key) : givenKey(column, prefix + quote(column.name));
}

/** The same of a value that is to be compared with the column. */
export function givenKey(column: ColumnInfo, sql: string): string {
  return equalityKey({ sql, type: column.type, nullable: column.nullable });
}
