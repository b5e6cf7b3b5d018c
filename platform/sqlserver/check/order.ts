/** ORDER BY: its items name columns of the list by place or name, or stand for themselves. */
import type { Expression, OrderItem } from '../tree/nodes.ts';
import { SqlError } from '../types.ts';
import { sameName } from './catalogue.ts';
import { asValues, listSql, needsNoKey } from './columns.ts';
import { orderKey } from './conversion.ts';
import { checkExpression } from './expression.ts';
import { ambiguousColumn, type Checked, type CheckedColumn, type Scope } from './scope.ts';

export interface OrderTerm {
  /** Place in the select list, or null for another expression. */
  index: number | null;
  value: Checked;
  descending: boolean;
}

type Listed = Checked & { name: string };

/** The column of the list that ORDER BY names by its number or its name; null when it names none. */
export function listedColumn(expression: Expression, columns: { name: string }[]): number | null {
  if (expression.kind === 'number') {
    const position = Number(expression.text);
    if (Number.isInteger(position) && position >= 1 && position <= columns.length) return position - 1;
    throw new SqlError(
      108,
      `The ORDER BY position number ${expression.text} is out of range of the number of items in the select list.`,
      15,
    );
  }
  if (expression.kind !== 'column' || expression.path.length !== 1) return null;
  const name = expression.path[0]!;
  const index = columns.findIndex((column) => sameName(column.name, name));
  return index < 0 ? null : index;
}

export function orderTerm(item: OrderItem, position: number, items: Listed[], scope: Scope): OrderTerm {
  const { expression, descending } = item;
  const index = listedColumn(expression, items);
  if (index !== null) {
    assertNamedOnce(expression, items, index);
    return { index, value: items[index]!, descending };
  }
  const value = checkExpression(expression, scope);
  if (value.literal !== undefined || expression.kind === 'null') {
    throw new SqlError(
      408,
      `A constant expression was encountered in the ORDER BY list, position ${position + 1}.`,
    );
  }
  const same = items.findIndex((listed) => listed.sql === value.sql);
  return { index: same < 0 ? null : same, value, descending };
}

function assertNamedOnce(expression: Expression, items: Listed[], index: number): void {
  if (expression.kind !== 'column') return;
  const name = expression.path[0]!;
  const { sql } = items[index]!;
  if (items.some((item) => sameName(item.name, name) && item.sql !== sql)) {
    throw ambiguousColumn(name);
  }
}

function direction({ descending }: { descending: boolean }): string {
  return descending ? ' desc' : '';
}

/**
 * The select in its order. A sort key made from a subquery would run it once more for each row, so such rows are
 * written down first. `names` lists what the select gives.
 */
export function ordered(sql: string, terms: OrderTerm[], columns: CheckedColumn[], names: string): string {
  if (!terms.length) return sql;
  const repeats = terms.some(
    (term) => !isPlace(term, columns) && term.index !== null && term.value.sql.includes('(select '),
  );
  if (repeats && terms.every(({ index }) => index !== null)) {
    return orderedByColumns(sql, terms, columns, names);
  }
  const texts = terms.map((term) => {
    return `${isPlace(term, columns) ? term.index! + 1 : orderKey(term.value)}${direction(term)}`;
  });
  return `${sql} order by ${texts.join(', ')}`;
}

interface ColumnTerm {
  index: number | null;
  descending: boolean;
}

/** Whether SQLite sorts the listed column rightly by its place alone. */
function isPlace({ index }: ColumnTerm, columns: CheckedColumn[]): boolean {
  return index !== null && needsNoKey(columns[index]!, orderKey);
}

/** For rows of which only the columns are left, as after DISTINCT and UNION. */
export function orderedByColumns(
  sql: string,
  terms: ColumnTerm[],
  columns: CheckedColumn[],
  names = listSql(asValues(columns), columns),
): string {
  if (!terms.length) return sql;
  if (terms.every((term) => isPlace(term, columns))) {
    return `${sql} order by ${terms.map((term) => term.index! + 1 + direction(term)).join(', ')}`;
  }
  const values = asValues(columns);
  const texts = terms.map((term) => orderKey(values[term.index!]!) + direction(term));
  return `with listed as materialized (${sql}) select ${names} from listed order by ${texts.join(', ')}`;
}
