/**
 * Answers a query by looking at every row, straight from its tree: slow, plain, and apart from the server's checks,
 * so that the two can be held against each other. Knows the forms that `random-queries.ts` makes.
 */
import type { Condition, Expression, Select, Source } from '../tree/nodes.ts';
import { parseBatch } from '../tree/parse.ts';

/** Numbers are kept × 10^10. */
export type Value = null | bigint | string;
export type Row = Record<string, Value>;
export type Tables = Record<string, Row[]>;

/** Rows in reach by their alias, those of the inner query first. */
type Reach = Record<string, Row>[];

const decimals = 10;
const letters = new Intl.Collator('en', { sensitivity: 'accent' });
const day = 86_400_000;

export function readNumber(text: string): bigint {
  const [whole = '', fraction = ''] = text.replace('-', '').split('.');
  const value = BigInt(whole + fraction.padEnd(decimals, '0'));
  return text.startsWith('-') ? -value : value;
}

/** One text for all values that the server holds to be equal. */
export function keyOf(value: Value): string {
  return typeof value === 'string' ? `'${value.toLowerCase().trimEnd()}'` : String(value);
}

export function evaluate(text: string, tables: Tables): Value[][] {
  const [statement] = parseBatch(text).statements;
  if (statement?.kind !== 'select' || statement.query.body.kind !== 'select') throw new Error(text);
  return new Evaluator(tables).select(statement.query.body, []);
}

class Evaluator {
  private readonly tables: Tables;

  constructor(tables: Tables) {
    this.tables = tables;
  }

  select(select: Select, outer: Reach): Value[][] {
    const rows = this.rowsOf(select.from[0]!, outer)
      .map((row) => [row, ...outer])
      .filter((reach) => !select.where || this.holds(select.where, reach));
    const items = select.items.flatMap((item) => (item.kind === 'item' ? [item.expression] : []));
    const isGrouped = select.groupBy.length > 0 || items.some((item) => item.kind === 'aggregate');
    const result = isGrouped
      ? this.groupsOf(select.groupBy, rows).map((group) =>
          items.map((item) => this.value(item, group[0] ?? outer, group)),
        )
      : rows.map((reach) => items.map((item) => this.value(item, reach)));
    if (!select.distinct) return result;
    return [...new Map(result.map((row) => [row.map(keyOf).join(), row])).values()];
  }

  private groupsOf(by: Expression[], rows: Reach[]): Reach[][] {
    if (by.length === 0) return [rows];
    const groups = new Map<string, Reach[]>();
    for (const reach of rows) {
      const key = by.map((item) => keyOf(this.value(item, reach))).join();
      groups.set(key, [...(groups.get(key) ?? []), reach]);
    }
    return [...groups.values()];
  }

  private rowsOf(source: Source, outer: Reach): Record<string, Row>[] {
    if (source.kind === 'table') {
      return this.tables[source.name.parts[0]!]!.map((row) => ({ [source.alias!]: row }));
    }
    if (source.kind !== 'join' || source.right.kind !== 'table') throw new Error(source.kind);
    const { on, join, right } = source;
    const rightRows = this.rowsOf(right, outer);
    const missing = Object.fromEntries(
      Object.keys(this.tables[right.name.parts[0]!]![0]!).map((name) => [name, null]),
    );
    return this.rowsOf(source.left, outer).flatMap((left) => {
      const found = rightRows
        .map((row) => ({ ...left, ...row }))
        .filter((row) => this.holds(on!, [row, ...outer]));
      return found.length > 0 || join !== 'left' ? found : [{ ...left, [right.alias!]: missing }];
    });
  }

  private value(node: Expression, reach: Reach, group: Reach[] = []): Value {
    switch (node.kind) {
      case 'number':
        return readNumber(node.text);
      case 'text':
        return node.value;
      case 'null':
        return null;
      case 'sign':
        return -(this.value(node.operand, reach) as bigint);
      case 'column':
        return reach.find((rows) => node.path[0]! in rows)![node.path[0]!]![node.path[1]!]!;
      case 'arithmetic': {
        const [left, right] = [this.value(node.left, reach), this.value(node.right, reach)];
        if (left === null || right === null) return null;
        return node.operator === '+'
          ? (left as bigint) + (right as bigint)
          : (left as bigint) - (right as bigint);
      }
      case 'call':
        return this.called(
          node.name,
          node.arguments.map((each) =>
            node.name === 'DATEADD' && each === node.arguments[0] ? null : this.value(each, reach),
          ),
        );
      case 'searched-case': {
        const branch = node.branches.find(({ when }) => this.holds(when, reach));
        const chosen = branch?.then ?? node.otherwise;
        return chosen ? this.value(chosen, reach) : null;
      }
      case 'subquery':
        return this.select(node.query.body as Select, reach)[0]?.[0] ?? null;
      case 'aggregate':
        return this.aggregate(node, group);
      default:
        throw new Error(node.kind);
    }
  }

  private called(name: string, values: Value[]): Value {
    if (name === 'COALESCE') return values.find((value) => value !== null) ?? null;
    const date = values[2] as string | null;
    return date && new Date(Date.parse(date) + day).toISOString().slice(0, 10);
  }

  private aggregate(node: Extract<Expression, { kind: 'aggregate' }>, group: Reach[]): Value {
    const { name, argument } = node;
    if (!argument) return readNumber(String(group.length));
    const values = group.map((reach) => this.value(argument, reach)).filter((value) => value !== null);
    if (values.length === 0) return null;
    if (name === 'sum') return (values as bigint[]).reduce((sum, value) => sum + value);
    const sign = name === 'min' ? -1 : 1;
    return values.reduce((best, value) => (compare(value, best)! * sign > 0 ? value : best));
  }

  /** Whether a condition is true; false and unknown are one where rows are chosen. */
  private holds(condition: Condition, reach: Reach): boolean {
    return this.truth(condition, reach) === true;
  }

  private truth(node: Condition, reach: Reach): boolean | null {
    switch (node.kind) {
      case 'and':
        return both(this.truth(node.left, reach), this.truth(node.right, reach));
      case 'or':
        return not(both(not(this.truth(node.left, reach)), not(this.truth(node.right, reach))));
      case 'not':
        return not(this.truth(node.operand, reach));
      case 'is-null':
        return (this.value(node.operand, reach) === null) !== node.negated;
      case 'exists':
        return this.select(node.query.body as Select, reach).length > 0;
      case 'compare': {
        const order = compare(this.value(node.left, reach), this.value(node.right, reach));
        return order === null ? null : comparisons[node.operator](order);
      }
      case 'in-query': {
        const wanted = this.value(node.operand, reach);
        const found = this.select(node.query.body as Select, reach).reduce<boolean | null>(
          (before, [value]) => {
            const order = compare(wanted, value!);
            return not(both(not(before), not(order === null ? null : order === 0)));
          },
          false,
        );
        return node.negated ? not(found) : found;
      }
      default:
        throw new Error(node.kind);
    }
  }
}

function compare(left: Value, right: Value): number | null {
  if (left === null || right === null) return null;
  if (typeof left === 'bigint') return left < (right as bigint) ? -1 : left > (right as bigint) ? 1 : 0;
  return letters.compare(left.trimEnd(), (right as string).trimEnd());
}

const comparisons = {
  '=': (order: number) => order === 0,
  '<>': (order: number) => order !== 0,
  '<': (order: number) => order < 0,
  '<=': (order: number) => order <= 0,
  '>': (order: number) => order > 0,
  '>=': (order: number) => order >= 0,
};

function both(left: boolean | null, right: boolean | null): boolean | null {
  if (left === false || right === false) return false;
  return left === null || right === null ? null : true;
}

function not(truth: boolean | null): boolean | null {
  return truth === null ? null : !truth;
}
