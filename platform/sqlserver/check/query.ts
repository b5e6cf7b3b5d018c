/**
 * Queries: every form of SELECT as one SQLite text whose columns are called c1, c2 … in their order. Grouping,
 * DISTINCT, UNION and ORDER BY work on sort keys, since texts that differ in letter case only are equal here.
 */
import type { CompileContext } from '../context.ts';
import type { CommonTable, Expression, OrderItem, Query, QueryBody, Select } from '../tree/nodes.ts';
import { someNode } from '../tree/walk.ts';
import { SqlError } from '../types.ts';
import { sameName } from './catalogue.ts';
import { checkCondition } from './condition.ts';
import { convertTo, equalityKey, orderKey } from './conversion.ts';
import { checkExpression } from './expression.ts';
import { namedColumns } from './columns.ts';
import {
  answersTo,
  assertGrouped,
  innerScope,
  resolveColumn,
  type Checked,
  type CheckedColumn,
  type CheckedQuery,
  type Checks,
  type Clause,
  type QueryUse,
  type Scope,
  type ScopeColumn,
  type ScopeTable,
} from './scope.ts';
import { namesOneRow } from './single-row.ts';
import { checkSources } from './sources.ts';
import { commonType, sameType } from './types.ts';

interface Part extends CheckedQuery {
  /** Holds an order or a limit of its own, so it needs brackets beside a UNION. */
  limited: boolean;
}

const checks: Checks = { condition: checkCondition, query: checkQuery };

/** The outermost scope of a statement. */
export function newScope(context: CompileContext, options: { writable?: boolean } = {}): Scope {
  const writable = options.writable ?? false;
  return {
    compilation: { checks, context, reads: [], writable, exclusive: false, aliases: 0 },
    tables: [],
    outer: null,
    common: new Map(),
    clause: 'values',
    grouping: null,
    seen: { aggregate: false },
  };
}

export function checkQuery(query: Query, outer: Scope, use: QueryUse = 'statement'): CheckedQuery {
  const scope = addCommonTables(query.with, outer);
  if (use !== 'statement' && query.orderBy.length && !(query.body.kind === 'select' && query.body.top)) {
    throw new SqlError(
      1033,
      'The ORDER BY clause is invalid in views, inline functions, derived tables, subqueries, and common table expressions, unless TOP, OFFSET or FOR XML is also specified.',
      15,
    );
  }
  const checked =
    query.body.kind === 'select'
      ? checkSelect(query.body, query.orderBy, scope, use)
      : orderUnion(checkBody(query.body, scope, use), query.orderBy);
  if (use === 'subquery' && checked.columns.length !== 1) {
    throw new SqlError(
      116,
      'Only one expression can be specified in the select list when the subquery is not introduced with EXISTS.',
    );
  }
  return checked;
}

/** The scope in which names given by WITH are known. Each use of a name stands for its query. */
export function addCommonTables(tables: CommonTable[], scope: Scope): Scope {
  if (!tables.length) return scope;
  const common = new Map(scope.common);
  const own = new Set<string>();
  for (const table of tables) {
    const name = table.name.toLowerCase();
    if (own.has(name)) {
      throw new SqlError(239, `Duplicate common table expression name '${table.name}' was specified.`);
    }
    own.add(name);
    const query = checkQuery(table.query, { ...scope, common }, 'common');
    common.set(name, { sql: query.sql, columns: namedColumns(query.columns, table.columns, table.name) });
  }
  return { ...scope, common };
}

function checkBody(body: QueryBody, scope: Scope, use: QueryUse): Part {
  if (body.kind === 'select') return checkSelect(body, [], scope, use);
  const left = checkBody(body.left, scope, use);
  const right = checkBody(body.right, scope, use);
  if (left.assigned || right.assigned) {
    throw new SqlError(
      10734,
      'Variable assignment is not allowed in a statement containing a top level UNION, INTERSECT or EXCEPT operator.',
      15,
    );
  }
  if (left.columns.length !== right.columns.length) {
    throw new SqlError(
      205,
      'All queries combined using a UNION, INTERSECT or EXCEPT operator must have an equal number of expressions in their target lists.',
    );
  }
  const columns = left.columns.map((column, index): CheckedColumn => {
    const other = right.columns[index]!;
    const types = [column.type, other.type];
    const type = types.every((one) => one === null) ? null : commonType(types);
    return { name: column.name, type, nullable: column.nullable || other.nullable };
  });
  const sides = [asTypes(left, columns, false), asTypes(right, columns, body.right.kind === 'union')];
  const shared = { columns, single: false, assigned: null, limited: false };
  if (body.all) return { ...shared, sql: sides.join(' union all ') };
  if (columns.every((column) => needsNoKey(column, equalityKey))) {
    return { ...shared, sql: sides.join(' union ') };
  }
  return { ...shared, sql: distinctRows(sides.join(' union all '), columns) };
}

/** One side of a UNION with its columns converted to the common types. */
function asTypes(part: Part, columns: CheckedColumn[], nested: boolean): string {
  const texts = columns.map((column, index) => {
    const own = part.columns[index]!.type;
    const name = `c${index + 1}`;
    if (!own || !column.type || sameType(own, column.type)) return name;
    return `${convertTo({ type: own, nullable: true, sql: name }, column.type).sql} as ${name}`;
  });
  const converts = texts.some((text, index) => text !== `c${index + 1}`);
  return converts || nested || part.limited ? `select ${texts.join(', ')} from (${part.sql})` : part.sql;
}

type KeyOf = (value: Checked) => string;

/** Whether SQLite groups or sorts such a column rightly by itself. */
function needsNoKey({ type }: CheckedColumn, keyOf: KeyOf): boolean {
  return keyOf({ type, nullable: true, sql: 'x' }) === 'x';
}

function columnKey({ type }: CheckedColumn, index: number, keyOf: KeyOf): string {
  return keyOf({ type, nullable: true, sql: `c${index + 1}` });
}

function columnNames(columns: unknown[]): string {
  return columns.map((_, index) => `c${index + 1}`).join(', ');
}

function distinctRows(sql: string, columns: CheckedColumn[]): string {
  const keys = columns.map((column, index) => columnKey(column, index, equalityKey));
  return `select ${columnNames(columns)} from (${sql}) group by ${keys.join(', ')}`;
}

function orderUnion(part: Part, orderBy: OrderItem[]): Part {
  if (!orderBy.length) return part;
  const terms = orderBy.map((item) => {
    const index = listedColumn(item.expression, part.columns);
    if (index === null) {
      throw new SqlError(
        104,
        'ORDER BY items must appear in the select list if the statement contains a UNION, INTERSECT or EXCEPT operator.',
        15,
      );
    }
    return `${columnKey(part.columns[index]!, index, orderKey)}${item.descending ? ' desc' : ''}`;
  });
  return {
    ...part,
    limited: true,
    sql: `select ${columnNames(part.columns)} from (${part.sql}) order by ${terms.join(', ')}`,
  };
}

/** The column of the list that ORDER BY names by its number or its name; null when it names none. */
function listedColumn(expression: Expression, columns: { name: string }[]): number | null {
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

// ── one select ───────────────────────────────────────────────────────────────────────────────────────────────

interface Item extends Checked {
  name: string;
  identity?: boolean;
  base?: ScopeColumn['base'];
}

interface OrderTerm {
  /** Place in the select list, or null for another expression. */
  index: number | null;
  value: Checked;
  descending: boolean;
}

function checkSelect(select: Select, orderBy: OrderItem[], outer: Scope, use: QueryUse): Part {
  if (select.into && use !== 'statement') {
    throw new SqlError(156, "Incorrect syntax near the keyword 'INTO'.", 15);
  }
  const scope = innerScope(outer);
  const from = checkSources(select.from, scope);
  const at = (clause: Clause, place = scope): Scope => ({ ...place, clause });
  const where = select.where && checkCondition(select.where, at('where'));
  const groups = select.groupBy.map((item) => checkGroup(item, at('group by')));

  const read = (place: Scope) => {
    const items = selectItems(select, at('select', place));
    return {
      items,
      having: select.having && checkCondition(select.having, at('having', place)),
      order: orderBy.map((item, index) => orderTerm(item, index, items, at('order by', place))),
    };
  };
  let parts = read(scope);
  const grouped = groups.length > 0 || select.having !== null || scope.seen.aggregate;
  if (grouped) parts = read({ ...scope, grouping: new Set(groups.map((group) => group.sql)) });

  const { items, having, order } = parts;
  const top = select.top && topSql(select.top, scope);
  const assigned = assignedVariables(select);
  const keepsRows = scope.compilation.writable && !grouped && !select.distinct;
  const { columns, addresses } = outputColumns(items, keepsRows);
  const itemTexts = [
    ...items.map((item, index) => `${item.sql} as c${index + 1}`),
    ...addresses.map((address, index) => `${address} as r${index + 1}`),
  ];

  let sql = `select ${itemTexts.join(', ')}`;
  if (having && !groups.length) sql += `, ${having} as kept`;
  if (from) sql += ` from ${from}`;
  if (where) sql += ` where ${where}`;
  if (groups.length) sql += ` group by ${groups.map(equalityKey).join(', ')}`;
  if (having && groups.length) sql += ` having ${having}`;

  if (select.distinct) {
    sql = columns.every((column) => needsNoKey(column, equalityKey))
      ? sql.replace('select', 'select distinct')
      : distinctRows(sql, columns);
  }
  const oneRow = grouped && !groups.length;
  if (having && oneRow) sql = `select ${columnNames(columns)} from (${sql}) where kept`;
  if (order.length && !oneRow) {
    sql += ` order by ${order.map((term) => orderSql(term, columns, select.distinct)).join(', ')}`;
  }
  if (top) sql += ` limit ${top}`;
  const single = oneRow || top === '1' || !select.from.length || namesOneRow(select, scope);
  return { columns, sql, single, assigned, limited: order.length > 0 || top !== null };
}

function checkGroup(expression: Expression, scope: Scope): Checked {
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
  return group;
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
      assertGrouped(column, [table.name, column.name], scope);
      const { name, type, nullable, sql } = column;
      return { name, type, nullable, sql, ...columnTraits(column) };
    }),
  );
}

function assignedItem(variable: string, value: Checked, scope: Scope): Item {
  const found = scope.compilation.context.variables.get(variable.toLowerCase());
  if (!found) throw new SqlError(137, `Must declare the scalar variable "${variable}".`, 15);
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

/** Columns for the outside, with the addresses of the rows behind them where a statement writes through them. */
function outputColumns(items: Item[], keepsRows: boolean): { columns: CheckedColumn[]; addresses: string[] } {
  const addresses = keepsRows
    ? [...new Set(items.flatMap((item) => (item.base ? [item.base.row] : [])))]
    : [];
  const columns = items.map(({ name, type, nullable, identity, base }): CheckedColumn => {
    const column: CheckedColumn = { name, type, nullable, ...(identity && { identity }) };
    if (keepsRows && base) column.base = { ...base, row: `r${addresses.indexOf(base.row) + 1}` };
    return column;
  });
  return { columns, addresses };
}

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
  return `(case when ${value.sql} >= 0 then ${value.sql} else ${refused} end)`;
}

// ── ORDER BY ─────────────────────────────────────────────────────────────────────────────────────────────────

function orderTerm(item: OrderItem, position: number, items: Item[], scope: Scope): OrderTerm {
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

function assertNamedOnce(expression: Expression, items: Item[], index: number): void {
  if (expression.kind !== 'column') return;
  const name = expression.path[0]!;
  const { sql } = items[index]!;
  if (items.some((item) => sameName(item.name, name) && item.sql !== sql)) {
    throw new SqlError(209, `Ambiguous column name '${name}'.`);
  }
}

function orderSql(term: OrderTerm, columns: CheckedColumn[], onlyListed: boolean): string {
  const direction = term.descending ? ' desc' : '';
  if (term.index === null) {
    if (onlyListed) {
      throw new SqlError(
        145,
        'ORDER BY items must appear in the select list if SELECT DISTINCT is specified.',
        15,
      );
    }
    return `${orderKey(term.value)}${direction}`;
  }
  const column = columns[term.index]!;
  if (needsNoKey(column, orderKey)) return `${term.index + 1}${direction}`;
  return `${onlyListed ? columnKey(column, term.index, orderKey) : orderKey(term.value)}${direction}`;
}
