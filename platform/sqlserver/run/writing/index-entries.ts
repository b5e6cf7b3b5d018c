/** An index entry has a longest length on the server, which several texts or one wide text can pass. */
import { columnById, quote, type IndexInfo, type TableInfo } from '../../check/catalogue.ts';
import { tableSql } from '../../check/names.ts';
import { unitsSql } from '../../values/sql.ts';
import { bytesOf, isText } from '../../values/types.ts';
import type { CompileContext } from '../../context.ts';
import { SqlError, type SqlType, type StoredValue } from '../../types.ts';
import type { Row } from './effects.ts';

const longestClustered = 900;
const longest = 1700;

function limitOf(index: IndexInfo): number {
  return index.clustered ? longestClustered : longest;
}

/** Most indexes can't hold an entry that is too long, so their rows need no look. */
function mayPass(table: TableInfo, index: IndexInfo): boolean {
  const bytes = index.columns.map(({ column }) => bytesOf(columnById(table, column).type));
  return index.filterText === null && bytes.reduce((sum, each) => sum + each, 0) > limitOf(index);
}

const wideIndexes = new WeakMap<TableInfo, IndexInfo[]>();

export function indexesToMeasure(table: TableInfo): IndexInfo[] {
  let wide = wideIndexes.get(table);
  if (!wide) wideIndexes.set(table, (wide = table.indexes.filter((index) => mayPass(table, index))));
  return wide;
}

export function refuseLongEntries(table: TableInfo, row: Row): void {
  for (const index of indexesToMeasure(table)) {
    const bytes = index.columns.reduce((sum, { column }) => {
      const at = table.columns.findIndex((each) => each.id === column);
      return sum + bytesIn(row[at]!, table.columns[at]!.type);
    }, 0);
    refuseLength(bytes, index);
  }
}

/** Only texts take less than their longest value; a NULL of another type takes its full place. */
function bytesIn(value: StoredValue, type: SqlType): number {
  if (!isText(type)) return bytesOf(type);
  return value === null ? 0 : (value as string).length * 2;
}

/** The rows that are there when an index is made. */
export function refuseLongStoredEntries(table: TableInfo, index: IndexInfo, context: CompileContext): void {
  if (!mayPass(table, index)) return;
  const parts = index.columns.map(({ column }) => {
    const { name, type } = columnById(table, column);
    return isText(type) ? `ifnull(2 * ${unitsSql(quote(name))}, 0)` : String(bytesOf(type));
  });
  const [bytes] = context.database.sqlite
    .prepare(`select max(${parts.join(' + ')}) from ${tableSql(table, context)}`)
    .raw()
    .get() as [number | null];
  refuseLength(bytes ?? 0, index);
}

function refuseLength(bytes: number, index: IndexInfo): void {
  if (bytes <= limitOf(index)) return;
  const kind = index.clustered ? 'clustered' : 'nonclustered';
  throw new SqlError(
    1946,
    `Operation failed. The index entry of length ${bytes} bytes for the index '${index.name}' exceeds the maximum length of ${limitOf(index)} bytes for ${kind} indexes.`,
  );
}
