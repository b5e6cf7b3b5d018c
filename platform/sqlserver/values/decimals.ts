/**
 * Exact decimals. A value is kept as value × 10^scale: a bigint while it fits 63 bits, else the text of its
 * digits. Everything is calculated on BigInt; storing and CAST round half away from zero, division cuts.
 */
import { SqlError } from '../types.ts';

export type StoredDecimal = bigint | string;

const powers = Array.from({ length: 100 }, (_, exponent) => 10n ** BigInt(exponent));

export function powerOfTen(exponent: number): bigint {
  return powers[exponent] ?? 10n ** BigInt(exponent);
}

const largest = 2n ** 63n - 1n;

export function store(value: bigint): StoredDecimal {
  return value <= largest && value >= -largest ? value : String(value);
}

export function read(value: StoredDecimal): bigint {
  return typeof value === 'bigint' ? value : BigInt(value);
}

export function divideRounded(value: bigint, divisor: bigint): bigint {
  const half = divisor / 2n;
  return value < 0n ? (value - half) / divisor : (value + half) / divisor;
}

export function rescale(value: bigint, from: number, to: number): bigint {
  if (to === from) return value;
  return to > from ? value * powerOfTen(to - from) : divideRounded(value, powerOfTen(from - to));
}

export function fits(value: bigint, precision: number): boolean {
  const limit = powerOfTen(precision);
  return value < limit && value > -limit;
}

/** The digits with their point: 12500 of scale 4 is 1.2500. */
export function decimalText(value: bigint, scale: number): string {
  if (scale === 0) return String(value);
  const digits = String(value < 0n ? -value : value).padStart(scale + 1, '0');
  return `${value < 0n ? '-' : ''}${digits.slice(0, -scale)}.${digits.slice(-scale)}`;
}

const decimalPattern = /^([+-]?)(\d*)(?:\.(\d*))?(?:[eE]([+-]?\d+))?$/;

/** Digits as written, without rounding; null when the text is no number. */
export function parseDecimal(text: string): { value: bigint; scale: number } | null {
  const found = decimalPattern.exec(text);
  if (found === null) return null;
  const [, sign, whole = '', fraction = '', exponent = '0'] = found;
  if (whole === '' && fraction === '') return null;
  if (Math.abs(Number(exponent)) > 400) return null;
  const digits = BigInt(whole + fraction);
  const value = sign === '-' ? -digits : digits;
  const scale = fraction.length - Number(exponent);
  return scale >= 0 ? { value, scale } : { value: value * powerOfTen(-scale), scale: 0 };
}

/** Goes by the digits that people see: 1.005 is taken as 1.005 and not as the nearest binary number below. */
export function floatToDecimal(value: number, scale: number): bigint {
  // Most values have no more decimals than the type: then the nearest whole number is the exact one.
  const power = 10 ** scale;
  const whole = Math.round(value * power);
  if (Number.isSafeInteger(whole) && whole / power === value) return BigInt(whole);
  const exact = parseDecimal(String(value));
  if (exact === null) throw overflow('float', 'numeric');
  return rescale(exact.value, exact.scale, scale);
}

export function overflow(from: string, to: string): SqlError {
  return new SqlError(8115, `Arithmetic overflow error converting ${from} to data type ${to}.`);
}

export function divisionByZero(): SqlError {
  return new SqlError(8134, 'Divide by zero error encountered.');
}

/** Scales of both sides and the result's precision and scale, packed into one whole number. */
export interface DecimalRule {
  left: number;
  right: number;
  precision: number;
  scale: number;
}

export function packRule(rule: DecimalRule): number {
  return rule.left + 64 * rule.right + 4096 * rule.precision + 262144 * rule.scale;
}

export type DecimalOperator = '+' | '-' | '*' | '/' | '%';

export function calculate(
  operator: DecimalOperator,
  left: bigint,
  right: bigint,
  packed: number,
): StoredDecimal {
  const [leftScale, rightScale] = [packed & 63, (packed >> 6) & 63];
  const [precision, scale] = [(packed >> 12) & 63, (packed >> 18) & 63];
  const value = calculateExact(operator, left, leftScale, right, rightScale, scale);
  if (!fits(value, precision)) throw overflow('expression', 'numeric');
  return store(value);
}

function calculateExact(
  operator: DecimalOperator,
  left: bigint,
  leftScale: number,
  right: bigint,
  rightScale: number,
  scale: number,
): bigint {
  if (operator === '*') return rescale(left * right, leftScale + rightScale, scale);
  if (operator === '/') {
    if (right === 0n) throw divisionByZero();
    const shift = scale - leftScale + rightScale;
    return shift >= 0 ? (left * powerOfTen(shift)) / right : left / (right * powerOfTen(-shift));
  }
  const common = Math.max(leftScale, rightScale);
  const [first, second] = [rescale(left, leftScale, common), rescale(right, rightScale, common)];
  if (operator === '+') return rescale(first + second, common, scale);
  if (operator === '-') return rescale(first - second, common, scale);
  if (second === 0n) throw divisionByZero();
  return rescale(first % second, common, scale);
}

/** Two decimals of 38 digits, brought to one scale. */
const longestCompared = 76;

/** A text that sorts as the number does: how values beyond 63 bits are compared and put into indexes. */
export function decimalKey(value: bigint): string {
  const digits = String(value < 0n ? -value : value).padStart(longestCompared, '0');
  if (value >= 0n) return `1${digits}`;
  return `0${digits.replace(/\d/g, (digit) => String(9 - Number(digit)))}`;
}
