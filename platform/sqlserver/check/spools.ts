/**
 * Inner tables that are asked again for every row outside. Where no index begins with the column asked for, SQLite
 * would read the whole table each time. From a copy of the columns needed it makes an index of its own, once for the
 * whole statement, and only where the rows outside are worth it.
 */
import type { Condition, Expression, Select, Source } from '../tree/nodes.ts';
import { someNode } from '../tree/walk.ts';
import { keyColumn, quote, type TableInfo } from './catalogue.ts';
import { tableSql } from './names.ts';
import { resolveColumn, type Scope, type ScopeColumn, type ScopeTable } from './scope.ts';
import { equalities, fixedColumn } from './single-row.ts';

export function withSpools(sql: string, select: Select, scope: Scope): string {
  if (!select.where || !hasRowsOutside(scope)) return sql;
  const conditions = [select.where, ...select.from.flatMap(joinConditions)];
  return scope.tables.reduce((text, table) => {
    const stored = table.row === null ? undefined : table.columns[0]?.base?.table;
    if (!stored || !isAskedWithoutIndex(stored, table.columns, conditions, scope)) return text;
    return copied(text, table, stored, scope);
  }, sql);
}

function hasRowsOutside({ outer }: Scope): boolean {
  return outer !== null && (outer.tables.length > 0 || hasRowsOutside(outer));
}

function joinConditions(source: Source): Condition[] {
  if (source.kind !== 'join') return [];
  const inner = [...joinConditions(source.left), ...joinConditions(source.right)];
  return source.on && source.join === 'inner' ? [source.on, ...inner] : inner;
}

function isAskedWithoutIndex(
  stored: TableInfo,
  columns: ScopeColumn[],
  conditions: Condition[],
  scope: Scope,
): boolean {
  const sides = conditions
    .flatMap(equalities)
    .flatMap(({ left, right }) => [
      { column: fixedColumn(left, right, columns, scope), value: right },
      { column: fixedColumn(right, left, columns, scope), value: left },
    ])
    .filter(({ column }) => column.length > 0);
  const fixed = sides.flatMap(({ column }) => column);
  return (
    sides.some(({ value }) => isFromOutside(value, scope)) &&
    !stored.indexes.some((index) => index.filterText === null && fixed.includes(index.columns[0]!.column))
  );
}

function isFromOutside(value: Expression, scope: Scope): boolean {
  return someNode(value, (node) => {
    if (node.kind !== 'column') return false;
    const column = resolveColumn((node as { path: string[] }).path, scope);
    return !scope.tables.some((table) => table.columns.includes(column));
  });
}

/** The table's place in the text taken by a copy; without its limit SQLite would see through it. */
function copied(sql: string, table: ScopeTable, stored: TableInfo, scope: Scope): string {
  const alias = table.row!.slice(0, table.row!.indexOf('.'));
  const own = tableSql(stored, scope.compilation.context);
  const names = stored.columns.flatMap((column) => [column.name, keyColumn(stored, column) ?? column.name]);
  const used = new Set(names.map(quote).filter((name) => sql.includes(`${alias}.${name}`)));
  if (sql.includes(table.row!)) used.add('_rowid_ as _rowid_');
  const written = `${own} as ${alias}`;
  let at = sql.indexOf(written);
  while (/\d/.test(sql[at + written.length] ?? '')) at = sql.indexOf(written, at + 1); // t1 begins t12 too
  const copy = `(select ${[...used].join(', ') || '1'} from ${own} limit -1) as ${alias}`;
  return sql.slice(0, at) + copy + sql.slice(at + written.length);
}
