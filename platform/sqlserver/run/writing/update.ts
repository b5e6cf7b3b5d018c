/** UPDATE and DELETE: the rows are read with their new values first, then written, so no row sees another's change. */
import { quote, sameName, type ColumnInfo, type TableInfo } from '../../check/catalogue.ts';
import { checkCondition } from '../../check/condition.ts';
import { convertTo } from '../../check/conversion.ts';
import { checkExpression } from '../../check/expression.ts';
import { findObject, missingObject, tableSql } from '../../check/names.ts';
import { addCommonTables, newScope } from '../../check/query.ts';
import {
  missingColumn,
  unboundPath,
  type Scope,
  type ScopeColumn,
  type ScopeTable,
} from '../../check/scope.ts';
import { checkSources } from '../../check/sources.ts';
import type { CompileContext, Plan } from '../../context.ts';
import type { Assignment, Delete, Source, Update } from '../../tree/nodes.ts';
import { SqlError, type StoredValue } from '../../types.ts';
import { assertWritable } from './options.ts';
import { defaultSql, namedTwice } from './new-rows.ts';
import { planOutput } from './output.ts';
import { reader } from '../reader.ts';
import { finishWriting, startWriting, type Row } from './effects.ts';
import { deleteAllRows, deleteRows, deletionReadsRows, updateReadsRows, updateRows } from './rows.ts';
import { endStatement, refuseImages } from './statement.ts';

interface Target {
  scope: Scope;
  /** What stands behind FROM. */
  from: string;
  named: ScopeTable;
  table: TableInfo;
  /** SQLite text of the row's address. */
  row: string;
}

function findTarget(statement: Update | Delete, context: CompileContext): Target {
  const scope = addCommonTables(statement.with, newScope(context, { writable: true }));
  const { target, at } = statement;
  const itself: Source = { kind: 'table', at, name: target, alias: null, hints: [] };
  let from = checkSources(statement.from.length ? statement.from : [itself], scope);
  let named = statement.from.length ? sourceNamed(statement, scope, context) : scope.tables[0]!;
  if (!named) {
    // A table that FROM doesn't list stands beside the others.
    const alone: Scope = { ...scope, tables: [] };
    // `alone` has a list of its own, so the target is its first entry; only then does it go into
    // the list of the scope, where WHERE and SET can find it. The join has no condition: WHERE
    // alone narrows the pairs, and `eachOnce` drops the repeats.
    from = `${checkSources([itself], alone)} join ${from}`;
    named = alone.tables[0]!;
    scope.tables.push(named);
  }
  // A view over a join has columns of several tables. UPDATE takes the table behind the first
  // column of SET, DELETE the one behind the first stored column. A name in SET that matches none
  // falls back to that one too, and `checkSet` throws for it later.
  const first = statement.kind === 'update' ? statement.set[0]!.column.at(-1)! : null;
  const bases = named.columns.filter((column) => column.base);
  const base = (bases.find((column) => first && sameName(column.name, first)) ?? bases[0])?.base;
  if (!base) {
    throw new SqlError(4405, `View or function '${named.name}' is not updatable here: name its table.`);
  }
  refuseImages(base.table, context);
  return { scope, from, named, table: base.table, row: base.row };
}

/** An alias of FROM, or the table itself where FROM lists it once. */
function sourceNamed(
  statement: Update | Delete,
  scope: Scope,
  context: CompileContext,
): ScopeTable | undefined {
  const { parts } = statement.target;
  const name = parts[parts.length - 1]!.toLowerCase();
  const byName = scope.tables.filter((table) => table.name.toLowerCase() === name);
  // In UPDATE l ... FROM lines l the alias decides, before any stored table of that name is looked
  // up.
  if (parts.length === 1 && byName[0]) return byName[0];
  const object = findObject(statement.target, context);
  // UPDATE lines ... FROM lines l names no source, so the one whose columns are stored in that
  // table is meant. With FROM lines a JOIN lines b there are two, and the statement is refused.
  const same = scope.tables.filter(
    (table) => table.row !== null && table.columns.some((column) => column.base?.table === object),
  );
  if (same.length > 1) throw new SqlError(8154, `The table '${parts.join('.')}' is ambiguous.`);
  if (!object) throw missingObject(statement.target);
  // Undefined where FROM doesn't list the table: `findTarget` then adds it.
  return same[0];
}

/**
 * Address and new values of the rows that a statement touches; where they are needed, behind them the whole rows
 * as they are.
 */
function rowsSql(
  { scope, from, table, row }: Target,
  values: string[],
  statement: Update | Delete,
  wholeRows: boolean,
): string {
  const { context } = scope.compilation;
  const where = statement.where
    ? ` where ${checkCondition(statement.where, { ...scope, clause: 'where' })}`
    : '';
  // SQLite takes a negative LIMIT as no limit at all, hence the max: TOP (-1) touches no row
  // instead of every row. The new scope holds none of the statement's sources, so the number can't
  // depend on a column.
  const top = statement.top
    ? ` limit max(0, ${convertTo(checkExpression(statement.top, newScope(context)), { name: 'bigint' }).sql})`
    : '';
  const items = [row, ...values].map((value, at) => `${value} as v${at}`);
  const touched = `select ${items.join(', ')} from ${from}${where}${top}`;
  if (!wholeRows) return touched;
  const old = table.columns.map((column) => `old.${quote(column.name)}`);
  // SQLite keeps the order of a CROSS JOIN: the touched rows come first, and each then finds its
  // old row by rowid. Left to choose, it could walk the whole table instead.
  return (
    `select touched.*, ${old.join(', ')} from (${touched}) as touched ` +
    `cross join ${tableSql(table, context)} as old on old._rowid_ = touched.v0`
  );
}

/** A join can meet a row more than once; the first time counts. */
function eachOnce(rows: StoredValue[][]): StoredValue[][] {
  // Null is there from the start, so a row without an address, as an outer join can give, is
  // dropped as well. Addresses 7, 7, null, 9 leave 7 and 9.
  const seen = new Set<StoredValue>([null]);
  return rows.filter(([address]) => !seen.has(address!) && seen.add(address!));
}

export function planUpdate(statement: Update, context: CompileContext): Plan {
  const target = findTarget(statement, context);
  const { scope, table } = target;
  const { columns, values } = checkSet(
    statement.set,
    target.named,
    table,
    { ...scope, clause: 'set' },
    context,
  );
  const output = statement.output && planOutput(statement.output, table, ['update'], context);
  const wholeRows = output !== null || updateReadsRows(table, columns, context);
  const read = reader(rowsSql(target, values, statement, wholeRows));
  // With two columns in SET, `end` is 3: place 0 is the address, 1 and 2 are the new values, and
  // the old row starts at 3.
  const end = columns.length + 1;

  return {
    reads: scope.compilation.reads,
    writes: true,
    run(running) {
      assertWritable(table, 'UPDATE', running);
      const changes = eachOnce(read(running)).map((row) => ({
        address: row[0] as bigint,
        values: row.slice(1, end),
        old: wholeRows ? row.slice(end) : null,
      }));
      const writing = startWriting(running, 'UPDATE');
      updateRows(table, columns, changes, writing);
      finishWriting(writing);
      // Reached only when all the writing has succeeded: an error thrown before this gives no
      // OUTPUT rows.
      output?.give(writing.effects, running);
      // Counts rows of the table, not of the join: a row met three times counts once.
      endStatement(writing, changes.length);
    },
  };
}

/** SET: the stored columns and the texts of their new values. */
export function checkSet(
  set: Assignment[],
  target: ScopeTable,
  table: TableInfo,
  scope: Scope,
  context: CompileContext,
): { columns: ColumnInfo[]; values: string[] } {
  const columns: ColumnInfo[] = [];
  // `columns` and `values` run in step: SET a = 1, b = DEFAULT gives two of each, the second text
  // from `defaultSql`. The texts end up in one SELECT, so each sees the row as it was: SET a = b,
  // b = a swaps the two.
  const values = set.map((assignment) => {
    const { column } = storedColumn(assignment, target, table);
    if (columns.includes(column)) throw namedTwice(column.name);
    if (column.identity) throw new SqlError(8102, `Cannot update identity column '${column.name}'.`);
    columns.push(column);
    if (!assignment.value) return defaultSql(table, column, context);
    const value = checkExpression(assignment.value, scope);
    return convertTo(value, column.type, { table: table.name, column: column.name }).sql;
  });
  return { columns, values };
}

function storedColumn(
  assignment: Assignment,
  target: ScopeTable,
  table: TableInfo,
): NonNullable<ScopeColumn['base']> {
  const path = assignment.column;
  const name = path[path.length - 1]!;
  const prefix = path[path.length - 2];
  const found = target.columns.find((column) => column.name.toLowerCase() === name.toLowerCase());
  // SET l.n and SET lines.n both pass for FROM lines l: the prefix may be the name of the source
  // or of its table.
  const isOther = prefix !== undefined && prefix.toLowerCase() !== target.name.toLowerCase();
  if (isOther && prefix.toLowerCase() !== table.name.toLowerCase()) {
    throw unboundPath(path);
  }
  if (!found) throw missingColumn(name);
  if (!found.base) {
    throw new SqlError(
      4406,
      `Update or insert of view or function '${target.name}' failed because it contains a derived or constant field.`,
    );
  }
  // `findTarget` chose the table by the first column of SET; a later column that belongs to
  // another table ends here.
  if (found.base.table !== table) {
    throw new SqlError(
      4405,
      `View or function '${target.name}' is not updatable because the modification affects multiple base tables.`,
    );
  }
  return found.base;
}

export function planDelete(statement: Delete, context: CompileContext): Plan {
  const target = findTarget(statement, context);
  const { scope, table } = target;
  const output = statement.output && planOutput(statement.output, table, ['delete'], context);
  const wholeRows = output !== null || deletionReadsRows(table, context);
  // Every row is meant only when nothing narrows the statement and the target has a row address of
  // its own; a view may show just a part of its table.
  const isEvery = !statement.where && !statement.top && !statement.from.length && target.named.row !== null;
  const read = reader(rowsSql(target, [], statement, wholeRows));

  return {
    reads: scope.compilation.reads,
    writes: true,
    run(running) {
      assertWritable(table, 'DELETE', running);
      const writing = startWriting(running, 'DELETE');
      // No row has to be read first. `wholeRows` is false only without OUTPUT, so returning here
      // skips none.
      if (isEvery && !wholeRows) return endStatement(writing, deleteAllRows(table, writing));
      const rows = eachOnce(read(running)).map((row): { address: bigint; old: Row | null } => ({
        address: row[0] as bigint,
        old: wholeRows ? row.slice(1) : null,
      }));
      deleteRows(table, rows, writing);
      finishWriting(writing);
      output?.give(writing.effects, running);
      endStatement(writing, rows.length);
    },
  };
}
