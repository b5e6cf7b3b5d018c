/**
 * Values and conditions. Conditions are no values and values no conditions, yet both may stand in parentheses:
 * so the rules for conditions read either, and ask what came at the place where only one is right.
 */
import type {
  AggregateName,
  Condition,
  Expression,
  OrderItem,
  WindowFrame,
  WindowFunction,
} from './nodes.ts';
import { parseType } from './parse-type.ts';
import type { Reader } from './reader.ts';

/**
 * The common result of the rules from parseOr down to parsePrimary. A caller that needs one side
 * settles it with asCondition or asExpression.
 */
type Either = Expression | Condition;

/**
 * The element type rejects a name that is no condition kind, but does not notice a missing one. A
 * new kind of condition must be added here, or isCondition takes it for a value and asCondition
 * fails on it.
 */
const conditionKinds: ReadonlySet<string> = new Set<Condition['kind']>([
  'and',
  'or',
  'not',
  'compare',
  'is-null',
  'in-list',
  'in-query',
  'between',
  'like',
  'exists',
]);

function isCondition(node: Either): node is Condition {
  return conditionKinds.has(node.kind);
}

// ── conditions ───────────────────────────────────────────────────────────────────────────────────────────────

export function parseCondition(reader: Reader): Condition {
  return asCondition(reader, parseOr(reader));
}

/**
 * Turns a value where a condition must stand into error 4145, so `WHERE a` fails here although
 * parseOr read it without complaint.
 */
function asCondition(reader: Reader, node: Either): Condition {
  if (isCondition(node)) return node;
  // The message names the first unread token. Where that token has an empty value, the text found
  // at the node's own start is used instead.
  const near = reader.next.value || reader.written(node.at);
  return reader.fail(
    4145,
    `An expression of non-boolean type specified in a context where a condition is expected, near '${near}'.`,
  );
}

/**
 * Precedence comes from the nesting: OR calls AND, AND calls NOT, NOT calls the predicates. So `a
 * = 1 OR b = 2 AND c = 3` becomes or(a = 1, and(b = 2, c = 3)).
 */
const parseOr = (reader: Reader): Either => parseJoined(reader, 'or', parseAnd);
const parseAnd = (reader: Reader): Either => parseJoined(reader, 'and', parseNot);

/**
 * Builds a chain to the left: `x AND y AND z` becomes and(and(x, y), z), and both nodes carry the
 * start of x. Without a joining word the single part is returned unchecked, so it may still be a
 * value.
 */
function parseJoined(reader: Reader, kind: 'and' | 'or', parsePart: (reader: Reader) => Either): Either {
  const at = reader.at;
  let node = parsePart(reader);
  while (reader.sees(kind.toUpperCase())) {
    // Checked before the keyword is taken, so that the error is reported near AND or OR and not
    // near the token behind it.
    const left = asCondition(reader, node);
    reader.take();
    node = { kind, at, left, right: asCondition(reader, parsePart(reader)) };
  }
  return node;
}

/**
 * NOT binds looser than a comparison: `NOT a = 1` negates the whole of `a = 1`. The call to itself
 * allows `NOT NOT a = 1`.
 */
function parseNot(reader: Reader): Either {
  const at = reader.at;
  if (!reader.accept('NOT')) return parsePredicate(reader);
  return { kind: 'not', at, operand: asCondition(reader, parseNot(reader)) };
}

/**
 * Maps the spellings to six operators, so the tree holds one form for each meaning: `!=` is stored
 * as `<>`, `!>` as `<=`, and `!<` as `>=`.
 */
const comparisons: Record<string, '=' | '<>' | '<' | '<=' | '>' | '>='> = {
  '=': '=',
  '<>': '<>',
  '!=': '<>',
  '<': '<',
  '<=': '<=',
  '!>': '<=',
  '>': '>',
  '>=': '>=',
  '!<': '>=',
};

function parsePredicate(reader: Reader): Either {
  const at = reader.at;
  if (reader.accept('EXISTS')) return { kind: 'exists', at, query: parseSubquery(reader) };

  // A '(' may open a value, as in `(a + 1) = 2`, or a condition, as in `(a = 1)`. Passing true
  // lets either be read, and the kind of the result decides what may follow.
  const left = parseSum(reader, true);
  const comparison = comparisons[reader.next.word];
  if (isCondition(left)) {
    // A condition cannot be an operand, so `(a = 1) = 2` and `(a = 1) IS NULL` stop here. NOT is
    // in the list because it could introduce NOT IN, NOT LIKE or NOT BETWEEN.
    if (comparison !== undefined || reader.seesOneOf(['IS', 'IN', 'LIKE', 'BETWEEN', 'NOT'])) reader.refuse();
    return left;
  }
  if (comparison !== undefined) {
    reader.take();
    // Comparisons with ALL, ANY or SOME have no node in this rule and are refused before the right
    // side is read.
    if (reader.seesOneOf(['ALL', 'ANY', 'SOME'])) reader.refuse();
    return { kind: 'compare', at, operator: comparison, left, right: parseExpression(reader) };
  }
  if (reader.accept('IS')) {
    const negated = reader.accept('NOT');
    reader.expect('NULL');
    return { kind: 'is-null', at, operand: left, negated };
  }

  // Here NOT stands before the keyword, unlike IS NOT NULL, so it has to be taken before IN,
  // BETWEEN and LIKE are tried.
  const negated = reader.accept('NOT');
  if (reader.accept('IN')) return parseIn(reader, at, left, negated);
  if (reader.accept('BETWEEN')) {
    // parseExpression stops at AND, because AND is no operator on values. In `a BETWEEN 1 AND 2
    // AND b = 3` the first AND therefore separates the bounds, and the second is left for
    // parseJoined.
    const low = parseExpression(reader);
    reader.expect('AND');
    return { kind: 'between', at, operand: left, low, high: parseExpression(reader), negated };
  }
  if (reader.accept('LIKE')) {
    const pattern = parseExpression(reader);
    const escape = reader.accept('ESCAPE') ? parseExpression(reader) : null;
    return { kind: 'like', at, operand: left, pattern, escape, negated };
  }
  // A NOT was consumed but none of its three keywords followed. Without this test `a NOT` would
  // pass as plain `a`.
  if (negated) reader.refuse();
  return left;
}

/**
 * The test only looks ahead, since parseSubquery and group each read the '(' themselves. With
 * doubled parentheses, `IN ((SELECT …))` becomes a list whose one item is a subquery.
 */
function parseIn(reader: Reader, at: number, operand: Expression, negated: boolean): Condition {
  if (reader.sees('(', 'SELECT')) {
    return { kind: 'in-query', at, operand, query: parseSubquery(reader), negated };
  }
  return { kind: 'in-list', at, operand, items: reader.group(() => parseExpression(reader)), negated };
}

// ── values ───────────────────────────────────────────────────────────────────────────────────────────────────

/** A value by itself: only so may a sequence give its next number, never inside a condition or another value. */
export function parseWholeValue(reader: Reader): Expression {
  const { at } = reader;
  // The '(' is consumed only when the sequence words follow directly. For `(a + 1) * 2` it must
  // stay unread, because parseExpression needs the whole text to find the operator after the ')'.
  if (reader.sees('(', 'NEXT', 'VALUE', 'FOR')) {
    reader.expect('(');
    const inner = parseWholeValue(reader);
    reader.expect(')');
    return inner;
  }
  if (!reader.accept('NEXT', 'VALUE', 'FOR')) return parseExpression(reader);
  return { kind: 'next-value', at, sequence: reader.objectName() };
}

export function parseExpression(reader: Reader): Expression {
  return asExpression(reader, parseSum(reader, false));
}

/**
 * With `either` false the value rules produce no condition, and this merely narrows the type. It
 * refuses in earnest for a left operand read with `either` true, such as `(a = 1) + 2`.
 */
function asExpression(reader: Reader, node: Either): Expression {
  return isCondition(node) ? reader.refuse() : node;
}

/** `either`: may the first operand be a condition in parentheses? It is one only when no sign follows. */
function parseSum(reader: Reader, either: boolean): Either {
  const at = reader.at;
  let node = parseProduct(reader, either);
  while (reader.sees('+') || reader.sees('-')) {
    // Taking the node so far as left operand groups from the left: `10 - 4 - 3` becomes (10 - 4) -
    // 3, which is 3 and not 9. The later operands are read with false, as only the first may be a
    // condition.
    const left = asExpression(reader, node);
    const operator = reader.take().word as '+' | '-';
    node = {
      kind: 'arithmetic',
      at,
      operator,
      left,
      right: asExpression(reader, parseProduct(reader, false)),
    };
  }
  return node;
}

/**
 * Binds tighter than parseSum, which calls it for each operand: `1 + 2 * 3` becomes 1 + (2 * 3).
 * Within the level it groups from the left, so `8 / 4 * 2` is (8 / 4) * 2.
 */
function parseProduct(reader: Reader, either: boolean): Either {
  const at = reader.at;
  let node = parseSigned(reader, either);
  while (reader.sees('*') || reader.sees('/') || reader.sees('%')) {
    const left = asExpression(reader, node);
    const operator = reader.take().word as '*' | '/' | '%';
    node = {
      kind: 'arithmetic',
      at,
      operator,
      left,
      right: asExpression(reader, parseSigned(reader, false)),
    };
  }
  return node;
}

/**
 * A sign binds tighter than `*`, so `-a * b` is (-a) * b. After a sign only a value may follow,
 * hence the false in the inner call.
 */
function parseSigned(reader: Reader, either: boolean): Either {
  const at = reader.at;
  if (reader.sees('-') || reader.sees('+')) {
    const operator = reader.take().word as '-' | '+';
    return { kind: 'sign', at, operator, operand: asExpression(reader, parseSigned(reader, false)) };
  }
  // COLLATE DATABASE_DEFAULT behind a value is read and dropped, leaving no trace in the tree.
  // Another collation stays unread, and so does one behind a condition.
  const node = parsePrimary(reader, either);
  // All databases here have the same one.
  if (!isCondition(node)) reader.accept('COLLATE', 'DATABASE_DEFAULT');
  return node;
}

function parsePrimary(reader: Reader, either: boolean): Either {
  const token = reader.next;
  const at = token.at;
  switch (token.kind) {
    case 'number':
      reader.take();
      // The digits are kept as text, so nothing is rounded by conversion to a JavaScript number.
      return { kind: 'number', at, text: token.value };
    case 'text':
      // Windows-1252 is what such a literal can hold; the rest would be stored as question marks.
      if (!isWesternText(token.value)) reader.refuse(token, `Write N'${token.value.slice(0, 40)}'.`);
      reader.take();
      return { kind: 'text', at, value: token.value, national: false };
    case 'national-text':
      reader.take();
      return { kind: 'text', at, value: token.value, national: true };
    case 'variable':
      reader.take();
      return { kind: 'variable', at, name: token.value };
    case 'sign':
      // parseSigned has already taken a leading `+` or `-`, so among the signs only '(' can begin
      // a value here.
      return token.value === '(' ? parseParentheses(reader, either) : reader.refuse();
    case 'name':
    case 'word':
      return parseWord(reader);
    case 'end':
      return reader.refuse();
  }
}

/**
 * ASCII and U+00A0 to U+00FF pass as ranges; the single characters lie elsewhere in Unicode and
 * must be listed. So '€' and 'é' pass, while 'Ω' and the controls U+0080 to U+009F do not. An
 * empty text passes.
 */
const westernText = /^[\u0000-\u007f\u00a0-\u00ff€‚ƒ„…†‡ˆ‰Š‹ŒŽ‘’“”•–—˜™š›œžŸ]*$/u;

function isWesternText(value: string): boolean {
  return westernText.test(value);
}

function parseParentheses(reader: Reader, either: boolean): Either {
  const at = reader.at;
  // Must be tested before the '(' is consumed, because parseSubquery expects it.
  if (reader.sees('(', 'SELECT')) return { kind: 'subquery', at, query: parseSubquery(reader) };
  reader.expect('(');
  // The parentheses leave no node of their own; the nesting of the tree keeps the grouping. With
  // `either` true, `(a + 1)` comes back from parseOr as a value, and parsePredicate can still
  // compare it.
  const inner = either ? parseOr(reader) : parseExpression(reader);
  reader.expect(')');
  return inner;
}

function parseSubquery(reader: Reader) {
  reader.expect('(');
  // Reached through the reader because parse-query.ts imports this module, and importing
  // parseQuery here would close a circle.
  const query = reader.rules.query(reader);
  reader.expect(')');
  return query;
}

const aggregates: ReadonlySet<string> = new Set(['COUNT', 'SUM', 'AVG', 'MIN', 'MAX']);

/** Reserved words that are called like functions. */
const reservedFunctions: ReadonlySet<string> = new Set(['COALESCE', 'NULLIF', 'LEFT', 'RIGHT']);

/**
 * The order of the tests matters: words with a syntax of their own come first, then aggregates and
 * ROW_NUMBER, then ordinary calls. What is left is read as a column.
 */
function parseWord(reader: Reader): Expression {
  const token = reader.next;
  const at = token.at;
  switch (token.word) {
    case 'NULL':
      reader.take();
      return { kind: 'null', at };
    case 'CASE':
      return parseCase(reader);
    case 'CAST':
    case 'TRY_CAST':
      // Without '(' the word falls through to parseColumn, so a column may be called cast. CONVERT
      // has no such test and must be followed by '('.
      if (reader.ahead(1).word === '(') return parseCast(reader);
      break;
    case 'CONVERT':
    case 'TRY_CONVERT':
      return parseConvert(reader);
    case 'IIF':
      if (reader.ahead(1).word === '(') return parseIif(reader);
      break;
    default:
  }
  if (reader.ahead(1).word === '(') {
    if (aggregates.has(token.word)) return parseAggregate(reader);
    if (token.word === 'ROW_NUMBER') return parseRowNumber(reader);
    if (reservedFunctions.has(token.word) || reader.seesName()) return parseCall(reader);
  }
  return parseColumn(reader);
}

function parseColumn(reader: Reader): Expression {
  const at = reader.at;
  const path = [reader.name()];
  // Two dots in a row leave an empty part, so `a..b` gives ['a', '', 'b'] and the later parts keep
  // their places.
  while (reader.accept('.')) path.push(reader.sees('.') ? '' : reader.name());
  // A call through a dotted name, such as `dbo.f(1)`, ends here, because parseWord sends only a
  // single word directly before '(' to parseCall.
  if (reader.sees('(')) {
    reader.fail(
      4121,
      `Cannot find either column "${path[0]}" or the user-defined function or aggregate "${path.join('.')}", or the name is ambiguous.`,
      at,
    );
  }
  // Four parts are the most a column can have: database, schema, table and column.
  if (path.length > 4) reader.refuse();
  return { kind: 'column', at, path };
}

function parseCall(reader: Reader): Expression {
  // Taken as a raw token and not through name(), since LEFT and the other reserved functions also
  // arrive here. Neither the function's existence nor its number of arguments is checked.
  const { at, value } = reader.take();
  reader.expect('(');
  const given = reader.sees(')') ? [] : reader.list(() => parseExpression(reader));
  reader.expect(')');
  return { kind: 'call', at, name: value.toUpperCase(), arguments: given };
}

function parseCase(reader: Reader): Expression {
  const at = reader.at;
  reader.expect('CASE');
  // WHEN directly after CASE means that each branch holds a condition. Otherwise a subject comes
  // first and the branches hold values to compare with it.
  const subject = reader.sees('WHEN') ? null : parseExpression(reader);
  if (subject === null) {
    const branches: { when: Condition; then: Expression }[] = [];
    while (reader.accept('WHEN')) {
      const when = parseCondition(reader);
      reader.expect('THEN');
      branches.push({ when, then: parseExpression(reader) });
    }
    return { kind: 'searched-case', at, branches, otherwise: parseCaseEnd(reader) };
  }
  const branches: { when: Expression; then: Expression }[] = [];
  while (reader.accept('WHEN')) {
    const when = parseExpression(reader);
    reader.expect('THEN');
    branches.push({ when, then: parseExpression(reader) });
  }
  // `CASE a END` would reach this point with no branch. The searched form needs no such test,
  // since WHEN was already seen before its loop.
  if (branches.length === 0) reader.refuse();
  return { kind: 'case', at, subject, branches, otherwise: parseCaseEnd(reader) };
}

/**
 * null means that ELSE was not written; `ELSE NULL` gives a node of kind 'null' instead.
 */
function parseCaseEnd(reader: Reader): Expression | null {
  const otherwise = reader.accept('ELSE') ? parseExpression(reader) : null;
  reader.expect('END');
  return otherwise;
}

function parseCast(reader: Reader): Expression {
  const at = reader.at;
  const tries = reader.take().word === 'TRY_CAST';
  reader.expect('(');
  const operand = parseExpression(reader);
  reader.expect('AS');
  const type = parseType(reader, 'cast');
  reader.expect(')');
  return { kind: 'cast', at, operand, type, style: null, form: 'cast', try: tries };
}

/**
 * Gives the same 'cast' node as parseCast, though the type is written before the value and a style
 * may follow. `form` keeps the two spellings apart.
 */
function parseConvert(reader: Reader): Expression {
  const at = reader.at;
  const tries = reader.take().word === 'TRY_CONVERT';
  reader.expect('(');
  const type = parseType(reader, 'cast');
  reader.expect(',');
  const operand = parseExpression(reader);
  const style = reader.accept(',') ? parseExpression(reader) : null;
  reader.expect(')');
  return { kind: 'cast', at, operand, type, style, form: 'convert', try: tries };
}

function parseIif(reader: Reader): Expression {
  const at = reader.at;
  reader.expect('IIF', '(');
  const condition = parseCondition(reader);
  reader.expect(',');
  const then = parseExpression(reader);
  reader.expect(',');
  const otherwise = parseExpression(reader);
  reader.expect(')');
  return { kind: 'iif', at, condition, then, otherwise };
}

// ── aggregates and windows ───────────────────────────────────────────────────────────────────────────────────

function parseAggregate(reader: Reader): Expression {
  const at = reader.at;
  // The type assertion holds only because parseWord checked the word against `aggregates` before
  // calling.
  const name = reader.take().value.toLowerCase() as AggregateName;
  reader.expect('(');
  // The star is accepted for COUNT alone; in `SUM(*)` it is left to parseExpression, which refuses
  // it. A null argument therefore means COUNT(*).
  const all = name === 'count' && reader.accept('*');
  const distinct = !all && reader.accept('DISTINCT');
  const argument = all ? null : parseExpression(reader);
  reader.expect(')');
  if (!reader.sees('OVER')) return { kind: 'aggregate', at, name, distinct, argument };
  if (distinct) reader.refuse(reader.next, 'DISTINCT is not allowed with OVER.');
  return parseWindow(reader, at, { name, argument });
}

function parseRowNumber(reader: Reader): Expression {
  const at = reader.at;
  reader.expect('ROW_NUMBER', '(', ')');
  if (!reader.sees('OVER')) {
    reader.fail(10753, "The function 'row_number' must have an OVER clause.", at);
  }
  return parseWindow(reader, at, { name: 'row_number' });
}

/**
 * Reads the parts in their fixed order. `OVER ()` gives two empty lists and a null frame, where
 * null says that no ROWS clause was written.
 */
function parseWindow(reader: Reader, at: number, windowFunction: WindowFunction): Expression {
  reader.expect('OVER', '(');
  const partitionBy = reader.accept('PARTITION', 'BY') ? reader.list(() => parseExpression(reader)) : [];
  const orderBy = parseOrderBy(reader);
  const frame = reader.sees('ROWS') ? parseFrame(reader) : null;
  reader.expect(')');
  return { kind: 'window', at, function: windowFunction, partitionBy, orderBy, frame };
}

/** A distance in rows from the present one; null where the frame has no end on that side. */
function parseFrameEnd(reader: Reader, side: 'PRECEDING' | 'FOLLOWING'): number | null {
  if (reader.accept('CURRENT', 'ROW')) return 0;
  // `side` restricts only UNBOUNDED. A counted distance may point either way at both ends: `3
  // PRECEDING` gives -3 and `3 FOLLOWING` gives 3.
  if (reader.accept('UNBOUNDED', side)) return null;
  const distance = Number(reader.wholeNumber());
  // The direction word supplies the sign, so a negative number is refused; negating it would
  // silently turn the direction round.
  if (distance < 0) reader.refuse();
  if (reader.accept('PRECEDING')) return -distance;
  reader.expect('FOLLOWING');
  return distance;
}

function parseFrame(reader: Reader): WindowFrame {
  reader.expect('ROWS');
  // The short form ends at the current row: `ROWS 2 PRECEDING` gives from -2 to 0.
  if (!reader.accept('BETWEEN')) {
    if (reader.sees('UNBOUNDED', 'FOLLOWING')) reader.refuse();
    return { from: parseFrameEnd(reader, 'PRECEDING'), to: 0 };
  }
  const from = parseFrameEnd(reader, 'PRECEDING');
  reader.expect('AND');
  const to = parseFrameEnd(reader, 'FOLLOWING');
  // `BETWEEN 1 PRECEDING AND 3 PRECEDING` gives -1 and -3 and is refused, as it would end before
  // it starts. An open end is null and cannot be compared, so it is skipped.
  if (from !== null && to !== null && from > to) reader.refuse();
  return { from, to };
}

/** ORDER BY with its items, or none. */
export function parseOrderBy(reader: Reader): OrderItem[] {
  if (!reader.accept('ORDER')) return [];
  reader.expect('BY');
  return reader.list(() => {
    const at = reader.at;
    const expression = parseExpression(reader);
    const descending = reader.accept('DESC');
    // ASC is the default, so it is read and not recorded.
    if (!descending) reader.accept('ASC');
    return { at, expression, descending };
  });
}
