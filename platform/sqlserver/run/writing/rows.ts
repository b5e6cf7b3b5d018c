/**
 * Storing, changing and removing rows, as every writing statement does it: NOT NULL, checks, unique keys, foreign
 * keys and cascades. Rows hold the values of all columns in the table's order, already of the columns' types.
 */
import type Sqlite from 'better-sqlite3';
import {
  columnById,
  quote,
  type ColumnInfo,
  type ForeignKeyInfo,
  type TableInfo,
} from '../../check/catalogue.ts';
import { checkCondition } from '../../check/condition.ts';
import { databaseOf, tableSql } from '../../check/names.ts';
import type { CompileContext, ExecutionContext } from '../../context.ts';
import { SqlError, type StoredValue } from '../../types.ts';
import { bindings } from '../bindings.ts';
import { columnScope } from '../schema/definition.ts';
import { duplicateError, isDuplicate } from './duplicates.ts';
import { givenKey, storedKey } from './keys.ts';
import { tableStatement } from './statements.ts';

export type Row = StoredValue[];

export type Verb = 'INSERT' | 'UPDATE' | 'DELETE' | 'MERGE';

/** What one statement did to one table, for its triggers and OUTPUT. */
export interface Effect {
  table: TableInfo;
  event: 'insert' | 'update' | 'delete';
  inserted: Row[];
  deleted: Row[];
}

/** One running statement. Checks that must see its whole work wait in `atEnd`. */
export interface Writing {
  context: ExecutionContext;
  verb: Verb;
  effects: Effect[];
  atEnd: (() => void)[];
}

export interface RowChange {
  address: bigint;
  /** The whole row as it was, where triggers, OUTPUT or constraints need it. */
  old: Row | null;
  /** New values of the changed columns, in the order in which the caller names these. */
  values: StoredValue[];
}

export function startWriting(context: ExecutionContext, verb: Verb): Writing {
  return { context, verb, effects: [], atEnd: [] };
}

/** Ends the storing part of a statement; triggers come after it. */
export function finishWriting(writing: Writing): void {
  for (let next = writing.atEnd.shift(); next; next = writing.atEnd.shift()) next();
}

function noteChange(table: TableInfo, { context }: Writing): void {
  if (table.database !== 'tempdb') context.markChanged(databaseOf(table, context), table.name);
}

// ── inserting ────────────────────────────────────────────────────────────────────────────────────────────────

export function insertRows(table: TableInfo, rows: Row[], writing: Writing): void {
  const { context } = writing;
  const insert = tableStatement(table, 'insert', context, () => {
    const names = table.columns.map((column) => quote(column.name)).join(', ');
    return `insert into ${tableSql(table, context)} (${names}) values (${table.columns.map(() => '?').join(', ')})`;
  });
  noteChange(table, writing);
  for (const row of rows) {
    refuseNulls(table, table.columns, row, 'INSERT', writing);
    checkRow(table, row, writing);
    try {
      insert.run(row);
    } catch (error) {
      throw isDuplicate(error) ? duplicateError(error, table, valueIn(table, row)) : error;
    }
  }
  checkParents(table, table.foreignKeys, rows, writing);
  writing.effects.push({ table, event: 'insert', inserted: rows, deleted: [] });
}

function valueIn(table: TableInfo, row: Row): (column: number) => StoredValue {
  return (id) => row[table.columns.findIndex((column) => column.id === id)]!;
}

function refuseNulls(
  table: TableInfo,
  columns: ColumnInfo[],
  values: StoredValue[],
  verb: Verb,
  { context }: Writing,
): void {
  for (let at = 0; at < columns.length; at += 1) {
    if (values[at] !== null || columns[at]!.nullable) continue;
    const name =
      table.database === 'tempdb'
        ? table.name
        : `${databaseOf(table, context).name}.${table.schema}.${table.name}`;
    throw new SqlError(
      515,
      `Cannot insert the value NULL into column '${columns[at]!.name}', table '${name}'; column does not allow nulls. ${verb} fails.`,
    );
  }
}

const checkBinders = new WeakMap<Sqlite.Statement, ReturnType<typeof rowBinder>>();

/** All checks of a table in one SQLite statement that answers the place of the first one broken. */
function checkRow(table: TableInfo, row: Row, writing: Writing): void {
  if (table.checks.length === 0) return;
  const { context } = writing;
  const checks = table.checks.filter((check) => !check.disabled);
  if (checks.length === 0) return;
  const statement = tableStatement(table, 'check', context, () => {
    const scope = columnScope(table, context, (column) => `@$c${column.id}`);
    const branches = checks.map(
      (check, at) => `when not (${checkCondition(check.condition, scope)}) then ${at}`,
    );
    return `select case ${branches.join(' ')} end`;
  });
  let bind = checkBinders.get(statement);
  if (!bind) checkBinders.set(statement, (bind = rowBinder(statement.source, table, ['$c'])));
  const [broken] = statement.get(bind(context, [row])) as [bigint | null];
  if (broken === null) return;
  const check = checks[Number(broken)]!;
  throw new SqlError(
    547,
    `The ${writing.verb} statement conflicted with the CHECK constraint "${check.name}". ${place(table, [], context)}`,
  );
}

/**
 * Values for the named parameters of a text: those of rows, called by a prefix and the column's id, and those of the
 * batch where the text names any.
 */
export function rowBinder(
  sql: string,
  table: TableInfo,
  prefixes: string[],
): (context: ExecutionContext, rows: (Row | null | undefined)[]) => Record<string, StoredValue> {
  const named = new Set(sql.match(/(?<=@)\$[a-z]\d+\b/g));
  const used = prefixes.flatMap((prefix, row) =>
    table.columns.flatMap((column, at) => {
      const name = `${prefix}${column.id}`;
      return named.has(name) ? [{ name, row, at }] : [];
    }),
  );
  const namesOthers = /@(?!\$[a-z]\d+\b)/.test(sql);
  return (context, rows) => {
    const values = namesOthers ? bindings(context) : {};
    for (const { name, row, at } of used) values[name] = rows[row]?.[at] ?? null;
    return values;
  };
}

// ── foreign keys ─────────────────────────────────────────────────────────────────────────────────────────────

function place(table: TableInfo, columns: number[], context: ExecutionContext): string {
  const column = columns.length === 1 ? `, column '${columnById(table, columns[0]!).name}'` : '';
  const database = databaseOf(table, context).name;
  return `The conflict occurred in database "${database}", table "${table.schema}.${table.name}"${column}.`;
}

function match(table: TableInfo, columns: number[]): string {
  return columns
    .map((id) => columnById(table, id))
    .map((column) => `${storedKey(table, column)} = ${givenKey(column, '?')}`)
    .join(' and ');
}

/** Every value that refers to another table is there. */
function checkParents(table: TableInfo, keys: ForeignKeyInfo[], rows: Row[], writing: Writing): void {
  const { context } = writing;
  for (const key of keys) {
    if (key.disabled) continue;
    const target = databaseOf(table, context).catalogue.byId(key.targetId) as TableInfo;
    const places = key.columns.map((id) => table.columns.findIndex((column) => column.id === id));
    const lookup = tableStatement(
      table,
      `parent ${key.id}`,
      context,
      () => `select 1 from ${tableSql(target, context)} where ${match(target, key.targetColumns)}`,
    );
    let former: Row = [];
    for (const row of rows) {
      const values: StoredValue[] = places.map((at) => row[at]!);
      if (values.includes(null) || values.every((value, at) => value === former[at])) continue;
      if (!lookup.get(values)) {
        const kind = target.id === table.id ? 'FOREIGN KEY SAME TABLE' : 'FOREIGN KEY';
        throw new SqlError(
          547,
          `The ${writing.verb} statement conflicted with the ${kind} constraint "${key.name}". ${place(target, key.targetColumns, context)}`,
        );
      }
      former = values;
    }
  }
}

/** Above this number of keys one pass over the referring table is cheaper than a look-up for each. */
const fewKeys = 8;

/** Addresses of the rows of `child` that refer to one of the given keys. */
function childrenOf(
  child: TableInfo,
  key: ForeignKeyInfo,
  parents: StoredValue[][],
  context: ExecutionContext,
): bigint[] {
  const from = tableSql(child, context);
  if (parents.length <= fewKeys) {
    const lookup = tableStatement(
      child,
      `children ${key.id}`,
      context,
      () => `select _rowid_ from ${from} where ${match(child, key.columns)}`,
    );
    return parents.flatMap((values) => (lookup.all(values) as [bigint][]).map(([address]) => address));
  }
  const columns = key.columns.map((id) => columnById(child, id));
  const keys = columns.map((column) => storedKey(child, column));
  const given = tableStatement(
    child,
    `key ${key.id}`,
    context,
    () => `select ${columns.map((column) => givenKey(column, '?')).join(', ')}`,
  );
  const wanted = new Set(parents.map((values) => keyText(given.get(values) as StoredValue[])));
  const all = tableStatement(
    child,
    `all children ${key.id}`,
    context,
    () =>
      `select ${keys.join(', ')}, _rowid_ from ${from} where ${columns.map((column) => `${quote(column.name)} is not null`).join(' and ')}`,
  );
  return (all.all() as StoredValue[][])
    .filter((row) => wanted.has(keyText(row.slice(0, -1))))
    .map((row) => row[row.length - 1] as bigint);
}

function keyText(values: StoredValue[]): string {
  return values
    .map((value) => (value instanceof Uint8Array ? Buffer.from(value).toString('latin1') : String(value)))
    .join('\0');
}

function isReferredTo(table: TableInfo, columns: ColumnInfo[] | null, context: CompileContext): boolean {
  return referencesTo(table, columns, context).length > 0;
}

/** Enabled foreign keys to the table; with columns only those to one of them. */
function referencesTo(table: TableInfo, columns: ColumnInfo[] | null, context: CompileContext) {
  if (table.database === 'tempdb') return [];
  return databaseOf(table, context)
    .catalogue.referencesTo(table.id)
    .filter(
      ({ key }) =>
        !key.disabled && (!columns || columns.some((column) => key.targetColumns.includes(column.id))),
    );
}

function refuseChildren(
  table: TableInfo,
  child: TableInfo,
  key: ForeignKeyInfo,
  { context, verb }: Writing,
): never {
  const kind = child.id === table.id ? 'SAME TABLE REFERENCE' : 'REFERENCE';
  throw new SqlError(
    547,
    `The ${verb} statement conflicted with the ${kind} constraint "${key.name}". ${place(child, key.columns, context)}`,
  );
}

// ── deleting ─────────────────────────────────────────────────────────────────────────────────────────────────

/** Whether a deletion must know the whole rows that it removes. */
export function deletionReadsRows(table: TableInfo, context: CompileContext): boolean {
  return (
    table.triggers.some((trigger) => trigger.events.includes('delete')) || isReferredTo(table, null, context)
  );
}

export function deleteRows(
  table: TableInfo,
  rows: { address: bigint; old: Row | null }[],
  writing: Writing,
): void {
  const { context } = writing;
  const remove = tableStatement(
    table,
    'delete',
    context,
    () => `delete from ${tableSql(table, context)} where _rowid_ = ?`,
  );
  noteChange(table, writing);
  for (const row of rows) remove.run(row.address);
  const deleted = rows.flatMap(({ old }) => (old ? [old] : []));
  writing.effects.push({ table, event: 'delete', inserted: [], deleted });
  if (deleted.length === 0) return;

  for (const { table: child, key } of referencesTo(table, null, context)) {
    const parents = deleted
      .map((row) => key.targetColumns.map((column) => valueIn(table, row)(column)))
      .filter((values) => !values.includes(null));
    if (key.onDelete === 'no action') {
      writing.atEnd.push(() => {
        if (childrenOf(child, key, parents, context).length) refuseChildren(table, child, key, writing);
      });
      continue;
    }
    const addresses = childrenOf(child, key, parents, context);
    if (addresses.length === 0) continue;
    const children = addresses.map((address) => ({ address, old: readRow(child, address, context) }));
    if (key.onDelete === 'cascade') deleteRows(child, children, writing);
    else {
      const columns = key.columns.map((id) => columnById(child, id));
      const values = columns.map(() => null);
      updateRows(
        child,
        columns,
        children.map((row) => ({ ...row, values })),
        writing,
      );
    }
  }
}

function readRow(table: TableInfo, address: bigint, context: ExecutionContext): Row {
  const read = tableStatement(table, 'read', context, () => {
    const names = table.columns.map((column) => quote(column.name)).join(', ');
    return `select ${names} from ${tableSql(table, context)} where _rowid_ = ?`;
  });
  return read.get(address) as Row;
}

// ── updating ─────────────────────────────────────────────────────────────────────────────────────────────────

/** Whether an update of these columns must know the whole rows that it changes. */
export function updateReadsRows(table: TableInfo, columns: ColumnInfo[], context: CompileContext): boolean {
  return (
    table.triggers.some((trigger) => trigger.events.includes('update')) ||
    table.checks.some((check) => !check.disabled) ||
    keysOn(table, columns).length > 0 ||
    isReferredTo(table, columns, context)
  );
}

function keysOn(table: TableInfo, columns: ColumnInfo[]): ForeignKeyInfo[] {
  return table.foreignKeys.filter((key) => columns.some((column) => key.columns.includes(column.id)));
}

export function updateRows(
  table: TableInfo,
  columns: ColumnInfo[],
  changes: RowChange[],
  writing: Writing,
): void {
  const { context } = writing;
  noteChange(table, writing);
  const places = columns.map((column) => table.columns.indexOf(column));
  const inserted: Row[] = [];
  const deleted: Row[] = [];
  for (const { old, values } of changes) {
    refuseNulls(table, columns, values, 'UPDATE', writing);
    if (!old) continue;
    const next = [...old];
    places.forEach((place, at) => (next[place] = values[at]!));
    checkRow(table, next, writing);
    inserted.push(next);
    deleted.push(old);
  }
  writeChanges(table, columns, changes, context);
  checkParents(table, keysOn(table, columns), inserted, writing);
  for (const { table: child, key } of referencesTo(table, columns, context)) {
    const left = deleted
      .filter((old, at) =>
        key.targetColumns.some((id) => valueIn(table, old)(id) !== valueIn(table, inserted[at]!)(id)),
      )
      .map((old) => key.targetColumns.map((id) => valueIn(table, old)(id)));
    if (left.length) writing.atEnd.push(() => refuseOrphans(table, child, key, left, writing));
  }
  writing.effects.push({ table, event: 'update', inserted, deleted });
}

/** A key that another row has taken over since still serves those who refer to it. */
function refuseOrphans(
  table: TableInfo,
  child: TableInfo,
  key: ForeignKeyInfo,
  left: StoredValue[][],
  writing: Writing,
): void {
  const { context } = writing;
  const lookup = tableStatement(
    table,
    `still there ${key.id}`,
    context,
    () => `select 1 from ${tableSql(table, context)} where ${match(table, key.targetColumns)}`,
  );
  const gone = left.filter((values) => !lookup.get(values));
  if (childrenOf(child, key, gone, context).length) refuseChildren(table, child, key, writing);
}

function writeChanges(
  table: TableInfo,
  columns: ColumnInfo[],
  changes: RowChange[],
  context: ExecutionContext,
): void {
  const { sqlite } = context.database;
  const update = tableStatement(table, `update ${columns.map((column) => column.id).join()}`, context, () => {
    const set = columns.map((column) => `${quote(column.name)} = ?`).join(', ');
    return `update ${tableSql(table, context)} set ${set} where _rowid_ = ?`;
  });
  const isKey = table.indexes.some(
    (index) => index.unique && index.columns.some(({ column }) => columns.some((each) => each.id === column)),
  );
  if (!isKey || changes.length < 2) {
    for (const { address, values } of changes) {
      try {
        update.run(...values, address);
      } catch (error) {
        throw isDuplicate(error)
          ? duplicateError(error, table, changedValue(table, columns, values, address, context))
          : error;
      }
    }
    return;
  }
  // SQLite compares keys row by row, so that n + 1 meets the next row's n. SQL Server looks at the end only.
  sqlite.exec('savepoint keys');
  try {
    for (const { address, values } of changes) update.run(...values, address);
  } catch (error) {
    if (!isDuplicate(error)) throw error;
    sqlite.exec('rollback to keys');
    replaceRows(table, columns, changes, context);
  } finally {
    sqlite.exec('release keys');
  }
}

function changedValue(
  table: TableInfo,
  columns: ColumnInfo[],
  values: StoredValue[],
  address: bigint,
  context: ExecutionContext,
): (column: number) => StoredValue {
  return (id) => {
    const at = columns.findIndex((column) => column.id === id);
    return at >= 0 ? values[at]! : valueIn(table, readRow(table, address, context))(id);
  };
}

/** Takes all changed rows out and puts them back with their new values. */
function replaceRows(
  table: TableInfo,
  columns: ColumnInfo[],
  changes: RowChange[],
  context: ExecutionContext,
): void {
  const hasAddress = table.indexes.some((index) => index.rowAddress);
  const names = table.columns.map((column) => quote(column.name));
  const insert = tableStatement(
    table,
    'put back',
    context,
    () =>
      `insert into ${tableSql(table, context)} (${[...names, ...(hasAddress ? [] : ['_rowid_'])].join(', ')}) ` +
      `values (${[...names, ...(hasAddress ? [] : [''])].map(() => '?').join(', ')})`,
  );
  const remove = tableStatement(
    table,
    'delete',
    context,
    () => `delete from ${tableSql(table, context)} where _rowid_ = ?`,
  );
  const rows = changes.map(({ address, values }) => {
    const row = [...readRow(table, address, context)];
    columns.forEach((column, at) => (row[table.columns.indexOf(column)] = values[at]!));
    return { address, row };
  });
  for (const { address } of rows) remove.run(address);
  for (const { address, row } of rows) {
    try {
      insert.run(hasAddress ? row : [...row, address]);
    } catch (error) {
      throw isDuplicate(error) ? duplicateError(error, table, valueIn(table, row)) : error;
    }
  }
}
