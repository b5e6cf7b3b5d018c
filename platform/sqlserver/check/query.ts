/**
 * Queries: every form of SELECT as one SQLite text whose columns are called c1, c2 … in their order. Grouping,
 * DISTINCT, UNION and ORDER BY work on sort keys, since texts that differ in letter case only are equal here.
 */
import type { CompileContext } from '../context.ts';
import type { CommonTable, ObjectName, OrderItem, Query, QueryBody } from '../tree/nodes.ts';
import { someNode } from '../tree/walk.ts';
import { SqlError } from '../types.ts';
import { sameName } from './catalogue.ts';
import { asValues, distinctRows, keyed, listSql, namedColumns, needsNoKey } from './columns.ts';
import { checkCondition } from './condition.ts';
import { convertTo, equalityKey } from './conversion.ts';
import { listedColumn, orderedByColumns } from './order.ts';
import type { CheckedColumn, CheckedQuery, Checks, QueryUse, Scope } from './scope.ts';
import { checkSelect, isTable, type CheckedSelect } from './select.ts';
import { commonType } from '../values/types.ts';

const checks: Checks = { condition: checkCondition, query: checkQuery };

/** The outermost scope of a statement. */
export function newScope(context: CompileContext, options: { writable?: boolean } = {}): Scope {
  const writable = options.writable ?? false;
  // Scopes spread from this one keep the same compilation object, so the alias count and the list
  // of reads run on through the whole statement and no alias number is given out twice.
  return {
    compilation: { checks, context, reads: [], writable, exclusive: false, draws: false, aliases: 0 },
    tables: [],
    outer: null,
    common: new Map(),
    clause: 'values',
    grouping: null,
    seen: { aggregate: false },
  };
}

/**
 * WITH names are settled first, since the body may use them. A plain select receives its ORDER BY,
 * because the items may be expressions over its tables; a union is built first and then sorted by
 * its result columns alone.
 */
export function checkQuery(query: Query, outer: Scope, use: QueryUse = 'statement'): CheckedQuery {
  const scope = addCommonTables(query.with, outer);
  // A union has no TOP of its own, so its ORDER BY is refused in every use but a statement.
  if (use !== 'statement' && query.orderBy.length && !(query.body.kind === 'select' && query.body.top)) {
    throw new SqlError(
      1033,
      'The ORDER BY clause is invalid in views, inline functions, derived tables, subqueries, and common table expressions, unless TOP, OFFSET or FOR XML is also specified.',
      15,
    );
  }
  refuseNumbers(query.body, use === 'statement' && !query.orderBy.length);
  const checked =
    query.body.kind === 'select'
      ? checkSelect(query.body, query.orderBy, scope, use)
      : orderUnion(checkBody(query.body, scope, use), query.orderBy);
  // The count is taken from the checked columns, not from the items as written. EXISTS has a use
  // of its own and is not held to one column.
  if (use === 'subquery' && checked.columns.length !== 1) {
    throw new SqlError(
      116,
      'Only one expression can be specified in the select list when the subquery is not introduced with EXISTS.',
    );
  }
  return checked;
}

/** Sequences number the rows of plain selects only, and each row once, however often NEXT VALUE FOR stands in it. */
function refuseNumbers(body: QueryBody, isPlain: boolean): void {
  // Both sides are passed on as not plain, so a single NEXT VALUE FOR as an item on either side is
  // enough for the refusal.
  if (body.kind === 'union') {
    refuseNumbers(body.left, false);
    refuseNumbers(body.right, false);
    return;
  }
  const sequences = body.items.flatMap((item) =>
    item.kind !== 'star' && item.expression.kind === 'next-value'
      ? [item.expression.sequence.parts.at(-1)!.toLowerCase()]
      : [],
  );
  // Sequences are compared by the last part of their name in lower case: `dbo.Seq` and `seq` give
  // two entries but a set of one, and the select is refused.
  const isAllowed = isPlain && !body.distinct && !body.top && new Set(sequences).size === sequences.length;
  if (!sequences.length || isAllowed) return;
  throw new SqlError(
    11721,
    'NEXT VALUE FOR may stand once for each sequence, in a statement without DISTINCT, UNION, TOP and ORDER BY.',
    15,
  );
}

/** The scope in which names given by WITH are known. Each use of a name stands for its query. */
export function addCommonTables(tables: CommonTable[], scope: Scope): Scope {
  if (!tables.length) return scope;
  // The copy keeps the new names inside this query; the enclosing scope's map stays as it was. A
  // name already known from outside is replaced here, and only a repeat within the same list
  // counts as a duplicate.
  const common = new Map(scope.common);
  const own = new Set<string>();
  for (const table of tables) {
    const name = table.name.toLowerCase();
    if (own.has(name)) {
      throw new SqlError(239, `Duplicate common table expression name '${table.name}' was specified.`);
    }
    own.add(name);
    refuseRecursion(table);
    // The map is still being filled, so each query sees the names listed before it but not its own
    // or later ones. Its name must therefore be set only after the check.
    const query = checkQuery(table.query, { ...scope, common }, 'common');
    common.set(name, { sql: query.sql, columns: namedColumns(query.columns, table.columns, table.name) });
  }
  return { ...scope, common };
}

/** Inside its own query a name means itself, also where a table is called the same. */
function refuseRecursion({ name, query }: CommonTable): void {
  // Only a name of one part can mean the WITH name: under `with notes as (…)`, reading `notes`
  // inside is refused, while `dbo.notes` gets past this test.
  const isItself = (node: { kind?: string; name?: unknown }) => {
    const parts = node.kind === 'table' ? (node.name as ObjectName).parts : [];
    return parts.length === 1 && sameName(parts[0]!, name);
  };
  if (!someNode(query, isItself)) return;
  throw new SqlError(
    252,
    `Recursive common table expression '${name}' does not contain a top-level UNION ALL operator.`,
  );
}

function checkBody(body: QueryBody, scope: Scope, use: QueryUse): CheckedSelect {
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
  // Names come from the left side, so those are what ORDER BY can use. A column stays without a
  // type only if both sides are a bare NULL, and it is nullable as soon as one side is.
  const common = left.columns.map((column, index): CheckedColumn => {
    const other = right.columns[index]!;
    const types = [column.type, other.type];
    const type = types.every((one) => one === null) ? null : commonType(types);
    return { name: column.name, type, nullable: column.nullable || other.nullable };
  });
  const columns = isTable(use) ? keyed(common) : common;
  const sides = [left, right].map((side, index) => {
    // SQLite reads a chain of unions from left to right. For 1, 1 UNION ALL (2 UNION 2) the result
    // is 1, 1, 2; written flat, the last UNION would also merge the ones and leave 1, 2. A limited
    // side is wrapped because SQLite takes LIMIT only after the whole chain.
    const isNested = index === 1 && body.right.kind === 'union';
    return sideSql(side, columns, isNested || side.limited || isTable(use));
  });
  // Two sides of one row each can still give two rows, so a union never counts as single.
  const shared = { columns, single: false, assigned: null, limited: false };
  if (body.all) return { ...shared, sql: sides.join(' union all ') };
  // SQLite's own UNION compares the stored values, which is right only if no column needs a key
  // for equality. Otherwise all rows are kept at first and distinctRows removes the repeats.
  if (columns.every((column) => needsNoKey(column, equalityKey))) {
    return { ...shared, sql: sides.join(' union ') };
  }
  return { ...shared, sql: distinctRows(sides.join(' union all '), columns) };
}

/** One side of a UNION with its columns converted to the common types. */
function sideSql(side: CheckedSelect, columns: CheckedColumn[], inBrackets: boolean): string {
  const values = asValues(side.columns);
  const converted = values.map((value, index) => {
    const type = columns[index]!.type;
    return type ? convertTo(value, type) : value;
  });
  // If no conversion changed a column's text, the side can stand as it is, without a further
  // select around it.
  const isSame = converted.every((value, index) => value.sql === values[index]!.sql);
  return isSame && !inBrackets ? side.sql : `select ${listSql(converted, columns)} from (${side.sql})`;
}

function orderUnion(part: CheckedSelect, orderBy: OrderItem[]): CheckedSelect {
  const terms = orderBy.map((item) => {
    // A number gives its place less one, so `order by 2` yields index 1, and a number out of range
    // already fails inside listedColumn with 108. Null is left for anything that is neither a
    // place nor a listed name, such as `price + 1`.
    const index = listedColumn(item.expression, part.columns);
    if (index === null) {
      throw new SqlError(
        104,
        'ORDER BY items must appear in the select list if the statement contains a UNION, INTERSECT or EXCEPT operator.',
        15,
      );
    }
    return { index, descending: item.descending };
  });
  // With no terms the text comes back unchanged, so unions without ORDER BY take this way too.
  return { ...part, sql: orderedByColumns(part.sql, terms, part.columns) };
}
