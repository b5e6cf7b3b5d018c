/** Conditions: both sides brought to one type, texts compared by their sort keys, SQLite text as the answer. */
import { likeSql } from '../values/sql.ts';
import { isText } from '../values/types.ts';
import type { Condition, Expression } from '../tree/nodes.ts';
import type { SqlType } from '../types.ts';
import { comparedBy, comparedType, comparison, convertTo } from './conversion.ts';
import { checkExpression } from './expression.ts';
import type { Checked, Scope } from './scope.ts';

type Of<Kind extends Condition['kind']> = Extract<Condition, { kind: Kind }>;

/**
 * Results come in parentheses, apart from `exists (…)`, which needs none around it, so a condition
 * can be put inside `and`, `or` and `not` and keeps the grouping of the tree whatever the
 * precedence in SQLite.
 */
export function checkCondition(condition: Condition, scope: Scope): string {
  switch (condition.kind) {
    case 'and':
    case 'or':
      return `(${checkCondition(condition.left, scope)} ${condition.kind} ${checkCondition(condition.right, scope)})`;
    case 'not':
      return `(not ${checkCondition(condition.operand, scope)})`;
    case 'compare': {
      const left = checkExpression(condition.left, scope);
      return comparison(condition.operator, left, checkExpression(condition.right, scope));
    }
    case 'is-null':
      return `(${checkExpression(condition.operand, scope).sql} is ${condition.negated ? 'not ' : ''}null)`;
    case 'in-list':
      return inList(condition, scope);
    case 'in-query':
      return inQuery(condition, scope);
    case 'between': {
      // Checked once, but its text goes into both comparisons, and each bound settles its own
      // common type with it: an int between 1 and 2.5 is compared as an int below and as a decimal
      // above.
      const operand = checkExpression(condition.operand, scope);
      const low = comparison('>=', operand, checkExpression(condition.low, scope));
      const high = comparison('<=', operand, checkExpression(condition.high, scope));
      return negate(`(${low} and ${high})`, condition.negated);
    }
    case 'like':
      return like(condition, scope);
    case 'exists':
      return `exists (${scope.compilation.checks.query(condition.query, scope, 'exists').sql})`;
  }
}

/**
 * The condition is negated as a whole. Where a NULL leaves it unknown, `not` leaves it unknown
 * too, so `not in` and `not like` don't turn such a row into a match.
 */
function negate(sql: string, negated: boolean): string {
  return negated ? `(not ${sql})` : sql;
}

/** Items that compare in the same type stand in one list, which SQLite looks up in an index. */
function inList(condition: Of<'in-list'>, scope: Scope): string {
  const operand = checkExpression(condition.operand, scope);
  // Keyed by the operand's SQL after conversion. For an int x, `x in (1, 2, 2.5)` gives one list
  // with 1 and 2 under x itself and a second under x as a decimal, because 2.5 needs a decimal
  // comparison. The lists are then joined by `or`.
  const lists = new Map<string, string[]>();
  for (const item of condition.items) {
    const value = checkExpression(item, scope);
    const type = comparedType(operand, value);
    const side = comparedBy(operand, type);
    const list = lists.get(side);
    if (list) list.push(comparedBy(value, type));
    else lists.set(side, [comparedBy(value, type)]);
  }
  const texts = [...lists].map(([side, items]) => `${side} in (${items.join(', ')})`);
  return negate(`(${texts.join(' or ')})`, condition.negated);
}

function inQuery(condition: Of<'in-query'>, scope: Scope): string {
  const operand = checkExpression(condition.operand, scope);
  const query = scope.compilation.checks.query(condition.query, scope, 'subquery');
  // The first column of a checked query is called c1 in SQLite whatever its name outside, so the
  // item can be written before the query is wrapped.
  const item: Checked = { type: query.columns[0]!.type, nullable: true, sql: 'c1' };
  const type = comparedType(operand, item);
  const itemSql = comparedBy(item, type);
  // The wrapping select is needed where the item takes a conversion or a sort key; when its text
  // stays c1, the query itself serves as the list.
  const list = itemSql === 'c1' ? query.sql : `select ${itemSql} from (${query.sql})`;
  return negate(`(${comparedBy(operand, type)} in (${list}))`, condition.negated);
}

function like(condition: Of<'like'>, scope: Scope): string {
  // Takes the plain SQL of a text and not its sort key, since LIKE matches the characters
  // themselves. Other values, an untyped NULL among them, are brought to nvarchar(4000).
  const text = (expression: Expression) => {
    const value = checkExpression(expression, scope);
    if (value.type && isText(value.type)) return value.sql;
    const type: SqlType = { name: 'nvarchar', length: 4000 };
    return convertTo(value, type).sql;
  };
  const sql = likeSql(
    text(condition.operand),
    text(condition.pattern),
    condition.escape && text(condition.escape),
  );
  return negate(`(${sql})`, condition.negated);
}
