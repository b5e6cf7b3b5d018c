/**
 * Values: names and types settled, conversions written out, errors numbered, and the SQLite text made in the same
 * walk. Texts hold literals as they are stored and variables by name, so they may be put together in any order.
 */
import { findObject, missingObject } from './names.ts';
import { UTC_STYLE } from '../values/dates.ts';
import { aggregateSql, arithmeticSql, convertSql, negateSql, textSql } from '../values/sql.ts';
import type { Expression, Query, WindowFrame } from '../tree/nodes.ts';
import { someNode } from '../tree/walk.ts';
import { SqlError, type SqlType } from '../types.ts';
import {
  comparedBy,
  comparedType,
  comparison,
  convertTo,
  equalityKey,
  orderKey,
  wholeSql,
} from './conversion.ts';
import { scalarFunction } from './functions.ts';
import { resolveColumn, type Checked, type Scope } from './scope.ts';
import { isVariantFunction, sessionFunction, sessionValue } from './session-functions.ts';
import {
  aggregateType,
  arithmeticType,
  assertConverts,
  commonType,
  isText,
  numberType,
  textType,
} from '../values/types.ts';
import { undeclaredVariable, variableSql } from './variables.ts';

/**
 * Picks the one member of the Expression union with the given kind, so each helper below has the
 * fields of its own node without testing the kind again.
 */
type Of<Kind extends Expression['kind']> = Extract<Expression, { kind: Kind }>;

/** Functions whose first argument is a part of a date and no value. */
const datePartFunctions = new Set(['DATEADD', 'DATEDIFF', 'DATENAME', 'DATEPART']);

/**
 * Whatever the kind, the result has one shape: a type (null for the bare NULL), whether the value
 * may be NULL, and its SQLite text. A constant also carries `literal`, the value as written, on
 * which signed, operandType and cast rely. Helpers call back in here for their operands, so the
 * types of the parts are settled before the type of the whole.
 */
export function checkExpression(expression: Expression, scope: Scope): Checked {
  // In a grouped query an expression is first compared as a whole with the GROUP BY items. Without
  // this, YEAR(day) would be taken apart and its column day judged alone, although only the year
  // is grouped. Columns skip the step, since resolveColumn gets the grouping with the scope.
  if (scope.grouping?.size && expression.kind !== 'column') {
    const grouped = groupedExpression(expression, scope);
    if (grouped) return grouped;
  }
  switch (expression.kind) {
    case 'number':
      return numberLiteral(expression.text);
    case 'text': {
      const type = textType(expression.value, expression.national);
      return { type, nullable: false, sql: textSql(expression.value), literal: expression.value };
    }
    case 'null':
      // The missing type tells a bare NULL from a typed value that happens to be NULL. The places
      // that combine values give it a type later.
      return { type: null, nullable: true, sql: 'NULL' };
    case 'variable':
      return variable(expression.name, scope);
    case 'column':
      return column(expression, scope);
    case 'sign':
      return signed(expression, scope);
    case 'arithmetic':
      return arithmetic(expression, scope);
    case 'call':
      return call(expression, scope);
    case 'aggregate':
      return aggregate(expression, scope);
    case 'window':
      return window(expression, scope);
    case 'cast':
      return cast(expression, scope);
    case 'case':
      return comparedChoice(expression, scope);
    case 'searched-case': {
      // asCompared only reads the tree, so no branch has been checked yet when the shorter form is
      // chosen, and none is checked twice.
      const compared = asCompared(expression);
      if (compared) return comparedChoice(compared, scope);
      const branches = expression.branches.map(({ when, then }) => ({
        when: scope.compilation.checks.condition(when, scope),
        then: checkExpression(then, scope),
      }));
      return choice(branches, otherwise(expression.otherwise, scope));
    }
    case 'iif': {
      const when = scope.compilation.checks.condition(expression.condition, scope);
      const then = checkExpression(expression.then, scope);
      return choice([{ when, then }], checkExpression(expression.otherwise, scope));
    }
    case 'subquery':
      return scalarSubquery(expression.query, scope);
    case 'next-value':
      return nextValue(expression, scope);
  }
}

// ── literals, variables, columns ─────────────────────────────────────────────────────────────────────────────

function numberLiteral(text: string): Checked {
  const type = numberType(text);
  // The literal keeps what the stored form has lost: 1.50 is stored as 150, and only the type and
  // the written text still tell where the point was.
  return { type, nullable: false, sql: storedNumber(text, type), literal: text };
}

/**
 * Exact numbers are stored as whole numbers without their point, the scale being kept in the type
 * alone: 1.50 splits into '1' and '50' and becomes 150, and .5 becomes 5. BigInt keeps digits that
 * a JavaScript number would round. Floats go through Number instead.
 */
function storedNumber(text: string, type: SqlType): string {
  if (type.name === 'float') {
    // Number turns a text such as 1e400 into Infinity, which can't be written as a number in SQL,
    // so it ends in error 168.
    if (Number.isFinite(Number(text))) return realSql(Number(text));
    throw new SqlError(
      168,
      `The floating point value '${text}' is out of the range of computer representation (8 bytes).`,
      15,
    );
  }
  const [whole = '', fraction = ''] = text.split('.');
  return wholeSql(BigInt(`${whole}${fraction}` || '0'));
}

/**
 * SQLite reads digits alone as an INTEGER and would then divide without a fraction. A point is
 * added where neither a point nor an exponent marks the value as real: 1000 becomes 1000.0, while
 * 1e+21 stays as it is.
 */
function realSql(value: number): string {
  const text = String(value);
  return /[.e]/.test(text) ? text : `${text}.0`;
}

/**
 * Names with @@ belong to the session and never reach the declared variables. The others are
 * looked up in lower case, so the map's keys must be in lower case too. The value isn't known
 * while the text is made, hence nullable in every case.
 */
function variable(name: string, scope: Scope): Checked {
  if (name.startsWith('@@')) return sessionValue(name);
  const found = scope.compilation.context.variables.get(name.toLowerCase());
  if (!found) throw undeclaredVariable(name);
  return { type: found.type, nullable: true, sql: variableSql(name) };
}

/**
 * Passes on the column's key beside its text. A column of variant type is refused wherever it is
 * used directly; only cast, which asks checkVariant first, can take one.
 */
function column(expression: Of<'column'>, scope: Scope): Checked {
  const found = resolveColumn(expression.path, scope);
  if (found.variant) throw variantRefused();
  return { type: found.type, nullable: found.nullable, sql: found.sql, key: found.key };
}

function variantRefused(): SqlError {
  return new SqlError(
    257,
    'Implicit conversion from data type sql_variant to nvarchar is not allowed. Use the CONVERT function to run this query.',
  );
}

// ── operators ────────────────────────────────────────────────────────────────────────────────────────────────

function signed(expression: Of<'sign'>, scope: Scope): Checked {
  const operand = checkExpression(expression.operand, scope);
  // A bare NULL under a sign counts as INT, so the result has a type from here on.
  const type = operand.type ?? { name: 'int' };
  const word = expression.operator === '-' ? 'minus' : 'plus';
  if (!isNumeric(type)) {
    throw new SqlError(8117, `Operand data type ${type.name} is invalid for ${word} operator.`);
  }
  // Plus changes nothing except the type of a bare NULL, so a signed constant such as +5 is still
  // a literal.
  if (expression.operator === '+') return { ...operand, type };
  // A constant is negated in its text, so -5 remains a literal. The text must begin with a digit:
  // in - -5 the operand is already -5, and another minus before it would give --5, which SQLite
  // reads as the start of a comment. Such operands go to negateSql.
  if (operand.literal !== undefined && /^\d/.test(operand.sql)) {
    return { type, nullable: false, sql: `-${operand.sql}`, literal: `-${operand.literal}` };
  }
  return { type, nullable: operand.nullable, sql: negateSql(operand.sql, type) };
}

function isNumeric(type: SqlType): boolean {
  return ['smallint', 'int', 'bigint', 'float', 'numeric'].includes(type.name);
}

/**
 * Both sides are checked before either gets its final type, because operandType looks at the
 * neighbour as well. The types found there, not the operands' own, go into both the result type
 * and the SQL text, so the two must stay in step.
 */
function arithmetic(expression: Of<'arithmetic'>, scope: Scope): Checked {
  const operands = [expression.left, expression.right].map((side) => checkExpression(side, scope));
  const [left, right] = [operands[0]!, operands[1]!];
  const leftType = operandType(left, right);
  const rightType = operandType(right, left);
  return {
    type: arithmeticType(expression.operator, leftType, rightType),
    nullable: left.nullable || right.nullable,
    sql: arithmeticSql(expression.operator, left.sql, leftType, right.sql, rightType),
  };
}

/** A bare NULL takes the other side's type. A whole literal beside an exact decimal counts by its digits. */
function operandType(operand: Checked, other: Checked): SqlType {
  // With NULL on both sides there is no type to borrow, and INT is taken.
  if (operand.type === null) return other.type ?? { name: 'int' };
  // In 12 * price the literal 12 counts as numeric(2, 0) and not as an INT with its full width,
  // which keeps the precision of the result small. The minus of a negated literal is no digit and
  // is left out of the count.
  if (operand.type.name === 'int' && operand.literal !== undefined && other.type?.name === 'numeric') {
    return { name: 'numeric', precision: operand.literal.replace('-', '').length, scale: 0 };
  }
  return operand.type;
}

// ── functions ────────────────────────────────────────────────────────────────────────────────────────────────

function call(expression: Of<'call'>, scope: Scope): Checked {
  // Arguments are checked first, then the name is sought among the variant functions, the session
  // functions and the scalar functions, in this order. An error inside an argument is therefore
  // reported before an unknown function name.
  const name = expression.name.toUpperCase();
  const given = expression.arguments.map((argument, index): Checked => {
    // The parser gives a date part as a column. Checking day in DATEADD(day, 1, x) as an
    // expression would look for a column called day.
    if (index === 0 && datePartFunctions.has(name)) return datePart(argument, name);
    return checkExpression(argument, scope);
  });
  if (isVariantFunction(name)) throw variantRefused();
  const ofSession = sessionFunction(name, given, scope);
  if (ofSession) return ofSession;

  const found = scalarFunction(name, given);
  if (!found) throw new SqlError(195, `'${expression.name}' is not a recognized built-in function name.`, 15);
  // The rule names a type for each argument it wants converted; null leaves the text alone. The
  // order of the arguments is kept, as the rule's sql function takes them by position.
  const texts = given.map((argument, index) => {
    const type = found.convert[index];
    return type ? convertTo(argument, type).sql : argument.sql;
  });
  return { type: found.type, nullable: found.nullable, sql: found.sql(texts) };
}

/**
 * Carries the name of the part in `literal`, where the rules for dates read it. The SQL text is
 * only a placeholder, and nullable is false so that the part doesn't make the function's result
 * nullable.
 */
function datePart(argument: Expression, name: string): Checked {
  if (argument.kind !== 'column' || argument.path.length !== 1) {
    throw new SqlError(1023, `Invalid parameter 1 specified for ${name.toLowerCase()}.`, 15);
  }
  return { type: null, nullable: false, sql: 'NULL', literal: argument.path[0]! };
}

function cast(expression: Of<'cast'>, scope: Scope): Checked {
  // checkVariant comes first because the ordinary check refuses variant values. It returns null
  // for anything else, which then takes the usual way.
  const operand = checkVariant(expression.operand, scope) ?? checkExpression(expression.operand, scope);
  const style = expression.style && checkExpression(expression.style, scope);
  // The style goes into the conversion while the text is made, so a variable or a computed style
  // can't be used, nor can NULL.
  if (style && style.literal === undefined) {
    throw new SqlError(102, 'The style of CONVERT must be a literal here.', 15);
  }
  const { type } = expression;
  // The TRY form may give NULL even for a value that is never NULL itself.
  const nullable = operand.nullable || expression.try;
  // A bare NULL has no type to convert from; it simply takes the target type, and no rule about
  // allowed conversions applies.
  if (operand.type === null) return { type, nullable, sql: 'NULL' };
  // DATETIMEOFFSET to text in UTC_STYLE skips the check of allowed conversions. Without a style
  // Number(undefined) is NaN, which equals nothing, so the check applies.
  if (!tellsInstant(operand.type, type, style?.literal)) assertConverts(operand.type, type, 'explicit');
  const options = { try: expression.try, ...(style && { style: Number(style.literal) }) };
  return { type, nullable, sql: convertSql(operand.sql, operand.type, type, options) };
}

/** The one text of a DATETIMEOFFSET that doesn't tell its offset. */
const tellsInstant = (from: SqlType, to: SqlType, style: string | undefined): boolean =>
  from.name === 'datetimeoffset' && isText(to) && Number(style) === UTC_STYLE;

/** What a real server gives as sql_variant: its text, for the CAST around it. */
function checkVariant(expression: Expression, scope: Scope): Checked | null {
  // A variant column is described here as column() would do it, but without the refusal and
  // without a key.
  if (expression.kind === 'column') {
    const found = resolveColumn(expression.path, scope);
    return found.variant ? { type: found.type, nullable: found.nullable, sql: found.sql } : null;
  }
  const name = expression.kind === 'call' ? expression.name.toUpperCase() : '';
  if (expression.kind !== 'call' || !isVariantFunction(name)) return null;
  const given = expression.arguments.map((argument) => checkExpression(argument, scope));
  // The session function is asked directly, since call() would throw for this name.
  return sessionFunction(name, given, scope);
}

/**
 * Only a sequence of the current database will do, as the text names it by its id alone. An object
 * of another kind is reported as missing.
 */
function nextValue(expression: Of<'next-value'>, scope: Scope): Checked {
  const { context } = scope.compilation;
  const sequence = findObject(expression.sequence, context);
  if (sequence?.kind !== 'sequence') throw missingObject(expression.sequence);
  if (sequence.database !== context.database.name) {
    throw new SqlError(
      11730,
      `NEXT VALUE FOR can't reach the sequence '${sequence.name}' of another database.`,
    );
  }
  // Leaves a mark on the whole compilation that this statement draws from a sequence.
  scope.compilation.draws = true;
  return { type: sequence.type, nullable: false, sql: `next_value(${sequence.id})` };
}

// ── choices ──────────────────────────────────────────────────────────────────────────────────────────────────

function otherwise(expression: Expression | null, scope: Scope): Checked {
  // A missing ELSE counts as a bare NULL, which also makes the whole CASE nullable.
  return expression ? checkExpression(expression, scope) : { type: null, nullable: true, sql: 'NULL' };
}

/** SQLite works the subject out once where all branches compare it in one type: the sort keys of texts are dear. */
function comparedChoice({ subject, branches, otherwise: last }: Of<'case'>, scope: Scope): Checked {
  const value = checkExpression(subject, scope);
  // Each branch is compared in a type settled between the subject and that branch alone. `side` is
  // the subject's text in that type and `by` the branch's.
  const checked = branches.map(({ when, then }) => {
    const other = checkExpression(when, scope);
    const type = comparedType(value, other);
    return {
      other,
      then: checkExpression(then, scope),
      side: comparedBy(value, type),
      by: comparedBy(other, type),
    };
  });
  const side = checked[0]!.side;
  // Equal texts of the subject mean that one evaluation serves all branches: case side when by
  // then. If an INT subject meets branches that need different types, its texts may differ; then
  // each branch gets a full comparison and no subject is written after case.
  const isOneType = checked.every((branch) => branch.side === side);
  const whens = checked.map(({ other, then, by }) => ({
    when: isOneType ? by : comparison('=', value, other),
    then,
  }));
  return choice(whens, otherwise(last, scope), isOneType ? ` ${side}` : '');
}

/** CASE WHEN kind = N'a' THEN … WHEN kind = N'b' THEN …: all about one column, as most are. */
function asCompared({ at, branches, otherwise: last }: Of<'searched-case'>): Of<'case'> | null {
  // Rewrites the tree only when each branch tests the same column for equality with a literal on
  // the right; otherwise null sends the caller back to the general form. Both forms compare with
  // =, so a NULL column matches no branch in either.
  const conditions = branches.map(({ when }) => when);
  const isLiteral = ({ kind }: Expression) => kind === 'text' || kind === 'number';
  const subjects = conditions.flatMap((when) =>
    when.kind === 'compare' && when.operator === '=' && when.left.kind === 'column' && isLiteral(when.right)
      ? [when.left]
      : [],
  );
  const [subject] = subjects;
  const name = subject?.path.join('.');
  // flatMap drops each condition of another shape, so a shorter list means that at least one
  // didn't fit. This also makes the cast to `right` below hold.
  if (!subject || subjects.length < branches.length) return null;
  // Names are compared as written. Kind beside kind, or t.kind beside kind, keeps the general
  // form.
  if (subjects.some(({ path }) => path.join('.') !== name)) return null;
  return {
    kind: 'case',
    at,
    subject,
    branches: branches.map(({ when, then }) => ({ when: (when as { right: Expression }).right, then })),
    otherwise: last,
  };
}

/**
 * Shared by all forms of CASE and by IIF. The type comes from all results together, ELSE included,
 * and each result is converted to it. This is needed because exact decimals are stored without
 * their point: 1 and 2.5 are held as 1 and 25, which mean nothing side by side until both have one
 * scale. A `subject` must bring its own leading space.
 */
function choice(branches: { when: string; then: Checked }[], last: Checked, subject = ''): Checked {
  const values = [...branches.map((branch) => branch.then), last];
  // Bare NULLs alone give no type to the result. One typed value is enough, even in ELSE.
  if (values.every((value) => value.type === null)) {
    throw new SqlError(
      8133,
      'At least one of the result expressions in a CASE specification must be an expression other than the NULL constant.',
    );
  }
  const type = commonType(values.map((value) => value.type));
  const texts = branches.map(({ when, then }) => `when ${when} then ${convertTo(then, type).sql}`);
  return {
    type,
    nullable: values.some((value) => value.nullable),
    sql: `case${subject} ${texts.join(' ')} else ${convertTo(last, type).sql} end`,
  };
}

// ── aggregates and windows ───────────────────────────────────────────────────────────────────────────────────

/** An expression that GROUP BY names as a whole, such as YEAR(day), may stand in the select list as it is. */
function groupedExpression(expression: Expression, scope: Scope): Checked | null {
  if (!['call', 'arithmetic', 'cast', 'case', 'searched-case', 'iif'].includes(expression.kind)) return null;
  // The expression is checked as if nothing were grouped, and its SQLite text is sought among the
  // texts of the GROUP BY items, so those must be made by the same walk. For YEAR(day) + 1 the
  // whole isn't found; the ordinary walk then reaches YEAR(day) as an operand and finds it there.
  const free = checkExpression(expression, { ...scope, grouping: null });
  return scope.grouping!.has(free.sql) ? free : null;
}

function aggregate(expression: Of<'aggregate'>, scope: Scope): Checked {
  assertAggregateAllowed(scope);
  // Tells the owner of the scope that an aggregate was met. aggregatedArgument reads the same flag
  // to find one aggregate inside another.
  scope.seen.aggregate = true;
  const { name, distinct } = expression;
  if (!expression.argument) return { type: { name: 'int' }, nullable: false, sql: 'count(*)' };
  const argument = aggregatedArgument(expression.argument, scope);
  const type = aggregateType(name, argumentType(argument, name));
  // Over no rows COUNT gives 0, while the other aggregates give NULL.
  return {
    type,
    nullable: name !== 'count',
    sql: aggregateSql(name, distinct, argument.sql, argumentType(argument, name)),
  };
}

/**
 * Aggregates have no neighbour from which a bare NULL could take a type, so it is an error.
 */
function argumentType(argument: Checked, name: string): SqlType {
  if (argument.type) return argument.type;
  throw new SqlError(8117, `Operand data type NULL is invalid for ${name} operator.`);
}

function aggregatedArgument(expression: Expression, scope: Scope): Checked {
  // A fresh `seen` makes the flag tell about this argument alone; the shared one has already been
  // set by the aggregate around it. Grouping is switched off because an aggregate reads the rows
  // before they are grouped, where all columns may be used.
  const seen = { aggregate: false };
  const inner: Scope = { ...scope, grouping: null, seen };
  const argument = checkExpression(expression, inner);
  if (seen.aggregate || holdsSubquery(expression)) {
    throw new SqlError(
      130,
      'Cannot perform an aggregate function on an expression containing an aggregate or a subquery.',
    );
  }
  assertOwnColumns(expression, scope);
  return argument;
}

/** SQLite would count such an aggregate to the query outside without a word. */
function assertOwnColumns(expression: Expression, scope: Scope): void {
  const isOuter = (path: string[]) => {
    const column = resolveColumn(path, { ...scope, grouping: null });
    // Columns are compared as objects, so resolveColumn must return the very object held in the
    // table's list. A copy would make a column of this query look like an outer one.
    return !scope.tables.some((table) => table.columns.includes(column));
  };
  if (!someNode(expression, (node) => node.kind === 'column' && isOuter((node as Of<'column'>).path))) return;
  throw new SqlError(
    8124,
    'Multiple columns are specified in an aggregated expression containing an outer reference. If an expression being aggregated contains an outer reference, then that outer reference must be the only column referenced in the expression.',
  );
}

const subqueryKinds = new Set(['subquery', 'in-query', 'exists']);

function holdsSubquery(expression: Expression): boolean {
  return someNode(expression, (node) => subqueryKinds.has(node.kind ?? ''));
}

/**
 * Goes by the clause in which the aggregate stands. SELECT, HAVING and ORDER BY let it pass; the
 * others throw, each with its own error, except that WHERE and VALUES share one.
 */
function assertAggregateAllowed(scope: Scope): void {
  switch (scope.clause) {
    case 'select':
    case 'having':
    case 'order by':
      return;
    case 'on':
      throw new SqlError(
        1015,
        'An aggregate cannot appear in an ON clause unless it is in a subquery contained in a HAVING clause or select list, and the column being aggregated is an outer reference.',
        15,
      );
    case 'group by':
      throw new SqlError(
        144,
        'Cannot use an aggregate or a subquery in an expression used for the group by list of a GROUP BY clause.',
        15,
      );
    case 'set':
      throw new SqlError(157, 'An aggregate may not appear in the set list of an UPDATE statement.', 15);
    case 'where':
    case 'values':
      throw new SqlError(
        147,
        'An aggregate may not appear in the WHERE clause unless it is in a subquery contained in a HAVING clause or a select list, and the column being aggregated is an outer reference.',
        15,
      );
  }
}

/**
 * Unlike aggregate(), this leaves scope.seen alone, so a windowed sum doesn't mark the query as
 * aggregated. The argument is checked in the unchanged scope, which lets SUM(SUM(x)) OVER () hold
 * an ordinary aggregate.
 */
function window(expression: Of<'window'>, scope: Scope): Checked {
  if (scope.clause !== 'select' && scope.clause !== 'order by') {
    throw new SqlError(4108, 'Windowed functions can only appear in the SELECT or ORDER BY clauses.', 15);
  }
  const called = expression.function;
  // Partitions need a key that is equal for equal values, and the order below a key that sorts
  // them, so the two lists use different functions.
  const partition = expression.partitionBy.map((item) => equalityKey(checkExpression(item, scope)));
  const order = expression.orderBy.map((item) => {
    const value = checkExpression(item.expression, scope);
    return `${orderKey(value)}${item.descending ? ' desc' : ''}`;
  });
  const over = [
    partition.length ? `partition by ${partition.join(', ')}` : '',
    order.length ? `order by ${order.join(', ')}` : '',
    expression.frame ? frameSql(expression.frame) : '',
  ];
  // Parts left out are empty texts and are filtered away, so OVER () becomes over () with no stray
  // spaces.
  const overSql = ` over (${over.filter(Boolean).join(' ')})`;

  if (called.name === 'row_number') {
    if (!order.length) {
      throw new SqlError(4112, "The function 'ROW_NUMBER' must have an OVER clause with ORDER BY.", 15);
    }
    return { type: { name: 'bigint' }, nullable: true, sql: `row_number()${overSql}` };
  }
  if (!called.argument) return { type: { name: 'int' }, nullable: true, sql: `count(*)${overSql}` };
  const argument = checkExpression(called.argument, scope);
  const type = argumentType(argument, called.name);
  return {
    type: aggregateType(called.name, type),
    nullable: true,
    sql: aggregateSql(called.name, false, argument.sql, type, overSql),
  };
}

/** Ends count from the current row: negative before it, null without limit. */
function frameSql(frame: WindowFrame): string {
  // From -2 to 0 gives rows between 2 preceding and current row. `side` matters only for null,
  // where the offset has no sign to tell the direction.
  const end = (offset: number | null, side: 'preceding' | 'following') => {
    if (offset === null) return `unbounded ${side}`;
    if (offset === 0) return 'current row';
    return `${Math.abs(offset)} ${offset < 0 ? 'preceding' : 'following'}`;
  };
  return `rows between ${end(frame.from, 'preceding')} and ${end(frame.to, 'following')}`;
}

// ── subqueries ───────────────────────────────────────────────────────────────────────────────────────────────

function scalarSubquery(query: Query, scope: Scope): Checked {
  // A query known to give a single row is used as it is. Otherwise an outer select counts the
  // rows: above one it raises error 512, with one row max(c1) is that row's value, and with none
  // it is NULL, which is why the result is nullable. The inner text must name its column c1.
  const checked = scope.compilation.checks.query(query, scope, 'subquery');
  const column = checked.columns[0]!;
  // This text is put between single quotes in the SQL, so an apostrophe in it would have to be
  // doubled.
  const many =
    'Subquery returned more than 1 value. This is not permitted when the subquery follows =, !=, <, <= , >, >= or when the subquery is used as an expression.';
  return {
    type: column.type,
    nullable: true,
    sql: checked.single
      ? `(${checked.sql})`
      : `(select case when count(*) > 1 then raise_error(512, '${many}') else max(c1) end from (${checked.sql}))`,
  };
}
