/** Finds queries that give one row at most because they name a whole unique key: they need no counting. */
import type { Condition, Expression, Select } from '../tree/nodes.ts';
import { someNode } from '../tree/walk.ts';
import { resolveColumn, type Scope, type ScopeColumn } from './scope.ts';

type Compared = Extract<Condition, { kind: 'compare' }>;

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
  return table.indexes.some(
    (index) =>
      index.unique && index.filterText === null && index.columns.every(({ column }) => fixed.has(column)),
  );
}

function equalities(condition: Condition): Compared[] {
  if (condition.kind === 'and') return [...equalities(condition.left), ...equalities(condition.right)];
  return condition.kind === 'compare' && condition.operator === '=' ? [condition] : [];
}

/** Id of the column when the other side is the same for every row of the table. */
function fixedColumn(side: Expression, other: Expression, columns: ScopeColumn[], scope: Scope): number[] {
  if (side.kind !== 'column') return [];
  const column = resolveColumn(side.path, scope);
  if (!column.base || !columns.includes(column)) return [];
  const changes = someNode(other, (node) => {
    if (node.kind === 'subquery' || node.kind === 'next-value') return true;
    return (
      node.kind === 'column' && columns.includes(resolveColumn((node as { path: string[] }).path, scope))
    );
  });
  return changes ? [] : [column.base.column.id];
}
