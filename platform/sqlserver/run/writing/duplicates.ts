/** SQLite's refusals of a second equal key, told as SQL Server tells them. */
import { columnById, keyColumn, quote, type IndexInfo, type TableInfo } from '../../check/catalogue.ts';
import { tableSql } from '../../check/names.ts';
import type { CompileContext } from '../../context.ts';
import { SqlError, type SqlType, type StoredValue } from '../../types.ts';
import { decimalText } from '../../values/decimals.ts';
import { storedKey } from './keys.ts';

/**
 * Turns SQLite's constraint errors into SQL Server's messages about duplicate keys. A caller first
 * asks whether an error is such a refusal, then has it translated: the index is found from the
 * message text, and its key values are written out from the refused row. For an index made over
 * rows already stored there is no refused row, so a query looks for a repeated key instead. Both
 * ways share one formatting of values.
 */
const codes = ['SQLITE_CONSTRAINT_UNIQUE', 'SQLITE_CONSTRAINT_PRIMARYKEY', 'SQLITE_CONSTRAINT_ROWID'];

export function isDuplicate(error: unknown): error is Error {
  return error instanceof Error && 'code' in error && codes.includes(String(error.code));
}

/** SQLite names the index, or the columns where they are all that the index holds. */
function violatedIndex(message: string, table: TableInfo): IndexInfo | undefined {
  // From "index 'ix 5 2'" the second number, 2, is taken as the index id within this table.
  const named = /index 'ix (\d+) (\d+)/.exec(message);
  if (named) return table.indexes.find((index) => index.id === Number(named[2]));
  // Without an index name the text after the first colon lists table and column pairs. It must
  // equal the index's own list in full, with the columns in index order.
  const columns = message.slice(message.indexOf(': ') + 2);
  return table.indexes.find(
    (index) =>
      index.unique &&
      index.columns
        .map(({ column }) => columnById(table, column))
        .map((column) => `${table.storedAs}.${keyColumn(table, column) ?? column.name}`)
        .join(', ') === columns,
  );
}

/** `valueOf` gives the refused row's value of a column. */
export function duplicateError(
  error: Error,
  table: TableInfo,
  valueOf: (column: number) => StoredValue,
): Error {
  const index = violatedIndex(error.message, table);
  // An error that fits no index of this table is handed back unchanged, so the caller always gets
  // something to throw.
  if (!index) return error;
  const values = index.columns
    .map(({ column }) => valueText(valueOf(column), columnById(table, column).type))
    .join(', ');
  const object = `${table.schema}.${table.name}`;
  const end = `The duplicate key value is (${values}).`;
  // Only an index that belongs to a constraint is reported as a violated constraint; a plain
  // unique index has its own number and wording.
  if (!index.constraintId) {
    return new SqlError(
      2601,
      `Cannot insert duplicate key row in object '${object}' with unique index '${index.name}'. ${end}`,
      14,
    );
  }
  const kind = index.kind === 'primary-key' ? 'PRIMARY KEY' : 'UNIQUE KEY';
  return new SqlError(
    2627,
    `Violation of ${kind} constraint '${index.name}'. Cannot insert duplicate key in object '${object}'. ${end}`,
    14,
  );
}

/** The first key that occurs twice in a table: what a new unique index stumbled over. */
export function duplicateValues(table: TableInfo, index: IndexInfo, context: CompileContext): string {
  const columns = index.columns.map(({ column }) => columnById(table, column));
  // Groups by the stored keys, since these decide equality, but selects the columns themselves so
  // that the message shows real values. Integers are read as bigint, which keeps large ones exact.
  const row = context.database.sqlite
    .prepare(
      `select ${columns.map((column) => quote(column.name)).join(', ')} from ${tableSql(table, context)} ` +
        `group by ${columns.map((column) => storedKey(table, column)).join(', ')} ` +
        'having count(*) > 1 limit 1',
    )
    .raw()
    .safeIntegers()
    .get() as StoredValue[] | undefined;
  return `(${(row ?? []).map((value, position) => valueText(value, columns[position]!.type)).join(', ')})`;
}

function valueText(value: StoredValue, type: SqlType): string {
  if (value === null) return '<NULL>';
  // Bytes 10 and 255 come out as 0x0aff.
  if (value instanceof Uint8Array) return `0x${Buffer.from(value).toString('hex')}`;
  return type.name === 'numeric' ? decimalText(BigInt(value), type.scale) : String(value);
}
