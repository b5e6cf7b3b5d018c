/** One SELECT without its UNIONs, from FROM to TOP. */
import type { Expression, OrderItem, Select } from '../tree/nodes.ts';
import { someNode } from '../tree/walk.ts';
import { SqlError } from '../types.ts';
import { asValues, distinctRows, keyed, listSql, needsNoKey } from './columns.ts';
import { checkCondition } from './condition.ts';
import { convertTo, equalityKey } from './conversion.ts';
import { checkExpression } from './expression.ts';
import { ordered, orderedByColumns, orderTerm, type OrderTerm } from './order.ts';
import {
  answersTo,
  assertGrouped,
  innerScope,
  resolveColumn,
  type Checked,
  type CheckedColumn,
  type CheckedQuery,
  type Clause,
  type QueryUse,
  type Scope,
  type ScopeColumn,
  type ScopeTable,
} from './scope.ts';
import { decidingGroups, namesOneRow } from './single-row.ts';
import { checkSources } from './sources.ts';
import { withSpools } from './spools.ts';
import { undeclaredVariable } from './variables.ts';

export interface CheckedSelect extends CheckedQuery {
  /** Holds an order or a limit of its own, so it needs brackets beside a UNION. */
  limited: boolean;
}

interface Item extends Checked {
  name: string;
  identity?: boolean;
  base?: ScopeColumn['base'];
}

/** What may read grouped columns only, once the select is grouped. */
interface Parts {
  items: Item[];
  having: string | null;
  order: OrderTerm[];
}

/** Queries whose rows may be joined, and written through. */
export function isTable(use: QueryUse): boolean {
  return use === 'derived' || use === 'common' || use === 'view';
}

/**
 * The clauses are checked in the order they depend on each other. FROM fills the scope's tables,
 * WHERE and GROUP BY read them, and the list, HAVING and ORDER BY come last because they must know
 * the grouping. The text grows the same way: DISTINCT and ORDER BY work on a finished select, and
 * LIMIT goes at its end.
 */
export function checkSelect(
  select: Select,
  orderBy: OrderItem[],
  outer: Scope,
  use: QueryUse,
): CheckedSelect {
  if (select.into && use !== 'statement') {
    throw new SqlError(156, "Incorrect syntax near the keyword 'INTO'.", 15);
  }
  const scope = innerScope(outer);
  const from = checkSources(select.from, scope);
  const where = select.where && checkCondition(select.where, { ...scope, clause: 'where' });
  const groups = select.groupBy.map((item) => checkGroup(item, { ...scope, clause: 'group by' }));

  // The first pass finds out whether an aggregate is used: copies of the scope made by spreading
  // share one `seen`, so a COUNT in the list or in ORDER BY shows up there. If the select is
  // grouped, a second pass with `grouping` set replaces the result. For `select a, count(*) from
  // t` that set is empty, so column a has no group to belong to.
  let parts = checkParts(select, orderBy, scope);
  const grouped = groups.length > 0 || select.having !== null || scope.seen.aggregate;
  if (grouped) {
    const grouping = new Set(groups.map((group) => group.sql));
    parts = checkParts(select, orderBy, { ...scope, grouping });
  }
  // A row merged by grouping or DISTINCT has no single table row behind it that a statement could
  // write to.
  const keepsRows = scope.compilation.writable && isTable(use) && !grouped && !select.distinct;
  const { columns, addresses } = outputColumns(parts.items, isTable(use), keepsRows);
  const list = [listSql(parts.items, columns), ...addresses.map((row, index) => `${row} as r${index + 1}`)];
  // Reads the same columns again when the select is wrapped. The addresses have to be passed on
  // too, or the `base.row` of the columns would name nothing.
  const names = [listSql(asValues(columns), columns), ...addresses.map((_, index) => `r${index + 1}`)];

  // Grouping without GROUP BY makes one group of everything, as in `select max(a) from t`. HAVING
  // can then only keep or drop that row, and ORDER BY has nothing to sort.
  const isOneRow = grouped && !groups.length;
  // A clause that is absent comes out as null, false or an empty string and is filtered away
  // below. Where id is a unique key that can't be NULL, `group by id, name` is written with id
  // alone.
  const behind = [
    from && ` from ${from}`,
    where && ` where ${where}`,
    groups.length > 0 && ` group by ${decidingGroups(groups).map(equalityKey).join(', ')}`,
    parts.having && !isOneRow && ` having ${parts.having}`,
  ];
  let sql = `select ${list.join(', ')}${behind.filter(Boolean).join('')}`;
  if (parts.having && isOneRow) {
    // SQLite takes HAVING without GROUP BY only where the list holds an aggregate.
    sql = sql.replace('select ', `select ${parts.having} as kept, `);
    // Drops the row when the condition is false or NULL. The columns are named one by one so that
    // `kept` doesn't reach the outside.
    sql = `select ${names.join(', ')} from (${sql}) where kept`;
  }
  const order = isOneRow ? [] : parts.order;
  sql = select.distinct ? distinct(sql, order, columns) : ordered(sql, order, columns, names.join(', '));

  const top = select.top && topSql(select.top, scope);
  if (top) sql += ` limit ${top}`;
  // The text '1' comes from a literal TOP 1 only: a variable gives a CASE expression and doesn't
  // make the query single, whatever its value. Spools go in last, as they find their place by
  // searching the finished text.
  return {
    columns,
    sql: withSpools(sql, select, scope),
    single: isOneRow || top === '1' || !select.from.length || namesOneRow(select, scope),
    assigned: assignedVariables(select),
    limited: order.length > 0 || top !== null,
  };
}

function checkParts(select: Select, orderBy: OrderItem[], scope: Scope): Parts {
  const at = (clause: Clause): Scope => ({ ...scope, clause });
  const items = selectItems(select, at('select'));
  return {
    items,
    having: select.having && checkCondition(select.having, at('having')),
    order: orderBy.map((item, index) => orderTerm(item, index, items, at('order by'))),
  };
}

function distinct(sql: string, order: OrderTerm[], columns: CheckedColumn[]): string {
  if (order.some((term) => term.index === null)) {
    throw new SqlError(
      145,
      'ORDER BY items must appear in the select list if SELECT DISTINCT is specified.',
      15,
    );
  }
  // One column that needs a key to be compared by sends the whole select through distinctRows;
  // SQLite's own DISTINCT would compare the bare values.
  const rows = columns.every((column) => needsNoKey(column, equalityKey))
    ? sql.replace('select ', 'select distinct ')
    : distinctRows(sql, columns);
  return orderedByColumns(rows, order, columns);
}

/**
 * The expression is checked before its shape, so an error inside it is reported ahead of 144 and
 * 164. `group by 1` ends in 164, as it holds no column.
 */
function checkGroup(expression: Expression, scope: Scope): Checked & { column: ScopeColumn | null } {
  const group = checkExpression(expression, scope);
  if (expression.kind === 'subquery') {
    throw new SqlError(
      144,
      'Cannot use an aggregate or a subquery in an expression used for the group by list of a GROUP BY clause.',
      15,
    );
  }
  if (!someNode(expression, (node) => node.kind === 'column')) {
    throw new SqlError(
      164,
      'Each GROUP BY expression must contain at least one column that is not an outer reference.',
      15,
    );
  }
  // Kept for decidingGroups, which leaves out plain columns only. For `a + 1` this is null, and
  // the expression stays in the GROUP BY.
  const column = expression.kind === 'column' ? resolveColumn(expression.path, scope) : null;
  return { ...group, column };
}

function selectItems(select: Select, scope: Scope): Item[] {
  return select.items.flatMap((item): Item[] => {
    if (item.kind === 'star') return starItems(item.of, scope);
    const value = checkExpression(item.expression, scope);
    if (item.kind === 'assign') return [assignedItem(item.variable, value, scope)];
    if (item.expression.kind !== 'column') return [{ ...value, name: item.alias ?? '' }];
    const column = resolveColumn(item.expression.path, scope);
    return [{ ...value, ...columnTraits(column), name: item.alias ?? column.name }];
  });
}

function columnTraits(column: ScopeColumn): Pick<Item, 'identity' | 'base'> {
  return { ...(column.identity && { identity: true }), ...(column.base && { base: column.base }) };
}

/**
 * Expands `*` when `of` is null and `t.*` otherwise. The second error needs a prefix to arise:
 * without one the list is the scope's own, known by then not to be empty.
 */
function starItems(of: string[] | null, scope: Scope): Item[] {
  if (!scope.tables.length) throw new SqlError(263, 'Must specify table to select from.');
  const tables: ScopeTable[] = of ? scope.tables.filter((table) => answersTo(table, of)) : scope.tables;
  if (!tables.length) {
    throw new SqlError(
      107,
      `The column prefix '${of!.join('.')}' does not match with a table name or alias name used in the query.`,
      15,
    );
  }
  return tables.flatMap((table) =>
    table.columns.map((column) => {
      // Columns of a star don't pass through checkExpression, so the rule for grouped columns is
      // applied here.
      assertGrouped(column, [table.name, column.name], scope);
      const { name, type, nullable, sql, key } = column;
      return { name, type, nullable, sql, ...(key && { key }), ...columnTraits(column) };
    }),
  );
}

function assignedItem(variable: string, value: Checked, scope: Scope): Item {
  const found = scope.compilation.context.variables.get(variable.toLowerCase());
  if (!found) throw undeclaredVariable(variable);
  return { ...convertTo(value, found.type), name: variable };
}

function assignedVariables(select: Select): string[] | null {
  const variables = select.items.flatMap((item) => (item.kind === 'assign' ? [item.variable] : []));
  if (!variables.length) return null;
  if (variables.length < select.items.length) {
    throw new SqlError(
      141,
      'A SELECT statement that assigns a value to a variable must not be combined with data-retrieval operations.',
      15,
    );
  }
  return variables;
}

/** Columns for the outside, and the addresses of the rows behind them where a statement writes through them. */
function outputColumns(
  items: Item[],
  isJoined: boolean,
  keepsRows: boolean,
): { columns: CheckedColumn[]; addresses: string[] } {
  // A source row gets one address however many of its columns are read: columns of t1, t1 and t2
  // use r1, r1 and r2.
  const addresses = keepsRows
    ? [...new Set(items.flatMap((item) => (item.base ? [item.base.row] : [])))]
    : [];
  const columns = items.map(({ name, type, nullable, identity, base }): CheckedColumn => {
    const column: CheckedColumn = { name, type, nullable, ...(identity && { identity }) };
    // Outside, the row is known by its address column, so `base.row` becomes r1; derivedTable
    // later puts the alias before it.
    if (keepsRows && base) column.base = { ...base, row: `r${addresses.indexOf(base.row) + 1}` };
    return column;
  });
  return { columns: isJoined ? keyed(columns) : columns, addresses };
}

/**
 * With no tables in scope, TOP can't read the columns of its own select.
 */
function topSql(top: Expression, scope: Scope): string {
  const value = checkExpression(top, { ...scope, tables: [], clause: 'values' });
  if (value.literal !== undefined && /^\d+$/.test(value.literal)) return value.literal;
  if (value.type && !['smallint', 'int', 'bigint'].includes(value.type.name)) {
    throw new SqlError(
      1060,
      'The number of rows provided for a TOP or FETCH clauses row count parameter must be an integer.',
      15,
    );
  }
  const refused = `raise_error(1014, 'A TOP or FETCH clause contains an invalid value.')`;
  // SQLite takes a negative LIMIT as no limit, so -1 must be refused when the query runs. NULL
  // fails the comparison and ends in the ELSE too.
  return `(case when ${value.sql} >= 0 then ${value.sql} else ${refused} end)`;
}
