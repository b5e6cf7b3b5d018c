/** The SQLite tables and indexes behind the records of the catalogue. */
import {
  columnById,
  keyColumn,
  quote,
  type ColumnInfo,
  type IndexInfo,
  type TableInfo,
} from '../../check/catalogue.ts';
import { checkCondition } from '../../check/condition.ts';
import { schemaSql, tableSql } from '../../check/names.ts';
import { isWhole } from '../../values/types.ts';
import type { CompileContext, ExecutionContext } from '../../context.ts';
import { SqlError } from '../../types.ts';
import { keySql } from '../../values/sql.ts';
import { duplicateValues, isDuplicate } from '../writing/duplicates.ts';
import { refuseLongStoredEntries } from '../writing/index-entries.ts';
import { storedKey } from '../writing/keys.ts';
import { columnScope } from './definition.ts';
import { refusal } from './refusal.ts';

/**
 * SQLite looks a column up in its index only when both sides of `=` are declared alike, and the address of a row
 * counts as a whole number: so all columns of whole numbers are declared as such, the others not at all.
 */
export function columnSql(column: ColumnInfo): string {
  return quote(column.name) + (isWhole(column.type) ? ' integer' : '');
}

/** The definition of a text's hidden key column, if it has one. */
function keyColumnSql(table: TableInfo, column: ColumnInfo): string | null {
  const key = keyColumn(table, column);
  return key && `${quote(key)} as (${keySql(quote(column.name), column.type)})`;
}

export function createTable(table: TableInfo, context: CompileContext): void {
  const address = table.indexes.find((index) => index.rowAddress)?.columns[0]!.column;
  const columns = table.columns.map(
    (column) => columnSql(column) + (column.id === address ? ' primary key' : ''),
  );
  const keys = table.columns.flatMap((column) => keyColumnSql(table, column) ?? []);
  const parts = [...columns, ...keys].join(', ');
  context.database.sqlite.exec(`create table ${tableSql(table, context)} (${parts})`);
  for (const index of table.indexes) createIndex(table, index, context);
}

/** Index names are free for every table on a real server, and so that a renamed one needs nothing here. */
function indexName(table: TableInfo, index: IndexInfo): string {
  return `ix ${table.id} ${index.id}`;
}

/**
 * SQLite lets any number of NULLs into a unique index, SQL Server one. So the rows that hold a NULL in a unique key
 * have a second index of their own, in which NULL is a value like others; look-ups use the first.
 */
export function createIndex(table: TableInfo, index: IndexInfo, context: CompileContext): void {
  if (index.rowAddress) return;
  const keys = index.columns.map(({ column, descending }) => ({
    column: columnById(table, column),
    descending,
  }));
  const filter = index.filter ? checkCondition(index.filter, columnScope(table, context)) : null;
  const create = (suffix: string, parts: string[], where: string | null) => {
    const schema = schemaSql(table, context);
    const unique = index.unique ? 'unique ' : '';
    context.database.sqlite.exec(
      `create ${unique}index ${schema}.${quote(indexName(table, index) + suffix)} ` +
        `on ${quote(table.storedAs)} (${parts.join(', ')})${where ? ` where ${where}` : ''}`,
    );
  };
  refuseLongStoredEntries(table, index, context);
  const ordered = keys.map(
    ({ column, descending }) => storedKey(table, column) + (descending ? ' desc' : ''),
  );
  const nullable = keys.map(({ column }) => column).filter((column) => column.nullable);
  try {
    create('', ordered, filter);
    if (index.unique && nullable.length) {
      const withNull = nullable.map((column) => `${quote(column.name)} is null`).join(' or ');
      create(
        ' null',
        keys.map(({ column }) =>
          column.nullable
            ? `ifnull(${storedKey(table, column)}, ${noValue(column)})`
            : storedKey(table, column),
        ),
        filter ? `(${filter}) and (${withNull})` : withNull,
      );
    }
  } catch (error) {
    if (!isDuplicate(error)) throw error;
    const message = `The CREATE UNIQUE INDEX statement terminated because a duplicate key was found for the object name '${table.schema}.${table.name}' and the index name '${index.name}'. The duplicate key value is ${duplicateValues(table, index, context)}.`;
    throw index.constraintId ? refusal(1505, message) : new SqlError(1505, message);
  }
}

/** Stands for NULL among the keys of a column: of a storage class that its values never have. */
function noValue(column: ColumnInfo): string {
  return 'length' in column.type ? '0' : "x''";
}

export function dropIndex(table: TableInfo, index: IndexInfo, context: CompileContext): void {
  const schema = schemaSql(table, context);
  for (const suffix of ['', ' null']) {
    context.database.sqlite.exec(`drop index if exists ${schema}.${quote(indexName(table, index) + suffix)}`);
  }
}

export function hasRows(table: TableInfo, context: CompileContext): boolean {
  return (
    context.database.sqlite.prepare(`select 1 from ${tableSql(table, context)} limit 1`).get() !== undefined
  );
}

export function addKeyColumn(table: TableInfo, column: ColumnInfo, context: ExecutionContext): void {
  const key = keyColumnSql(table, column);
  if (key) context.database.sqlite.exec(`alter table ${tableSql(table, context)} add column ${key}`);
}

export function dropKeyColumn(table: TableInfo, column: ColumnInfo, context: ExecutionContext): void {
  const key = keyColumn(table, column);
  if (key) context.database.sqlite.exec(`alter table ${tableSql(table, context)} drop column ${quote(key)}`);
}
