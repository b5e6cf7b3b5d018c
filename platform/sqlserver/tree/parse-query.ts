/** Queries: WITH, SELECT, UNION, and the tables they read. */
import type {
  CommonTable,
  Condition,
  JsonColumn,
  Query,
  QueryBody,
  Select,
  SelectItem,
  Source,
  TableHint,
} from './nodes.ts';
import { parseCondition, parseExpression, parseOrderBy, parseWholeValue } from './parse-expression.ts';
import { parseType } from './parse-type.ts';
import type { Reader } from './reader.ts';

/** A query without WITH, which only a statement or a view may begin with. */
export function parseQuery(reader: Reader): Query {
  const at = reader.at;
  // ORDER BY is read after the whole union, so it sorts the combined result and not the last
  // branch. `with` stays empty here; parseWith reads those tables separately.
  const body = parseUnion(reader);
  const orderBy = parseOrderBy(reader);
  return { at, with: [], body, orderBy };
}

/**
 * Returns an empty list when there is no WITH. `columns` is null where the names are left to the
 * query. Since each body goes through parseQuery, a WITH inside it is not accepted.
 */
export function parseWith(reader: Reader): CommonTable[] {
  if (!reader.accept('WITH')) return [];
  return reader.list(() => {
    const at = reader.at;
    const name = reader.name();
    const columns = reader.sees('(') ? reader.group(() => reader.name()) : null;
    reader.expect('AS', '(');
    const query = parseQuery(reader);
    reader.expect(')');
    return { at, name, columns, query };
  });
}

/**
 * Groups from the left and keeps ALL per step: `a UNION ALL b UNION c` becomes union(union all(a,
 * b), c), so the last step removes duplicates from everything before it.
 */
function parseUnion(reader: Reader): QueryBody {
  const at = reader.at;
  let body = parseBranch(reader);
  while (reader.accept('UNION')) {
    const all = reader.accept('ALL');
    body = { kind: 'union', at, all, left: body, right: parseBranch(reader) };
  }
  if (reader.seesOneOf(['EXCEPT', 'INTERSECT'])) reader.refuse();
  return body;
}

function parseBranch(reader: Reader): QueryBody {
  if (!reader.accept('(')) return parseSelect(reader);
  // Parentheses may hold a whole union, which is how a right operand gets a union of its own, as
  // in `a UNION ALL (b UNION c)`.
  const body = parseUnion(reader);
  reader.expect(')');
  return body;
}

/**
 * Each clause is tried once and in this order, so a clause out of place stays unread for the
 * caller. A missing one becomes null or an empty list.
 */
function parseSelect(reader: Reader): Select {
  const at = reader.at;
  reader.expect('SELECT');
  const distinct = reader.accept('DISTINCT');
  if (!distinct) reader.accept('ALL');
  const top = parseTop(reader);
  const items = reader.list(() => parseItem(reader));
  const into = reader.accept('INTO') ? reader.objectName() : null;
  const from = reader.accept('FROM') ? parseFrom(reader) : [];
  const where = parseWhere(reader);
  const groupBy = reader.accept('GROUP') ? parseGroupBy(reader) : [];
  const having = reader.accept('HAVING') ? parseCondition(reader) : null;
  return { kind: 'select', at, distinct, top, items, into, from, where, groupBy, having };
}

function parseGroupBy(reader: Reader) {
  reader.expect('BY');
  return reader.list(() => parseExpression(reader));
}

export function parseWhere(reader: Reader): Condition | null {
  return reader.accept('WHERE') ? parseCondition(reader) : null;
}

export function parseTop(reader: Reader) {
  if (!reader.accept('TOP')) return null;
  const at = reader.at;
  // Without parentheses only the number itself is taken: in `TOP 5 -a` the limit is 5 and `-a` is
  // the first item, not a subtraction.
  if (reader.next.kind === 'number') return { kind: 'number' as const, at, text: reader.take().value };
  reader.expect('(');
  const count = parseExpression(reader);
  reader.expect(')');
  if (reader.sees('PERCENT') || reader.sees('WITH', 'TIES')) reader.refuse();
  return count;
}

export function parseItem(reader: Reader): SelectItem {
  const at = reader.at;
  if (reader.accept('*')) return { kind: 'star', at, of: null };
  if (reader.next.kind === 'variable' && reader.ahead(1).word === '=') {
    const variable = reader.variable();
    reader.expect('=');
    return { kind: 'assign', at, variable, expression: parseWholeValue(reader) };
  }
  // Tried before the value rules, since parseColumn would consume `t.` and then fail on the star.
  const of = parseStarPath(reader);
  if (of !== null) return { kind: 'star', at, of };

  const expression = parseWholeValue(reader);
  const alias = reader.accept('AS') || reader.seesName() ? reader.name() : null;
  return { kind: 'item', at, expression, alias };
}

/** `alias.*`, `schema.table.*` */
function parseStarPath(reader: Reader): string[] | null {
  // Counts tokens, two for each name and its dot, and consumes nothing until the star is certain.
  // For `a.b.*` it reaches 4 and finds the star there. For `a.b` it stops at 2, finds b and
  // returns null with the reader unmoved.
  let length = 0;
  while (reader.seesName(reader.ahead(length)) && reader.ahead(length + 1).word === '.') length += 2;
  if (length === 0 || reader.ahead(length).word !== '*') return null;
  const path: string[] = [];
  for (let part = 0; part < length; part += 2) {
    path.push(reader.name());
    reader.expect('.');
  }
  reader.expect('*');
  return path;
}

// ── tables ───────────────────────────────────────────────────────────────────────────────────────────────────

export function parseFrom(reader: Reader): Source[] {
  return reader.list(() => parseJoins(reader));
}

/**
 * Joins group from the left: `a CROSS JOIN b JOIN c ON x` joins c to the result of a and b. The
 * loop ends at the first token that starts no join, ON included, which it leaves for
 * parseJoinWithCondition.
 */
function parseJoins(reader: Reader): Source {
  const at = reader.at;
  let left = parseSource(reader);
  for (;;) {
    if (reader.accept('CROSS', 'APPLY')) {
      left = { kind: 'apply', at, apply: 'cross', left, right: parseSource(reader) };
    } else if (reader.accept('OUTER', 'APPLY')) {
      left = { kind: 'apply', at, apply: 'outer', left, right: parseSource(reader) };
    } else if (reader.accept('CROSS', 'JOIN')) {
      left = { kind: 'join', at, join: 'cross', left, right: parseSource(reader), on: null };
    } else if (
      reader.accept('LEFT', 'OUTER', 'JOIN') ||
      reader.accept('LEFT', 'JOIN') // RIGHT and FULL are refused
    ) {
      left = parseJoinWithCondition(reader, at, 'left', left);
    } else if (reader.accept('INNER', 'JOIN') || reader.accept('JOIN')) {
      left = parseJoinWithCondition(reader, at, 'inner', left);
    } else return left;
  }
}

/** The right side may hold joins of its own before ON: `a JOIN b JOIN c ON … ON …`. */
function parseJoinWithCondition(reader: Reader, at: number, join: 'inner' | 'left', left: Source): Source {
  // In `a JOIN b JOIN c ON x ON y` this call reads `b JOIN c ON x` and stops at the second ON,
  // which then belongs to a. In `a JOIN b ON x JOIN c ON y` it reads only b, and the loop of the
  // outer parseJoins goes on with c.
  const right = parseJoins(reader);
  reader.expect('ON');
  return { kind: 'join', at, join, left, right, on: parseCondition(reader) };
}

function parseSource(reader: Reader): Source {
  const at = reader.at;
  if (reader.sees('(', 'VALUES')) return parseValuesTable(reader);
  if (reader.sees('(', 'SELECT') || (reader.sees('(', '(') && startsQuery(reader)))
    return parseDerived(reader);
  // What remains behind a '(' is a group of joins. It gets no alias and no node of its own.
  if (reader.accept('(')) {
    const inner = parseJoins(reader);
    reader.expect(')');
    return inner;
  }
  // Must come before objectName, because a name followed by '(' is refused below.
  if (reader.sees('OPENJSON', '(')) return parseJsonTable(reader);
  const name = reader.objectName();
  if (reader.sees('(')) reader.refuse();
  const alias = parseAlias(reader);
  return { kind: 'table', at, name, alias, hints: parseHints(reader) };
}

/**
 * Looks past a run of '(' without consuming it: `((SELECT` gives true, `((a JOIN` gives false.
 */
function startsQuery(reader: Reader): boolean {
  let distance = 0;
  while (reader.ahead(distance).word === '(') distance += 1;
  return reader.ahead(distance).word === 'SELECT';
}

/** `USING` is a plain word on the server, yet what follows the target of MERGE is never its alias. */
export function parseAlias(reader: Reader): string | null {
  if (reader.accept('AS')) return reader.name();
  // The exception for USING applies only here, where AS is absent and the word could otherwise be
  // taken as the alias.
  return reader.seesName() && !reader.sees('USING') ? reader.name() : null;
}

function parseDerived(reader: Reader): Source {
  const at = reader.at;
  reader.expect('(');
  const query = parseQuery(reader);
  reader.expect(')');
  // The alias is required; the column names after it are optional, unlike those of a VALUES table.
  const alias = parseAlias(reader) ?? reader.refuse();
  const columns = reader.sees('(') ? reader.group(() => reader.name()) : null;
  return { kind: 'derived', at, query, alias, columns };
}

function parseValuesTable(reader: Reader): Source {
  const at = reader.at;
  reader.expect('(', 'VALUES');
  const rows = parseRows(reader, () => parseExpression(reader));
  reader.expect(')');
  const alias = parseAlias(reader) ?? reader.refuse();
  const columns = reader.group(() => reader.name());
  return { kind: 'values', at, rows, alias, columns };
}

function parseJsonTable(reader: Reader): Source {
  const at = reader.at;
  reader.expect('OPENJSON', '(');
  const text = parseExpression(reader);
  const path = reader.accept(',') ? reader.textLiteral() : null;
  // WITH and its column list are required, so the form of OPENJSON without them is refused. The
  // alias comes after that list.
  reader.expect(')', 'WITH');
  const columns = reader.group((): JsonColumn => {
    const name = reader.name();
    const type = parseType(reader, 'declaration');
    return { name, type, path: reader.seesText() ? reader.textLiteral() : null };
  });
  return { kind: 'json', at, text, path, alias: parseAlias(reader), columns };
}

export function parseRows<Value>(reader: Reader, parseValue: () => Value): Value[][] {
  // The position is kept before reading, so the error points at the first row. Rows are compared
  // with the first one: `(1, 2), (3)` fails with 10709.
  const { at } = reader;
  const rows = reader.list(() => reader.group(parseValue));
  if (rows.some((row) => row.length !== rows[0]!.length)) {
    reader.fail(
      10709,
      'The number of columns for each row in a table value constructor must be the same.',
      at,
    );
  }
  return rows;
}

/**
 * HOLDLOCK and SERIALIZABLE mean the same to the server and share one value. A hint that is not
 * listed, such as NOLOCK, is refused and not ignored.
 */
const hints: Record<string, TableHint> = {
  HOLDLOCK: 'holdlock',
  SERIALIZABLE: 'holdlock',
  TABLOCK: 'tablock',
};

export function parseHints(reader: Reader): TableHint[] {
  if (!reader.accept('WITH')) return [];
  // The hints keep their written order and repeats: `WITH (HOLDLOCK, SERIALIZABLE)` gives
  // 'holdlock' twice.
  return reader.group(() => {
    const hint = hints[reader.next.word];
    if (hint === undefined) return reader.refuse();
    reader.take();
    return hint;
  });
}
