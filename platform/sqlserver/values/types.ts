/** The type that each operation gives, and which types turn into which. Knows types only, never values. */
import type { AggregateName } from '../tree/nodes.ts';
import { SqlError, type SqlType } from '../types.ts';

type Numeric = Extract<SqlType, { name: 'numeric' }>;
/**
 * Everything with a length, varbinary included. `isText` is narrower and leaves varbinary out, so
 * the two aren't interchangeable.
 */
type Text = Extract<SqlType, { name: 'nvarchar' | 'varchar' | 'varbinary' }>;
type Operator = '+' | '-' | '*' | '/' | '%';

/** Where two types meet, the one further up wins. */
const ranks: SqlType['name'][] = [
  'datetimeoffset',
  'datetime2',
  'datetime',
  'date',
  'float',
  'numeric',
  'bigint',
  'int',
  'smallint',
  'bit',
  'nvarchar',
  'varchar',
  'varbinary',
];

export function isText(type: SqlType): type is Text & { name: 'nvarchar' | 'varchar' } {
  return type.name === 'nvarchar' || type.name === 'varchar';
}

/**
 * Bit counts as a whole number here; where it may not be calculated with, `arithmeticType` and
 * `aggregateType` refuse it themselves.
 */
export function isWhole(type: SqlType): boolean {
  return ['bit', 'smallint', 'int', 'bigint'].includes(type.name);
}

export function isNumber(type: SqlType): boolean {
  return isWhole(type) || type.name === 'numeric' || type.name === 'float';
}

export function isDate(type: SqlType): boolean {
  return ['date', 'datetime', 'datetime2', 'datetimeoffset'].includes(type.name);
}

/**
 * Includes precision, scale and length, so numeric(10,2) and numeric(12,2) differ.
 * `nativeConversion` passes a value on unchanged when two of these names are equal.
 */
export function fullTypeName(type: SqlType): string {
  if (type.name === 'numeric') return `numeric(${type.precision},${type.scale})`;
  return 'length' in type ? `${type.name}(${type.length})` : type.name;
}

export function sameType(left: SqlType, right: SqlType): boolean {
  return fullTypeName(left) === fullTypeName(right);
}

/**
 * Lacks numeric and the types with a length, which `bytesOf` works out itself. Any other new type
 * needs an entry, or its size would be undefined.
 */
const fixedBytes: Partial<Record<SqlType['name'], number>> = {
  bit: 1,
  smallint: 2,
  int: 4,
  bigint: 8,
  float: 8,
  date: 3,
  datetime: 8,
  datetime2: 8,
  datetimeoffset: 10,
};

/** Bytes that a value takes on the server; for a text those of its longest value, Infinity for MAX. */
export function bytesOf(type: SqlType): number {
  if (type.name === 'numeric') {
    // Depends on the precision alone: numeric(10,2) and numeric(19,0) both take 9 bytes.
    return type.precision <= 9 ? 5 : type.precision <= 19 ? 9 : type.precision <= 28 ? 13 : 17;
  }
  if (!('length' in type)) return fixedBytes[type.name]!;
  if (type.length === 'max') return Infinity;
  return type.name === 'nvarchar' ? type.length * 2 : type.length;
}

// ── literals ─────────────────────────────────────────────────────────────────────────────────────────────────

const largestInt = 2147483647n;

/** 5 is INT, 5000000000 NUMERIC(10,0), 0.05 NUMERIC(2,2), 1e3 FLOAT. */
export function numberType(text: string): SqlType {
  if (/e/i.test(text)) return { name: 'float' };
  // '.5' has an empty whole part and '5.' an empty fraction, which is still a fraction: '5.'
  // becomes NUMERIC(1,0) and not INT.
  const [whole = '', fraction] = text.split('.');
  // Leading zeros take no precision: 0.05 has no digits before the point and two after it, hence
  // NUMERIC(2,2).
  const digits = whole.replace(/^0+/, '');
  if (fraction === undefined && BigInt(whole) <= largestInt) return { name: 'int' };
  const scale = fraction?.length ?? 0;
  // At least 1, for texts like '0.' that have no digits left to count.
  const precision = Math.max(1, digits.length + scale);
  if (precision > 38) {
    throw new SqlError(
      1007,
      `The number '${text}' is out of the range for numeric representation (maximum precision 38).`,
      15,
    );
  }
  return { name: 'numeric', precision, scale };
}

export function textType(value: string, national: boolean): SqlType {
  const most = national ? 4000 : 8000;
  // An empty text still gets length 1. Beyond the longest fixed length the type becomes MAX, so a
  // national text of 4001 units is nvarchar(max).
  const length = value.length > most ? 'max' : Math.max(1, value.length);
  return { name: national ? 'nvarchar' : 'varchar', length };
}

// ── where types meet ─────────────────────────────────────────────────────────────────────────────────────────

/** Digits that a whole number may have counts when it meets an exact decimal. */
export function asNumeric(type: SqlType): Numeric {
  if (type.name === 'numeric') return type;
  // Meant for whole types: float, dates and texts have no entry and would get an undefined
  // precision, so callers must sort them out first. The cast just satisfies the compiler.
  const precision = { bit: 1, smallint: 5, int: 10, bigint: 19 }[type.name as 'int'];
  return { name: 'numeric', precision, scale: 0 };
}

/** The type of CASE, COALESCE, UNION, VALUES and comparisons over values of several types; null is a bare NULL. */
export function commonType(types: (SqlType | null)[]): SqlType {
  const known = types.filter((type) => type !== null);
  // With nothing but bare NULLs, or no types at all, the answer is INT.
  return known.length === 0 ? { name: 'int' } : known.reduce(meet);
}

function meet(left: SqlType, right: SqlType): SqlType {
  const [first, second] =
    ranks.indexOf(left.name) <= ranks.indexOf(right.name) ? [left, right] : [right, left];
  // The lower type has to turn into the higher one by itself. An int beside a date is refused
  // here, while a varchar beside an int passes and the int wins.
  assertConverts(second, first, 'implicit');
  // `second` can't be float, which ranks above numeric, so `asNumeric` has a precision for it.
  if (first.name === 'numeric' && isNumber(second)) return meetNumeric(first, asNumeric(second));
  if ('length' in first && 'length' in second) return { name: first.name, length: longer(first, second) };
  return first;
}

function longer(left: Text, right: Text): number | 'max' {
  if (left.length === 'max' || right.length === 'max') return 'max';
  return Math.max(left.length, right.length);
}

function meetNumeric(left: Numeric, right: Numeric): Numeric {
  // Room for the longer side before the point and the longer one after it: numeric(5,2) with
  // numeric(6,4) gives 3 + 4 digits, numeric(7,4). Past 38, decimals are given up first.
  const whole = Math.max(left.precision - left.scale, right.precision - right.scale);
  const scale = Math.min(Math.max(left.scale, right.scale), 38 - whole);
  return { name: 'numeric', precision: whole + scale, scale };
}

// ── arithmetic ───────────────────────────────────────────────────────────────────────────────────────────────

const operatorNames = { '+': 'add', '-': 'subtract', '*': 'multiply', '/': 'divide', '%': 'modulo' };

export function arithmeticType(operator: Operator, left: SqlType, right: SqlType): SqlType {
  const name = operatorNames[operator];
  if (isText(left) && isText(right)) {
    if (operator !== '+') throw invalidOperand(left, name);
    return joinedType(left, right);
  }
  // Looks at the pair from both sides, so that the date is named first in a clash wherever it
  // stands.
  for (const [side, other] of [
    [left, right],
    [right, left],
  ] as const) {
    if (!isDate(side)) continue;
    if (isNumber(other)) throw typeClash(side, other);
    if (isText(other)) throw incompatible(left, right, name);
    throw invalidOperand(side, name);
  }
  // One text at most is left here, and it takes the type of the other side. So a text beside a bit
  // counts as two bits and is refused below.
  const first = isText(left) ? right : left;
  const second = isText(right) ? left : right;
  if (!isNumber(first)) throw invalidOperand(first, name);
  if (!isNumber(second)) throw invalidOperand(second, name);
  if (first.name === 'bit' && second.name === 'bit') throw invalidOperand(first, name);

  if (first.name === 'float' || second.name === 'float') {
    if (operator === '%') throw incompatible(left, right, name);
    return { name: 'float' };
  }
  // The higher type is also the result, with no room added: int + int stays int, and too large a
  // result is found when `int_add` runs. int / int is int too, so 7 / 2 gives 3.
  if (isWhole(first) && isWhole(second)) return meet(first, second);
  return numericResult(operator, asNumeric(first), asNumeric(second));
}

function joinedType(left: Text, right: Text): SqlType {
  const name = left.name === 'nvarchar' || right.name === 'nvarchar' ? 'nvarchar' : 'varchar';
  if (left.length === 'max' || right.length === 'max') return { name, length: 'max' };
  // A longer result is cut, not widened to MAX: nvarchar(3000) and varchar(2000) give
  // nvarchar(4000), and `joinedSql` then cuts the text to it.
  return { name, length: Math.min(left.length + right.length, name === 'nvarchar' ? 4000 : 8000) };
}

function numericResult(operator: Operator, left: Numeric, right: Numeric): Numeric {
  const [p1, s1, p2, s2] = [left.precision, left.scale, right.precision, right.scale];
  switch (operator) {
    case '+':
    case '-': {
      const whole = Math.max(p1 - s1, p2 - s2);
      const scale = Math.max(s1, s2);
      // One digit more for the carry: numeric(5,2) + numeric(6,4) has 3 + 4 + 1 digits,
      // numeric(8,4).
      const precision = whole + scale + 1;
      if (precision <= 38) return { name: 'numeric', precision, scale };
      return { name: 'numeric', precision: 38, scale: Math.min(scale, 38 - whole) };
    }
    case '*':
      return withinLimit(p1 + p2 + 1, s1 + s2);
    case '/': {
      // numeric(2,1) / numeric(2,1) gets max(6, 1 + 2 + 1) = 6 decimals and 2 - 1 + 1 + 6 = 8
      // digits, numeric(8,6).
      const scale = Math.max(6, s1 + p2 + 1);
      return withinLimit(p1 - s1 + s2 + scale, scale);
    }
    case '%': {
      const scale = Math.max(s1, s2);
      // A remainder is no larger than either side, so the shorter whole part is enough. The sum
      // can't pass 38, being at most the precision of the side with more decimals.
      return { name: 'numeric', precision: Math.min(p1 - s1, p2 - s2) + scale, scale };
    }
  }
}

/** At most 38 digits: decimals give way to digits before the point, but six of them stay. */
function withinLimit(precision: number, scale: number): Numeric {
  if (precision <= 38) return { name: 'numeric', precision, scale };
  const whole = precision - scale;
  // numeric(20,10) squared wants 41 digits, 20 of them decimals; 21 stand before the point, so 17
  // decimals remain. numeric(38,10) squared wants 57 before the point and keeps 6 decimals.
  return { name: 'numeric', precision: 38, scale: Math.min(scale, whole < 32 ? 38 - whole : 6) };
}

export function aggregateType(name: AggregateName, type: SqlType): SqlType {
  // Stands before the refusals, because values of any type can be counted.
  if (name === 'count') return { name: 'int' };
  if (type.name === 'bit' || type.name === 'varbinary') throw invalidOperand(type, name);
  if (name === 'min' || name === 'max') return type;
  if (!isNumber(type)) throw invalidOperand(type, name);
  if (type.name === 'smallint') return { name: 'int' };
  if (type.name !== 'numeric') return type;
  // `averageSql` packs the same precision and scale into its rule; the two must change together,
  // or stored digits would be read with the wrong scale.
  return { name: 'numeric', precision: 38, scale: name === 'avg' ? Math.max(type.scale, 6) : type.scale };
}

// ── conversions ──────────────────────────────────────────────────────────────────────────────────────────────

function converts(from: SqlType, to: SqlType): boolean {
  if (from.name === 'varbinary' || to.name === 'varbinary') return from.name === to.name;
  // Judges types alone: a text may turn into a number or date here, and whether its letters do is
  // found out when the value is converted.
  return isText(from) || isText(to) || isDate(from) === isDate(to);
}

/** `implicit`: the server converts by itself. `explicit`: CAST and CONVERT. */
export function assertConverts(from: SqlType, to: SqlType, way: 'implicit' | 'explicit'): void {
  // Comes before the general rule, which would let it turn into texts and other dates.
  if (from.name === 'datetimeoffset' && to.name !== 'datetimeoffset') {
    // A real server would tell the time of the place where it was written.
    throw new SqlError(
      529,
      `Conversion from data type datetimeoffset to ${to.name} is not supported: only the instant is kept, and not its offset.`,
    );
  }
  if (converts(from, to)) return;
  if (way === 'explicit') {
    throw new SqlError(529, `Explicit conversion from data type ${from.name} to ${to.name} is not allowed.`);
  }
  // Picks the error number: 257 for varbinary and for datetime to a number, 206 for the rest, such
  // as date to int.
  if (from.name === 'varbinary' || to.name === 'varbinary' || (from.name === 'datetime' && isNumber(to))) {
    throw new SqlError(
      257,
      `Implicit conversion from data type ${from.name} to ${to.name} is not allowed. Use the CONVERT function to run this query.`,
    );
  }
  throw typeClash(from, to);
}

function typeClash(from: SqlType, to: SqlType): SqlError {
  return new SqlError(206, `Operand type clash: ${from.name} is incompatible with ${to.name}`);
}

function incompatible(left: SqlType, right: SqlType, operator: string): SqlError {
  return new SqlError(
    402,
    `The data types ${left.name} and ${right.name} are incompatible in the ${operator} operator.`,
  );
}

/**
 * Returned, not thrown, so that the `throw` at the caller shows the compiler where the path ends.
 * `operator` may also be the name of an aggregate.
 */
function invalidOperand(type: SqlType, operator: string): SqlError {
  return new SqlError(8117, `Operand data type ${type.name} is invalid for ${operator} operator.`);
}
