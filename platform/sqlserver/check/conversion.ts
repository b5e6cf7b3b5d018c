/** Values brought to the type that a comparison or a column needs. */
import { fits, parseDecimal, rescale, store } from '../values/decimals.ts';
import { convertSql, keySql } from '../values/sql.ts';
import type { Condition } from '../tree/nodes.ts';
import type { SqlType } from '../types.ts';
import type { Checked } from './scope.ts';
import { asNumeric, assertConverts, commonType, isNumber, sameType } from '../values/types.ts';

type Comparison = Extract<Condition, { kind: 'compare' }>['operator'];

/** The value as another type, as the server converts without being asked: 206 or 257 where it would not. */
export function convertTo(
  value: Checked,
  type: SqlType,
  storing?: { table: string; column: string },
): Checked {
  if (value.type === null) return { ...value, type };
  assertConverts(value.type, type, 'implicit');
  if (!storing && sameType(value.type, type)) return value;
  const literal = type.name === 'numeric' ? decimalLiteral(value, type) : null;
  if (literal !== null) return { type, nullable: false, sql: literal };
  const sql = convertSql(value.sql, value.type, type, { storing });
  return { type, nullable: value.nullable, sql, ...(sql === value.sql && { key: value.key }) };
}

/** A number as written, in the stored form of a decimal type that holds it whole. */
function decimalLiteral({ literal, type }: Checked, { precision, scale }: Numeric): string | null {
  const written = literal !== undefined && type && isNumber(type) ? parseDecimal(literal) : null;
  if (!written || written.scale > scale) return null;
  const value = rescale(written.value, written.scale, scale);
  return fits(value, precision) ? wholeSql(value) : null;
}

/** What to sort a value by. */
export function orderKey(value: Checked): string {
  return value.key ?? (value.type ? keySql(value.sql, value.type) : value.sql);
}

/** What to group a value by and to test it for equality: decimals of one scale are stored in one way only. */
export function equalityKey(value: Checked): string {
  return value.type?.name === 'numeric' ? value.sql : orderKey(value);
}

export function comparison(operator: Comparison, left: Checked, right: Checked): string {
  const type = comparedType(left, right);
  if (operator === '=' || operator === '<>') {
    return `(${comparedBy(left, type)} ${operator} ${comparedBy(right, type)})`;
  }
  if (type?.name === 'numeric') return decimalOrder(operator, left, right, type);
  const [first, second] = [left, right].map((side) => orderKey(type ? convertTo(side, type) : side));
  return `(${first} ${operator} ${second})`;
}

/** The type in which two values are compared; null when neither has one. */
export function comparedType(left: Checked, right: Checked): SqlType | null {
  if (!left.type || !right.type) return left.type ?? right.type;
  if (sameType(left.type, right.type)) return left.type;
  const type = commonType([left.type, right.type]);
  const areNumbers = isNumber(left.type) && isNumber(right.type);
  return type.name === 'numeric' && areNumbers
    ? exactDecimal(asNumeric(left.type), asNumeric(right.type))
    : type;
}

/** Decimals are compared to the last digit, even where no column could hold both. */
function exactDecimal(left: Numeric, right: Numeric): Numeric {
  const scale = Math.max(left.scale, right.scale);
  const whole = Math.max(left.precision - left.scale, right.precision - right.scale);
  return { name: 'numeric', precision: whole + scale, scale };
}

/** One side of an equality. */
export function comparedBy(value: Checked, type: SqlType | null): string {
  return type ? equalityKey(convertTo(value, type)) : value.sql;
}

type Numeric = Extract<SqlType, { name: 'numeric' }>;

/**
 * Decimals beyond 63 bits are texts, which SQLite sorts behind every number. A side that never gets there is compared
 * as it is, so that an index on it serves, and the other side is held within 63 bits.
 */
function decimalOrder(operator: Comparison, left: Checked, right: Checked, type: Numeric): string {
  const [first, second] = [convertTo(left, type).sql, convertTo(right, type).sql];
  const [leftFits, rightFits] = [left, right].map((side) => staysNumber(side.type, type));
  if (leftFits && rightFits) return `(${first} ${operator} ${second})`;
  if (leftFits) return `(${first} ${operator} ${heldWithin(second)})`;
  if (rightFits) return `(${heldWithin(first)} ${operator} ${second})`;
  const keys = `${keySql(first, type)} ${operator} ${keySql(second, type)}`;
  if (first.length + second.length > longestRepeated) return `(${keys})`;
  const areNumbers = [first, second]
    .filter((side) => !isWrittenNumber(side))
    .map((side) => `typeof(${side}) = 'integer'`);
  return `(case when ${areNumbers.join(' and ') || '1'} then ${first} ${operator} ${second} else ${keys} end)`;
}

function isWrittenNumber(sql: string): boolean {
  return /^-?\d{1,18}$/.test(sql);
}

const longestRepeated = 200;
const digitsOfNumber = 18;

function staysNumber(type: SqlType | null, common: Numeric): boolean {
  if (!type || type.name === 'bigint' || !isNumber(type) || type.name === 'float') return false;
  const own = asNumeric(type);
  return own.precision - own.scale + common.scale <= digitsOfNumber;
}

/** SQLite's cast stops at the ends of 63 bits. The plus takes the declared type away, which would bar indexes. */
function heldWithin(sql: string): string {
  return isWrittenNumber(sql) ? sql : `+cast(${sql} as integer)`;
}

/** A whole number as it is stored: as text beyond 63 bits. */
export function wholeSql(value: bigint): string {
  const stored = store(value);
  return typeof stored === 'string' ? `'${stored}'` : String(stored);
}
