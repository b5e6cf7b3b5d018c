/**
 * SQLite text for conversions, arithmetic, comparison and aggregates over stored values. Whatever SQLite does
 * exactly by itself is written out; the rest calls the functions that `register.ts` gives each connection.
 */
import { arithmeticType, asNumeric, fullTypeName, isDate, isText, isWhole } from './types.ts';
import type { AggregateName } from '../tree/nodes.ts';
import type { SqlType } from '../types.ts';
import { describeConversion, type Conversion } from './convert.ts';
import { packRule, powerOfTen, type DecimalOperator } from './decimals.ts';

/** So many digits always fit a whole number of SQLite. */
const nativeDigits = 18;

/** Texts up to this length may stand twice in a longer one. */
const repeatable = 80;

/** SQLite ends a text at its first zero character, so such texts travel as bytes. */
export function textSql(text: string): string {
  if (text.includes('\0')) return `cast(x'${Buffer.from(text, 'utf8').toString('hex')}' as text)`;
  return `'${text.replaceAll("'", "''")}'`;
}

function isNativeNumeric(type: SqlType): boolean {
  return type.name !== 'numeric' || type.precision <= nativeDigits;
}

// ── conversions ──────────────────────────────────────────────────────────────────────────────────────────────

export interface ConvertOptions {
  try?: boolean;
  style?: number;
  /** The column that takes the value: a text too long for it is refused (2628); everywhere else it is cut. */
  storing?: { table: string; column: string };
}

export function convertSql(value: string, from: SqlType, to: SqlType, options: ConvertOptions = {}): string {
  return nativeConversion(value, from, to, options) ?? calledConversion(value, from, to, options);
}

function calledConversion(value: string, from: SqlType, to: SqlType, options: ConvertOptions): string {
  const conversion: Conversion = {
    from,
    to,
    style: options.style ?? null,
    // Only texts are refused with the name of their column.
    storing: (isText(to) && options.storing) || null,
    try: options.try ?? false,
  };
  return `convert_value(${value}, ${textSql(describeConversion(conversion))})`;
}

/** What SQLite can do without being called back; null for everything that may fail or needs a rule. */
function nativeConversion(value: string, from: SqlType, to: SqlType, options: ConvertOptions): string | null {
  if (isText(to)) {
    // Days are stored as they are written.
    const isWritten = from.name === 'date' && options.style === undefined;
    if (isWritten && (to.length === 'max' || to.length >= 'yyyy-mm-dd'.length)) return `('' || ${value})`;
    return isText(from) ? fittingText(value, from, to, options) : numberText(value, from, to, options);
  }
  if (fullTypeName(from) === fullTypeName(to)) return value;
  if (isWhole(from)) {
    if (to.name === 'bit') return `(${value} <> 0)`;
    if (isWhole(to)) return asNumeric(from).precision <= asNumeric(to).precision ? value : null;
    if (to.name === 'float') return `cast(${value} as real)`;
    return to.name === 'numeric' ? nativeRescale(value, from, to) : null;
  }
  if (from.name === 'numeric' && to.name === 'numeric') return nativeRescale(value, from, to);
  if (isDate(from) && from.name !== 'date') {
    if (to.name === 'date') return `substr(${value}, 1, 10)`;
    return to.name === 'datetime' ? null : value;
  }
  return null;
}

function nativeRescale(value: string, from: SqlType, to: SqlType): string | null {
  const [left, right] = [asNumeric(from), asNumeric(to)];
  const raised = right.scale - left.scale;
  const whole = left.precision - left.scale;
  if (raised < 0 || whole > right.precision - right.scale) return null;
  if (raised === 0) return value;
  return left.precision + raised <= nativeDigits ? `(${value} * ${powerOfTen(raised)})` : null;
}

type Text = Extract<SqlType, { length: number | 'max' }>;

/** A number with all its decimals, where it is sure to find room. */
function numberText(value: string, from: SqlType, to: Text, { style }: ConvertOptions): string | null {
  if (!isWhole(from) && from.name !== 'numeric') return null;
  const { precision, scale } = asNumeric(from);
  const hasRoom = to.length === 'max' || to.length >= precision + '-0.'.length;
  if (!hasRoom || style !== undefined || (from.name === 'numeric' && !isNativeNumeric(from))) return null;
  if (scale === 0) return `('' || ${value})`;
  if (value.length > repeatable) return null;
  const one = powerOfTen(scale);
  return `(iif(${value} < 0, '-', '') || (abs(${value}) / ${one}) || '.' || substr(${one} + abs(${value}) % ${one}, 2))`;
}

function fittingText(value: string, from: Text, to: Text, options: ConvertOptions): string | null {
  if (to.length === 'max' || (from.length !== 'max' && from.length <= to.length)) return value;
  if (value.length > repeatable) return null;
  // A text never has more letters than bytes, so most are known to fit without a call.
  const checked = calledConversion(value, from, to, options);
  return `iif(octet_length(${value}) <= ${to.length}, ${value}, ${checked})`;
}

// ── long texts ───────────────────────────────────────────────────────────────────────────────────────────────

// A text that is handed to a function is decoded first, which takes a hundred times as long as what SQLite does with it.

/** How many units of UTF-16 it has. */
export function unitsSql(value: string): string {
  return `byte_units(cast(${value} as blob))`;
}

export function isJsonSql(value: string): string {
  const called = `json_is_valid(${value})`;
  if (value.length > repeatable) return called;
  const isValid = `json_valid(${value}) and instr(${value}, char(0)) = 0`;
  return `iif(${isValid}, json_type(${value}) in ('object', 'array'), ${called})`;
}

/** SQLite writes the whole text anew, so it may do this only where that changes nothing else. */
export function withoutMemberSql(value: string, name: string): string {
  const path = textSql(`$.${JSON.stringify(name)}`);
  const called = `json_change(${value}, ${path}, '')`;
  if (value.length > repeatable || !/^\w+$/.test(name)) return called;
  return `iif(iif(json_valid(${value}), json(${value}) = ${value}, 0), json_remove(${value}, ${path}), ${called})`;
}

// ── comparison ───────────────────────────────────────────────────────────────────────────────────────────────

/** What values are compared, ordered, grouped and indexed by. */
export function keySql(value: string, type: SqlType): string {
  if (isText(type)) return `sort_key(${value})`;
  return isNativeNumeric(type) ? value : `decimal_key(${value})`;
}

export function likeSql(value: string, pattern: string, escape: string | null): string {
  return escape === null ? `text_like(${value}, ${pattern})` : `text_like(${value}, ${pattern}, ${escape})`;
}

// ── arithmetic ───────────────────────────────────────────────────────────────────────────────────────────────

const operatorNames = { '+': 'add', '-': 'subtract', '*': 'multiply', '/': 'divide', '%': 'modulo' } as const;

export function arithmeticSql(
  operator: DecimalOperator,
  left: string,
  leftType: SqlType,
  right: string,
  rightType: SqlType,
): string {
  const type = arithmeticType(operator, leftType, rightType);
  if (isText(type)) return joinedSql(left, leftType, right, rightType, type);

  // A text beside a number is read as that number's type.
  const first = isText(leftType) ? rightType : leftType;
  const second = isText(rightType) ? leftType : rightType;
  const a = isText(leftType) ? convertSql(left, leftType, first) : left;
  const b = isText(rightType) ? convertSql(right, rightType, second) : right;

  const name = operatorNames[operator];
  if (type.name === 'float') {
    return `float_${name}(${convertSql(a, first, type)}, ${convertSql(b, second, type)})`;
  }
  if (type.name === 'numeric') return numericSql(operator, a, asNumeric(first), b, asNumeric(second), type);
  return `${type.name}_${name}(${a}, ${b})`;
}

function joinedSql(left: string, leftType: SqlType, right: string, rightType: SqlType, type: Text): string {
  const joined = `(${left} || ${right})`;
  const [first, second] = [(leftType as Text).length, (rightType as Text).length];
  if (first === 'max' || second === 'max' || first + second <= Number(type.length)) return joined;
  return `text_left(${joined}, ${type.length})`;
}

type Numeric = Extract<SqlType, { name: 'numeric' }>;

function numericSql(
  operator: DecimalOperator,
  left: string,
  leftType: Numeric,
  right: string,
  rightType: Numeric,
  type: Numeric,
): string {
  const rule = packRule({
    left: leftType.scale,
    right: rightType.scale,
    precision: type.precision,
    scale: type.scale,
  });
  const called = `decimal_${operatorNames[operator]}(${left}, ${right}, ${rule})`;
  if (operator === '*') {
    return type.precision <= nativeDigits + 1 && leftType.precision + rightType.precision <= nativeDigits
      ? `(${left} * ${right})`
      : called;
  }
  if (operator !== '+' && operator !== '-') return called;
  if (type.scale < Math.max(leftType.scale, rightType.scale)) return called;

  const [a, b] = [raised(left, leftType, type.scale), raised(right, rightType, type.scale)];
  const native = `(${a} ${operator} ${b})`;
  const digits = (side: Numeric) => side.precision - side.scale + type.scale;
  if (digits(leftType) <= nativeDigits && digits(rightType) <= nativeDigits) return native;
  // SQLite gives a floating number where whole ones don't suffice: then it is calculated exactly.
  return native.length <= repeatable ? `iif(typeof${native} = 'integer', ${native}, ${called})` : called;
}

function raised(value: string, type: Numeric, scale: number): string {
  return scale === type.scale ? value : `(${value} * ${powerOfTen(scale - type.scale)})`;
}

export function negateSql(value: string, type: SqlType): string {
  if (type.name === 'numeric' && !isNativeNumeric(type)) return `decimal_negate(${value})`;
  // Without the blank, the minus of a negative number would begin a comment.
  if (type.name === 'numeric' || type.name === 'float') return `(- ${value})`;
  return `${type.name}_subtract(0, ${value})`;
}

// ── aggregates ───────────────────────────────────────────────────────────────────────────────────────────────

/** `over` stands behind each aggregate that is written, for windows. */
export function aggregateSql(
  name: AggregateName,
  distinct: boolean,
  value: string,
  type: SqlType,
  over = '',
): string {
  const each = `${distinct ? 'distinct ' : ''}`;
  switch (name) {
    case 'count':
      return `count(${each}${distinct ? keySql(value, type) : value})${over}`;
    case 'min':
    case 'max':
      if (isText(type)) return `text_${name}(${value})${over}`;
      return isNativeNumeric(type) ? `${name}(${value})${over}` : `decimal_${name}(${value})${over}`;
    case 'sum':
      return sumSql(each, value, type, over);
    case 'avg':
      return averageSql(each, value, type, over);
  }
}

function sumSql(each: string, value: string, type: SqlType, over: string): string {
  if (type.name === 'float') return `sum(${each}${value})${over}`;
  if (type.name === 'smallint' || type.name === 'int') return `int_fit(sum(${each}${value})${over})`;
  if (type.name === 'bigint') return `bigint_fit(decimal_sum(${each}${value})${over})`;
  if (each !== '' || !isNativeNumeric(type) || value.length > repeatable) {
    return `decimal_sum(${each}${value})${over}`;
  }
  // Two sums that can't overflow, of the digits above and below the ninth.
  return `decimal_total(sum(${value} / 1000000000)${over}, sum(${value} % 1000000000)${over})`;
}

function averageSql(each: string, value: string, type: SqlType, over: string): string {
  if (type.name === 'float') return `avg(${each}${value})${over}`;
  const sum = `decimal_sum(${each}${value})${over}`;
  const count = `count(${each}${value})${over}`;
  const scale = type.name === 'numeric' ? type.scale : 0;
  const wanted = type.name === 'numeric' ? Math.max(scale, 6) : 0;
  return `decimal_divide(${sum}, ${count}, ${packRule({ left: scale, right: 0, precision: 38, scale: wanted })})`;
}
