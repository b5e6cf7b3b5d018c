/** What conditions may hold that stay with a table: its checks and the filters of its indexes. */
import type { Condition, Expression } from '../../tree/nodes.ts';
import { someNode } from '../../tree/walk.ts';
import { SqlError } from '../../types.ts';

const queries = ['subquery', 'exists', 'in-query'];

/** A check reads its own row alone. */
export function refuseSubqueries(tree: unknown): void {
  if (!someNode(tree, ({ kind }) => kind !== undefined && queries.includes(kind))) return;
  throw new SqlError(
    1046,
    'Subqueries are not allowed in this context. Only scalar expressions are allowed.',
    15,
  );
}

/** Filters compare columns with constants, joined by AND. */
export function isIndexFilter(condition: Condition): boolean {
  switch (condition.kind) {
    case 'and':
      return isIndexFilter(condition.left) && isIndexFilter(condition.right);
    case 'is-null':
      return condition.operand.kind === 'column';
    case 'compare':
      return condition.left.kind === 'column' && isConstant(condition.right);
    case 'in-list':
      return !condition.negated && condition.operand.kind === 'column' && condition.items.every(isConstant);
    default:
      return false;
  }
}

function isConstant(expression: Expression): boolean {
  if (expression.kind === 'sign' || expression.kind === 'cast') return isConstant(expression.operand);
  return expression.kind === 'number' || expression.kind === 'text';
}
