/** ALTER COLUMN: the rows must fit the new type; whatever holds the column fast refuses the change. */
import { findColumn, keyColumn, quote, type ColumnInfo, type TableInfo } from '../../check/catalogue.ts';
import { tableSql } from '../../check/names.ts';
import { isWhole, sameType } from '../../values/types.ts';
import type { ExecutionContext } from '../../context.ts';
import type { AlterTableAction } from '../../tree/nodes.ts';
import { SqlError } from '../../types.ts';
import { bindings } from '../bindings.ts';
import { convertSql } from '../../values/sql.ts';
import { replaceColumn } from './definition.ts';
import { dependentsOf, refuseDependents } from './dependents.ts';
import { keepTable } from './indexes.ts';
import { addKeyColumn, columnSql, dropKeyColumn } from './physical.ts';

type Action = Extract<AlterTableAction, { kind: 'alter-column' }>;

/**
 * Everything that can refuse the change by rule runs first, then the rows are rewritten, and the
 * catalogue entry is replaced last, so an error thrown on the way leaves the stored record of the
 * table as it was.
 */
export function alterColumn(table: TableInfo, action: Action, context: ExecutionContext): void {
  const column = findColumn(table, action.name);
  if (!column) {
    throw new SqlError(
      4924,
      `ALTER TABLE ALTER COLUMN failed because column '${action.name}' does not exist in table '${table.name}'.`,
    );
  }
  // With neither NULL nor NOT NULL written, the column becomes nullable unless it is an identity.
  // An INT NOT NULL column altered to a bare BIGINT therefore loses its NOT NULL.
  const next = { ...column, type: action.type, nullable: action.nullable ?? !column.identity };
  const grows = isLonger(next, column);
  // Growing to MAX needs no rewrite, but it faces the full list of dependents, since withIndex
  // refuses MAX columns as index keys. From 50 to 100 both flags are true; from 50 to MAX only
  // `grows` is.
  const onlyGrows = grows && !('length' in next.type && next.type.length === 'max');
  const dependents = dependentsOf(table, column, context, onlyGrows);
  // A default stands in the way only when the type's name changes, so NUMERIC may get another
  // scale with its default in place.
  if (column.default && column.type.name !== next.type.name) {
    dependents.push(`The object '${column.default.name}'`);
  }
  refuseDependents('ALTER COLUMN', column, dependents);

  const name = quote(column.name);
  const from = tableSql(table, context);
  // Rows need a look only when the column stops taking NULL; one offending row is enough to
  // refuse.
  if (!next.nullable && column.nullable) {
    if (context.database.sqlite.prepare(`select 1 from ${from} where ${name} is null limit 1`).get()) {
      throw new SqlError(
        515,
        `Cannot insert the value NULL into column '${column.name}', table '${table.database}.${table.schema}.${table.name}'; column does not allow nulls. UPDATE fails.`,
      );
    }
  }
  // The old key column is dropped by the old record before the values change, and the new one is
  // added by the new record once they are converted.
  const changesKey = keyColumn(table, column) !== keyColumn(table, next);
  if (changesKey) dropKeyColumn(table, column, context);
  // A change of nullability alone, or a longer text, leaves the stored values as they are.
  if (!grows && !sameType(column.type, next.type)) {
    const value = convertSql(name, column.type, next.type, {
      storing: { table: table.name, column: column.name },
    });
    rewriteColumn(from, column, next, value, context);
  }
  if (changesKey) addKeyColumn(table, next, context);
  keepTable(replaceColumn(table, next), context);
}

/** A column that becomes or ceases to be a whole number is declared otherwise, so it is made anew. */
function rewriteColumn(
  table: string,
  before: ColumnInfo,
  next: ColumnInfo,
  value: string,
  context: ExecutionContext,
): void {
  const { sqlite } = context.database;
  const name = quote(before.name);
  const fresh = { ...next, name: `${next.name} anew` };
  const isFresh = isWhole(before.type) !== isWhole(next.type);
  const target = isFresh ? quote(fresh.name) : name;
  if (isFresh) sqlite.exec(`alter table ${table} add column ${columnSql(fresh)}`);
  // NULL rows are skipped, so the conversion works on real values alone.
  sqlite.prepare(`update ${table} set ${target} = ${value} where ${name} is not null`).run(bindings(context));
  if (!isFresh) return;
  // The old column has to go before the rename, as two columns of a table can't share a name.
  sqlite.exec(`alter table ${table} drop column ${name}`);
  sqlite.exec(`alter table ${table} rename column ${target} to ${name}`);
}

/** A longer NVARCHAR is the one change that indexes, UNIQUE and CHECK put up with. */
function isLonger(next: ColumnInfo, before: ColumnInfo): boolean {
  if (next.type.name !== 'nvarchar' || before.type.name !== 'nvarchar') return false;
  // Growth that also changes nullability counts as an ordinary change and meets every dependent.
  if (next.nullable !== before.nullable) return false;
  if (next.type.length === 'max') return true;
  // An equal length passes as well, while a step down from MAX to any number does not.
  return before.type.length !== 'max' && next.type.length >= before.type.length;
}
