/** Rows that break a foreign key or a check: before one is added or switched on again, and for DBCC CHECKCONSTRAINTS. */
import {
  columnById,
  quote,
  type CheckInfo,
  type ForeignKeyInfo,
  type TableInfo,
} from '../../check/catalogue.ts';
import { checkCondition } from '../../check/condition.ts';
import { databaseOf, tableSql } from '../../check/names.ts';
import type { CompileContext, ExecutionContext } from '../../context.ts';
import { SqlError, type StoredValue } from '../../types.ts';
import { bindings } from '../bindings.ts';
import { storedKey } from '../writing/keys.ts';
import { columnScope } from './definition.ts';

/** SQLite text that finds the rows of the table which refer to nothing. */
function orphansSql(table: TableInfo, key: ForeignKeyInfo, context: CompileContext): string {
  const target =
    key.targetId === table.id
      ? table
      : (databaseOf(table, context).catalogue.byId(key.targetId) as TableInfo);
  const columns = key.columns.map((id) => columnById(table, id));
  const keyOf = (alias: string, owner: TableInfo, id: number) => {
    return storedKey(owner, columnById(owner, id), `${alias}.`);
  };
  const same = key.columns.map(
    (id, at) => `${keyOf('parent', target, key.targetColumns[at]!)} = ${keyOf('child', table, id)}`,
  );
  const given = columns.map((column) => `child.${quote(column.name)} is not null`);
  return (
    `select child.* from ${tableSql(table, context)} as child where ${given.join(' and ')} ` +
    `and not exists (select 1 from ${tableSql(target, context)} as parent where ${same.join(' and ')})`
  );
}

function brokenSql(table: TableInfo, check: CheckInfo, context: CompileContext): string {
  const condition = checkCondition(check.condition, columnScope(table, context));
  return `select * from ${tableSql(table, context)} where not (${condition})`;
}

function hasRow(sql: string, context: ExecutionContext): boolean {
  return context.database.sqlite.prepare(`${sql} limit 1`).get(bindings(context)) !== undefined;
}

export function verifyConstraint(
  table: TableInfo,
  constraint: CheckInfo | ForeignKeyInfo,
  context: ExecutionContext,
): void {
  const isKey = 'targetId' in constraint;
  const sql = isKey ? orphansSql(table, constraint, context) : brokenSql(table, constraint, context);
  if (!hasRow(sql, context)) return;
  const database = databaseOf(table, context);
  const place = isKey ? ((database.catalogue.byId(constraint.targetId) as TableInfo | null) ?? table) : table;
  const column =
    isKey && constraint.targetColumns.length === 1
      ? `, column '${columnById(place, constraint.targetColumns[0]!).name}'`
      : '';
  const kind = !isKey ? 'CHECK' : place.id === table.id ? 'FOREIGN KEY SAME TABLE' : 'FOREIGN KEY';
  throw new SqlError(
    547,
    `The ALTER TABLE statement conflicted with the ${kind} constraint "${constraint.name}". The conflict occurred in database "${database.name}", table "${place.schema}.${place.name}"${column}.`,
  );
}

/** What DBCC CHECKCONSTRAINTS reports: each broken constraint with the values of a row that breaks it. */
export function constraintViolations(
  tableName: string | null,
  context: ExecutionContext,
): { table: string; constraint: string; where: string }[] {
  const tables = context.database.catalogue
    .objects()
    .filter((object): object is TableInfo => object.kind === 'table')
    .filter((table) => tableName === null || table.name.toLowerCase() === tableName.toLowerCase());
  return tables.flatMap((table) =>
    [...table.foreignKeys, ...table.checks].flatMap((constraint) => {
      const isKey = 'targetId' in constraint;
      const sql = isKey ? orphansSql(table, constraint, context) : brokenSql(table, constraint, context);
      const columns = isKey ? constraint.columns.map((id) => columnById(table, id)) : table.columns;
      const rows = context.database.sqlite.prepare(sql).safeIntegers().all(bindings(context)) as Record<
        string,
        StoredValue
      >[];
      return rows.map((row) => ({
        table: `[${table.schema}].[${table.name}]`,
        constraint: `[${constraint.name}]`,
        where: columns
          .filter((column) => row[column.name] !== null)
          .map((column) => `[${column.name}] = '${String(row[column.name])}'`)
          .join(' AND '),
      }));
    }),
  );
}
