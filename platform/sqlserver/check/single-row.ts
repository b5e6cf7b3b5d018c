/** What unique keys tell before a query runs: that it gives one row at most, or which columns they decide. */
import type { Condition, Expression, Select } from '../tree/nodes.ts';
import { someNode } from '../tree/walk.ts';
import type { TableInfo } from './catalogue.ts';
import { comparedType } from './conversion.ts';
import { checkExpression } from './expression.ts';
import { resolveColumn, type Scope, type ScopeColumn } from './scope.ts';

type Compared = Extract<Condition, { kind: 'compare' }>;

/** A query that names a whole unique key needs no counting of its rows. */
export function namesOneRow(select: Select, scope: Scope): boolean {
  const [source] = select.from;
  const table = scope.tables[0]?.row ? scope.tables[0].columns[0]?.base?.table : undefined;
  if (select.from.length !== 1 || source?.kind !== 'table' || !table || !select.where) return false;
  const columns = scope.tables[0]!.columns;
  const fixed = new Set(
    equalities(select.where).flatMap(({ left, right }) => [
      ...fixedColumn(left, right, columns, scope),
      ...fixedColumn(right, left, columns, scope),
    ]),
  );
  return uniqueKeys(table).some((key) => key.every((column) => fixed.has(column)));
}

function uniqueKeys(table: TableInfo): number[][] {
  return table.indexes
    .filter((index) => index.unique && index.filterText === null)
    .map((index) => index.columns.map(({ column }) => column));
}

/**
 * The expressions of GROUP BY that make a difference: beside a unique key of a row, its other columns make none, and
 * texts are dear to group by.
 */
export function decidingGroups<Group extends { column: ScopeColumn | null }>(groups: Group[]): Group[] {
  const rows = new Map<string, Group[]>();
  for (const group of groups) {
    const row = group.column?.base?.row;
    if (row) rows.set(row, [...(rows.get(row) ?? []), group]);
  }
  const needless = new Set<Group>();
  for (const columns of rows.values()) {
    const { table } = columns[0]!.column!.base!;
    // A row that a LEFT JOIN didn't find is all NULL, as none with this key is.
    const ids = columns.map((group) => group.column!.base!.column).filter((column) => !column.nullable);
    const key = uniqueKeys(table).find((each) => each.every((id) => ids.some((column) => column.id === id)));
    if (!key) continue;
    for (const group of columns) if (!key.includes(group.column!.base!.column.id)) needless.add(group);
  }
  return groups.filter((group) => !needless.has(group));
}

/** The comparisons that must all hold. */
export function equalities(condition: Condition): Compared[] {
  if (condition.kind === 'and') return [...equalities(condition.left), ...equalities(condition.right)];
  return condition.kind === 'compare' && condition.operator === '=' ? [condition] : [];
}

/** Id of the column when the other side is the same for every row of the table. */
export function fixedColumn(
  side: Expression,
  other: Expression,
  columns: ScopeColumn[],
  scope: Scope,
): number[] {
  if (side.kind !== 'column') return [];
  const column = resolveColumn(side.path, scope);
  if (!column.base || !columns.includes(column)) return [];
  const changes = someNode(other, (node) => {
    if (node.kind === 'subquery' || node.kind === 'next-value') return true;
    return (
      node.kind === 'column' && columns.includes(resolveColumn((node as { path: string[] }).path, scope))
    );
  });
  if (changes) return [];
  // Where the column is converted, as texts are beside numbers, several of its values may equal the other side.
  const type = comparedType(column, checkExpression(other, scope));
  return type?.name === column.type?.name ? [column.base.column.id] : [];
}
