/** ALTER TABLE: most changes touch the catalogue alone; rows are read or written only where they must fit. */
import {
  findColumn,
  keyColumn,
  quote,
  sameName,
  type ColumnInfo,
  type TableInfo,
} from '../../check/catalogue.ts';
import { convertTo } from '../../check/conversion.ts';
import { checkExpression } from '../../check/expression.ts';
import { databaseOf, tableSql } from '../../check/names.ts';
import { newScope } from '../../check/query.ts';
import { isWhole, sameType } from '../../check/types.ts';
import type { ExecutionContext } from '../../context.ts';
import type { AlterTableAction, ColumnDefinition, SchemaStatement } from '../../tree/nodes.ts';
import { someNode } from '../../tree/walk.ts';
import { SqlError, type StoredValue } from '../../types.ts';
import { bindings } from '../bindings.ts';
import { noteIdentity } from '../counters.ts';
import { convertSql } from '../functions/sql.ts';
import { checkInfo } from '../storage/records.ts';
import { replaceColumn, withColumn, withConstraint } from './definition.ts';
import { keepTable, requireTable } from './indexes.ts';
import { columnSql, keyColumnSql, createIndex, createTable, dropIndex, hasRows } from './physical.ts';
import { verifyConstraint } from './verify.ts';

type Action<Kind extends AlterTableAction['kind']> = Extract<AlterTableAction, { kind: Kind }>;

export function alterTable(
  statement: Extract<SchemaStatement, { kind: 'alter-table' }>,
  context: ExecutionContext,
): void {
  const table = requireTable(statement.name, context);
  const { action } = statement;
  switch (action.kind) {
    case 'add':
      return addParts(table, action, context);
    case 'alter-column':
      return alterColumn(table, action, context);
    case 'drop':
      return dropParts(table, action, context);
    case 'switch-constraints':
      return switchConstraints(table, action, context);
  }
}

// ── ADD ──────────────────────────────────────────────────────────────────────────────────────────────────────

function addParts(before: TableInfo, action: Action<'add'>, context: ExecutionContext): void {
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
    for (const index of table.indexes.slice(former.indexes.length)) createIndex(table, index, context);
    if (action.check) {
      for (const check of table.checks.slice(former.checks.length)) verifyConstraint(table, check, context);
      for (const key of table.foreignKeys.slice(former.foreignKeys.length)) {
        if (table.columns.length === before.columns.length || !isFresh(key.columns, before)) {
          verifyConstraint(table, key, context);
        }
      }
    }
    if (constraint.kind === 'default' && constraint.withValues) {
      fillNulls(table, findColumn(table, constraint.column)!, context);
    }
  }
  keepTable(table, context);
}

/** A key of columns that were added just now and hold NULL has nothing to compare. */
function isFresh(columns: number[], before: TableInfo): boolean {
  return columns.every((id) => !before.columns.some((column) => column.id === id));
}

/** Old rows get the default where the column takes no NULL, or where WITH VALUES asks for it. */
function addColumn(table: TableInfo, definition: ColumnDefinition, context: ExecutionContext): void {
  const { sqlite } = context.database;
  const column = findColumn(table, definition.name)!;
  const filled = !column.nullable || definition.withValues;
  if (filled && !column.default && !column.identity && hasRows(table, context)) {
    throw new SqlError(
      4901,
      `ALTER TABLE only allows columns to be added that can contain nulls, or have a DEFAULT definition specified, or the column being added is an identity or timestamp column, or alternatively if none of the previous conditions are satisfied the table must be empty to allow addition of this column. Column '${column.name}' cannot be added to non-empty table '${table.name}' because it does not satisfy these conditions.`,
    );
  }
  const value = filled && column.default ? defaultValue(table, column, context) : null;
  const constant = value === null ? '' : ` default ${constantSql(value)}`;
  sqlite.exec(`alter table ${tableSql(table, context)} add column ${columnSql(column)}${constant}`);
  addKeyColumn(table, column, context);
  if (column.identity) numberRows(table, column, context);
}

function addKeyColumn(table: TableInfo, column: ColumnInfo, context: ExecutionContext): void {
  const key = keyColumnSql(table, column);
  if (key) context.database.sqlite.exec(`alter table ${tableSql(table, context)} add column ${key}`);
}

function dropKeyColumn(table: TableInfo, column: ColumnInfo, context: ExecutionContext): void {
  const key = keyColumn(table, column);
  if (key) context.database.sqlite.exec(`alter table ${tableSql(table, context)} drop column ${quote(key)}`);
}

function defaultValue(table: TableInfo, column: ColumnInfo, context: ExecutionContext): StoredValue {
  const value = checkExpression(column.default!.value, newScope(context));
  const { sql } = convertTo(value, column.type, { table: table.name, column: column.name });
  const row = context.database.sqlite.prepare(`select ${sql}`).raw().safeIntegers().get(bindings(context));
  return (row as StoredValue[])[0]!;
}

function constantSql(value: StoredValue): string {
  if (typeof value === 'bigint') return String(value);
  if (typeof value === 'number') return Number.isInteger(value) ? `${value}.0` : String(value);
  if (value instanceof Uint8Array) return `x'${Buffer.from(value).toString('hex')}'`;
  return value === null ? 'null' : `'${value.replaceAll("'", "''")}'`;
}

function numberRows(table: TableInfo, column: ColumnInfo, context: ExecutionContext): void {
  const { sqlite } = context.database;
  const { seed, increment } = column.identity!;
  const name = tableSql(table, context);
  const write = sqlite.prepare(`update ${name} set ${quote(column.name)} = ? where _rowid_ = ?`);
  let next = seed;
  for (const [address] of sqlite.prepare(`select _rowid_ from ${name}`).raw().all() as [number][]) {
    write.run(next, address);
    noteIdentity(table, next, databaseOf(table, context).catalogue);
    next += increment;
  }
}

function fillNulls(table: TableInfo, column: ColumnInfo, context: ExecutionContext): void {
  const name = quote(column.name);
  context.database.sqlite
    .prepare(`update ${tableSql(table, context)} set ${name} = ? where ${name} is null`)
    .run(defaultValue(table, column, context));
}

// ── ALTER COLUMN ─────────────────────────────────────────────────────────────────────────────────────────────

function alterColumn(table: TableInfo, action: Action<'alter-column'>, context: ExecutionContext): void {
  const column = findColumn(table, action.name);
  if (!column) {
    throw new SqlError(
      4924,
      `ALTER TABLE ALTER COLUMN failed because column '${action.name}' does not exist in table '${table.name}'.`,
    );
  }
  const next = { ...column, type: action.type, nullable: action.nullable ?? !column.identity };
  const grows = isLonger(next, column);
  const dependents = dependentsOf(table, column, context);
  if (column.default && column.type.name !== next.type.name) {
    dependents.push(`The object '${column.default.name}'`);
  }
  const isKept = grows && !('length' in next.type && next.type.length === 'max');
  if (!isKept) refuseDependents('ALTER COLUMN', column, dependents);

  const name = quote(column.name);
  const from = tableSql(table, context);
  if (!next.nullable && column.nullable) {
    if (context.database.sqlite.prepare(`select 1 from ${from} where ${name} is null limit 1`).get()) {
      throw new SqlError(
        515,
        `Cannot insert the value NULL into column '${column.name}', table '${table.database}.${table.schema}.${table.name}'; column does not allow nulls. UPDATE fails.`,
      );
    }
  }
  const changesKey = keyColumn(table, column) !== keyColumn(table, next);
  if (changesKey) dropKeyColumn(table, column, context);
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
  sqlite.prepare(`update ${table} set ${target} = ${value} where ${name} is not null`).run(bindings(context));
  if (!isFresh) return;
  sqlite.exec(`alter table ${table} drop column ${name}`);
  sqlite.exec(`alter table ${table} rename column ${target} to ${name}`);
}

/** A longer NVARCHAR is the one change that keys, indexes and checks put up with. */
function isLonger(next: ColumnInfo, before: ColumnInfo): boolean {
  if (next.type.name !== 'nvarchar' || before.type.name !== 'nvarchar') return false;
  if (next.nullable !== before.nullable) return false;
  if (next.type.length === 'max') return true;
  return before.type.length !== 'max' && next.type.length >= before.type.length;
}

/** Keys, indexes and checks that hold a column fast, as the messages name them. */
function dependentsOf(table: TableInfo, column: ColumnInfo, context: ExecutionContext): string[] {
  const holds = (columns: number[]) => columns.includes(column.id);
  const references =
    table.database === 'tempdb' ? [] : databaseOf(table, context).catalogue.referencesTo(table.id);
  return [
    ...table.indexes
      .filter(
        (index) =>
          holds([...index.columns.map((each) => each.column), ...index.include]) ||
          mentions(index.filter, column),
      )
      .map((index) => `The ${index.constraintId ? 'object' : 'index'} '${index.name}'`),
    ...table.checks
      .filter((check) => mentions(check.condition, column))
      .map((check) => `The object '${check.name}'`),
    ...table.foreignKeys.filter((key) => holds(key.columns)).map((key) => `The object '${key.name}'`),
    ...references.filter(({ key }) => holds(key.targetColumns)).map(({ key }) => `The object '${key.name}'`),
  ];
}

export function mentions(tree: unknown, column: ColumnInfo): boolean {
  return someNode(tree, (node) => {
    const { path } = node as { path?: string[] };
    return node.kind === 'column' && sameName(path!.at(-1)!, column.name);
  });
}

function refuseDependents(action: string, column: ColumnInfo, dependents: string[]): void {
  if (dependents.length === 0) return;
  throw new SqlError(
    4922,
    `ALTER TABLE ${action} ${column.name} failed because one or more objects access this column.`,
    16,
    dependents.map((each) => new SqlError(5074, `${each} is dependent on column '${column.name}'.`)),
  );
}

// ── DROP ─────────────────────────────────────────────────────────────────────────────────────────────────────

function dropParts(before: TableInfo, action: Action<'drop'>, context: ExecutionContext): void {
  let table = before;
  for (const item of action.items) {
    table = item.kind === 'column' ? dropColumn(table, item, context) : dropConstraint(table, item, context);
  }
  keepTable(table, context);
}

type Dropped = Action<'drop'>['items'][number];

function dropColumn(table: TableInfo, item: Dropped, context: ExecutionContext): TableInfo {
  const column = findColumn(table, item.name);
  if (!column) {
    if (item.ifExists) return table;
    throw new SqlError(
      4924,
      `ALTER TABLE DROP COLUMN failed because column '${item.name}' does not exist in table '${table.name}'.`,
    );
  }
  const dependents = dependentsOf(table, column, context);
  if (column.default) dependents.push(`The object '${column.default.name}'`);
  refuseDependents('DROP COLUMN', column, dependents);
  if (table.columns.length === 1) {
    throw new SqlError(
      4923,
      `ALTER TABLE DROP COLUMN failed because '${column.name}' is the only data column in table '${table.name}'. A table must have at least one data column.`,
    );
  }
  dropKeyColumn(table, column, context);
  context.database.sqlite.exec(`alter table ${tableSql(table, context)} drop column ${quote(column.name)}`);
  return { ...table, columns: table.columns.filter((each) => each !== column) };
}

function dropConstraint(table: TableInfo, item: Dropped, context: ExecutionContext): TableInfo {
  const isIt = (each: { name: string }) => sameName(each.name, item.name);
  const index = table.indexes.find((each) => each.constraintId !== 0 && isIt(each));
  if (index) {
    const reference = databaseOf(table, context)
      .catalogue.referencesTo(table.id)
      .find(({ key }) =>
        sameColumns(
          key.targetColumns,
          index.columns.map((each) => each.column),
        ),
      );
    if (reference) {
      throw new SqlError(3727, 'Could not drop constraint. See previous errors.', 16, [
        new SqlError(
          3725,
          `The constraint '${index.name}' is being referenced by table '${reference.table.name}', foreign key constraint '${reference.key.name}'.`,
        ),
      ]);
    }
    const changed = { ...table, indexes: table.indexes.filter((each) => each !== index) };
    if (index.rowAddress) freeAddress(changed, context);
    else dropIndex(table, index, context);
    return changed;
  }
  const check = table.checks.find(isIt);
  if (check) return { ...table, checks: table.checks.filter((each) => each !== check) };
  const key = table.foreignKeys.find(isIt);
  if (key) return { ...table, foreignKeys: table.foreignKeys.filter((each) => each !== key) };
  const column = table.columns.find((each) => each.default && isIt(each.default));
  if (column) return replaceColumn(table, { ...column, default: null });
  if (item.ifExists) return table;
  throw new SqlError(3727, 'Could not drop constraint. See previous errors.', 16, [
    new SqlError(3728, `'${item.name}' is not a constraint.`),
  ]);
}

function sameColumns(a: number[], b: number[]): boolean {
  return a.length === b.length && a.every((column) => b.includes(column));
}

/** SQLite keeps its row address unique for good, so a table whose key goes is written anew without one. */
function freeAddress(table: TableInfo, context: ExecutionContext): void {
  const { sqlite } = context.database;
  const former = { ...table, storedAs: `${table.storedAs} before` };
  for (const index of table.indexes) dropIndex(table, index, context);
  sqlite.exec(`alter table ${tableSql(table, context)} rename to ${quote(former.storedAs)}`);
  createTable(table, context);
  const names = table.columns.map((column) => quote(column.name)).join(', ');
  sqlite.exec(
    `insert into ${tableSql(table, context)} (${names}) select ${names} from ${tableSql(former, context)}`,
  );
  sqlite.exec(`drop table ${tableSql(former, context)}`);
}

// ── CHECK and NOCHECK CONSTRAINT ─────────────────────────────────────────────────────────────────────────────

function switchConstraints(
  table: TableInfo,
  action: Action<'switch-constraints'>,
  context: ExecutionContext,
): void {
  const { names } = action;
  if (names !== 'all') {
    for (const name of names) {
      if ([...table.checks, ...table.foreignKeys].some((each) => sameName(each.name, name))) continue;
      throw new SqlError(4917, `Constraint '${name}' does not exist.`);
    }
  }
  const isNamed = (each: { name: string }) =>
    names === 'all' || names.some((name) => sameName(name, each.name));
  if (action.on && action.validate) {
    for (const constraint of [...table.checks, ...table.foreignKeys]) {
      if (isNamed(constraint)) verifyConstraint(table, constraint, context);
    }
  }
  const checks = table.checks.map((check) =>
    isNamed(check) ? checkInfo(check.id, check.name, check.text, !action.on) : check,
  );
  const foreignKeys = table.foreignKeys.map((key) => (isNamed(key) ? { ...key, disabled: !action.on } : key));
  keepTable({ ...table, checks, foreignKeys }, context);
}
