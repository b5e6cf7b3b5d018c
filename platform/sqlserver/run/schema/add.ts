/** ALTER TABLE … ADD: columns with what they bring to old rows, and constraints that these must satisfy. */
import { findColumn, quote, type ColumnInfo, type TableInfo } from '../../check/catalogue.ts';
import { convertTo } from '../../check/conversion.ts';
import { checkExpression } from '../../check/expression.ts';
import { databaseOf, tableSql } from '../../check/names.ts';
import { newScope } from '../../check/query.ts';
import type { ExecutionContext } from '../../context.ts';
import type { AlterTableAction, ColumnDefinition } from '../../tree/nodes.ts';
import { SqlError, type StoredValue } from '../../types.ts';
import { bindings } from '../bindings.ts';
import { noteIdentity, writeCounters } from '../counters.ts';
import { textSql } from '../../values/sql.ts';
import { withColumn, withConstraint } from './definition.ts';
import { keepTable } from './indexes.ts';
import { addKeyColumn, columnSql, createIndex, hasRows } from './physical.ts';
import { verifyConstraint } from './verify.ts';

type Action = Extract<AlterTableAction, { kind: 'add' }>;

/**
 * Columns come first, so that constraints of the same statement can name them. Each step yields a
 * new description in `table`, which the next one builds on. The description is kept at the end,
 * once every column and constraint has gone through.
 */
export function addParts(before: TableInfo, action: Action, context: ExecutionContext): void {
  const names = databaseOf(before, context).catalogue;
  let table = before;
  for (const definition of action.columns) {
    table = withColumn(table, definition, names, context);
    addColumn(table, definition, context);
  }
  for (const constraint of [
    ...action.columns.flatMap((column) => column.constraints),
    ...action.constraints,
  ]) {
    const former = table;
    table = withConstraint(table, constraint, names, context);
    // New entries stand at the end of the lists, so the former length tells where they begin: with
    // two indexes before and three now, `slice(2)` gives the one to create.
    for (const index of table.indexes.slice(former.indexes.length)) createIndex(table, index, context);
    // Without `check` the constraint is added, but the rows already there aren't held against it.
    if (action.check) {
      for (const check of table.checks.slice(former.checks.length)) verifyConstraint(table, check, context);
      for (const key of table.foreignKeys.slice(former.foreignKeys.length))
        verifyConstraint(table, key, context);
    }
    // Comes after the constraint is part of `table`, since the value is taken from the column's
    // default there.
    if (constraint.kind === 'default' && constraint.withValues) {
      fillNulls(table, findColumn(table, constraint.column)!, context);
    }
  }
  keepTable(table, context);
  writeCounters(context, databaseOf(table, context));
}

/** Old rows get the default where the column takes no NULL, or where WITH VALUES asks for it. */
function addColumn(table: TableInfo, definition: ColumnDefinition, context: ExecutionContext): void {
  const { sqlite } = context.database;
  const column = findColumn(table, definition.name)!;
  // A column that takes NULL and has no WITH VALUES leaves the old rows at NULL, even if it has a
  // default.
  const filled = !column.nullable || definition.withValues;
  // Only a table with rows is refused; an empty one has nothing to fill. An identity column
  // passes, as its rows are numbered below.
  if (filled && !column.default && !column.identity && hasRows(table, context)) {
    throw new SqlError(
      4901,
      `ALTER TABLE only allows columns to be added that can contain nulls, or have a DEFAULT definition specified, or the column being added is an identity or timestamp column, or alternatively if none of the previous conditions are satisfied the table must be empty to allow addition of this column. Column '${column.name}' cannot be added to non-empty table '${table.name}' because it does not satisfy these conditions.`,
    );
  }
  // Computed once, so all old rows get the same value, even from a default that would differ from
  // call to call.
  const value = filled && column.default ? defaultValue(table, column, context) : null;
  const constant = value === null ? '' : ` default ${constantSql(value)}`;
  // SQLite gives a new column's default to the rows that exist, but takes only a constant when it
  // adds one. That is why the value is computed beforehand and written as a literal.
  sqlite.exec(`alter table ${tableSql(table, context)} add column ${columnSql(column)}${constant}`);
  addKeyColumn(table, column, context);
  // Needs the column in place, because the numbers are written by UPDATE.
  if (column.identity) numberRows(table, column, context);
}

/**
 * SQLite computes the default, after conversion to the column's type. Integers come back as
 * bigint, which lets `constantSql` tell them from floating-point numbers.
 */
function defaultValue(table: TableInfo, column: ColumnInfo, context: ExecutionContext): StoredValue {
  const value = checkExpression(column.default!.value, newScope(context));
  const { sql } = convertTo(value, column.type, { table: table.name, column: column.name });
  const row = context.database.sqlite.prepare(`select ${sql}`).raw().safeIntegers().get(bindings(context));
  return (row as StoredValue[])[0]!;
}

/**
 * The type of the value decides the literal: `5n` becomes `5`, and the bytes 1 and 255 become
 * `x'01ff'`.
 */
function constantSql(value: StoredValue): string {
  if (typeof value === 'bigint') return String(value);
  if (typeof value === 'number') return Number.isInteger(value) ? `${value}.0` : String(value);
  if (value instanceof Uint8Array) return `x'${Buffer.from(value).toString('hex')}'`;
  return value === null ? 'null' : textSql(value);
}

function numberRows(table: TableInfo, column: ColumnInfo, context: ExecutionContext): void {
  const { sqlite } = context.database;
  const { seed, increment } = column.identity!;
  const name = tableSql(table, context);
  const write = sqlite.prepare(`update ${name} set ${quote(column.name)} = ? where _rowid_ = ?`);
  let next = seed;
  // All addresses are read before the first update, so no open query runs over the table while it
  // is written. With seed 1 and increment 2 the rows get 1, 3, 5 in the order they are read.
  for (const [address] of sqlite.prepare(`select _rowid_ from ${name}`).raw().all() as [number][]) {
    write.run(next, address);
    // Noted for each number given, so that the counter knows the last one when `addParts` writes
    // the counters.
    noteIdentity(table, next, databaseOf(table, context).catalogue);
    next += increment;
  }
}

/**
 * The default is computed once before the update, and all rows with NULL get that value; others
 * keep theirs.
 */
function fillNulls(table: TableInfo, column: ColumnInfo, context: ExecutionContext): void {
  const name = quote(column.name);
  context.database.sqlite
    .prepare(`update ${tableSql(table, context)} set ${name} = ? where ${name} is null`)
    .run(defaultValue(table, column, context));
}
