/** What indexes hold of a column, and look-ups compare it by: the very text that `=` in a query becomes. */
import { quote, type ColumnInfo } from '../../check/catalogue.ts';
import { equalityKey } from '../../check/conversion.ts';

export function storedKey(column: ColumnInfo, sql = quote(column.name)): string {
  return equalityKey({ sql, type: column.type, nullable: column.nullable });
}
