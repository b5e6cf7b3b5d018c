/** Turns values of one type into another, as CAST, CONVERT and storing do, with the server's errors. */
import { fullTypeName, isText } from './types.ts';
import { SqlError, type SqlType, type StoredValue } from '../types.ts';
import { isStoredDay, momentText, parseMoment, toDatetime, toUtc } from './dates.ts';
import {
  decimalText,
  fits,
  floatToDecimal,
  overflow,
  parseDecimal,
  powerOfTen,
  read,
  rescale,
  store,
} from './decimals.ts';

/**
 * Carries stored values from one SQL type to another. converter asks chooseConversion once, which
 * picks a function by the target type; that function then runs for each value and looks at the
 * source type. describeConversion and readConversion turn the same settings into a text and back,
 * so a change to one needs the other. What can't be converted is thrown as a SqlError with the
 * server's number. NULL is no input here: the Value type leaves it out, so the caller has to deal
 * with it first.
 */
export interface Conversion {
  from: SqlType;
  to: SqlType;
  /**
   * Null when none was given. It bears on texts read as days or instants, and on these and floats
   * written as text.
   */
  style: number | null;
  /** The column that takes the value: a text too long for it is refused there, and cut everywhere else. */
  storing: { table: string; column: string } | null;
  /** TRY_CAST and TRY_CONVERT: NULL instead of an error. */
  try: boolean;
}

/** The short text by which SQLite hands a conversion over: `float>numeric(18,4)`, then what is unusual about it. */
export function describeConversion({ from, to, ...more }: Conversion): string {
  // Neither type name may hold a space, because readConversion ends the second type at the first
  // one.
  const types = `${fullTypeName(from)}>${fullTypeName(to)}`;
  const isUsual = more.style === null && more.storing === null && !more.try;
  return isUsual ? types : `${types} ${JSON.stringify(more)}`;
}

export function readConversion(description: string): Conversion {
  // What follows the first space is JSON, so a column name with spaces or `>` in it does no harm
  // to the split.
  const [, from, to, more] = /^(\S+)>(\S+)(?: (.*))?$/s.exec(description)!;
  const unusual =
    more === undefined
      ? { style: null, storing: null, try: false }
      : (JSON.parse(more) as Omit<Conversion, 'from' | 'to'>);
  return { from: readType(from!), to: readType(to!), ...unusual };
}

function readType(text: string): SqlType {
  // `numeric(18,4)` splits into `numeric`, `18`, `4` and an empty rest; `int` gives its name
  // alone, which leaves `first` undefined.
  const [name, first, second] = text.split(/[(),]/);
  if (name === 'numeric') return { name, precision: Number(first), scale: Number(second) };
  const length = first === 'max' ? 'max' : Number(first);
  return (first === undefined ? { name } : { name, length }) as SqlType;
}

type Value = Exclude<StoredValue, null>;
type Convert = (value: Value) => StoredValue;

/** What never changes while rows run is settled once. */
export function converter(conversion: Conversion): Convert {
  const convert = chooseConversion(conversion);
  if (!conversion.try) return convert;
  return (value) => {
    try {
      return convert(value);
    } catch (error) {
      // Error 281 goes out even with `try`, as it is about the style asked for and not about the
      // value. Errors that aren't SqlErrors pass as well.
      if (error instanceof SqlError && error.number !== 281) return null;
      throw error;
    }
  };
}

function chooseConversion(conversion: Conversion): Convert {
  const { from, to, style } = conversion;
  const { name } = to;
  switch (name) {
    case 'bit':
      return (value) => toBit(value, from);
    case 'smallint':
    case 'int':
    case 'bigint':
      return (value) => toWhole(value, from, name);
    case 'numeric':
      return (value) => toNumeric(value, from, to.precision, to.scale);
    case 'float':
      return (value) => toFloat(value, from);
    case 'nvarchar':
    case 'varchar':
      // The length is checked on the finished text, so a number or date that grows too long meets
      // the same limit.
      return (value) => fitText(toText(value, from, style), to.length, conversion);
    case 'date':
    case 'datetime':
    case 'datetime2':
    case 'datetimeoffset':
      return (value) => toMoment(value as string, from, name, style);
    case 'varbinary':
      return (value) => value;
  }
}

function failed(value: string, from: SqlType, to: string): SqlError {
  return new SqlError(
    245,
    `Conversion failed when converting the ${from.name} value '${value}' to data type ${to}.`,
  );
}

function trimmed(value: Value): string {
  const text = value as string;
  // Only spaces are cut, no tabs or line breaks. The test in front spares most texts the replace.
  return text.startsWith(' ') || text.endsWith(' ') ? text.replace(/^ +| +$/g, '') : text;
}

// ── numbers ──────────────────────────────────────────────────────────────────────────────────────────────────

function toBit(value: Value, from: SqlType): bigint {
  // Number reads a bigint, a float and the text of a large numeric alike. A numeric of 0.5 is kept
  // as 5 at scale 1 and so gives 1.
  if (!isText(from)) return Number(value) === 0 ? 0n : 1n;
  const text = trimmed(value).toLowerCase();
  if (text === 'true') return 1n;
  if (text === 'false' || text === '') return 0n;
  if (!/^[+-]?\d+$/.test(text)) throw failed(value as string, from, 'bit');
  return BigInt(text) === 0n ? 0n : 1n;
}

type WholeName = 'smallint' | 'int' | 'bigint';
const bits = { smallint: 16n, int: 32n, bigint: 64n };

export function fitsWhole(value: bigint, type: WholeName): boolean {
  // For smallint this is 1 << 15, or 32768, which allows -32768 to 32767.
  const limit = 1n << (bits[type] - 1n);
  return value >= -limit && value < limit;
}

function toWhole(value: Value, from: SqlType, to: WholeName): bigint {
  const whole = wholeOf(value, from, to);
  if (fitsWhole(whole, to)) return whole;
  if (isText(from)) {
    if (to === 'bigint') throw overflow(from.name, to);
    // The text '40000' meant for smallint ends here with 244, while a text too large for int gets
    // 248.
    const [number, column, hint] =
      to === 'int' ? [248, 'int', ''] : [244, 'INT2', ' Use a larger integer column.'];
    throw new SqlError(
      number as number,
      `The conversion of the ${from.name} value '${value as string}' overflowed an ${column} column.${hint}`,
    );
  }
  // Whole numbers name the value in their message: 40000 from an int column gives 220 with `value
  // = 40000`.
  if (to === 'smallint' && from.name !== 'float' && from.name !== 'numeric') {
    throw new SqlError(220, `Arithmetic overflow error for data type smallint, value = ${whole}.`);
  }
  throw overflow(from.name === 'numeric' ? 'numeric' : 'expression', to);
}

function wholeOf(value: Value, from: SqlType, to: WholeName): bigint {
  switch (from.name) {
    case 'nvarchar':
    case 'varchar': {
      const text = trimmed(value);
      // An empty text, or one of spaces only, counts as 0 and isn't an error.
      if (text === '') return 0n;
      if (/^[+-]?\d+$/.test(text)) return BigInt(text.replace('+', ''));
      if (to === 'bigint') {
        throw new SqlError(8114, `Error converting data type ${from.name} to bigint.`);
      }
      throw failed(value as string, from, to);
    }
    case 'numeric':
      // Division of bigints drops the rest toward zero: 1.99 is kept as 199, and 199 / 100 gives
      // 1; -1.99 gives -1.
      return read(value as bigint | string) / powerOfTen(from.scale);
    case 'float': {
      const number = Math.trunc(value as number);
      // BigInt throws a RangeError for infinity and NaN and for fractions, so the value is cut and
      // tested before it gets there.
      if (!Number.isFinite(number)) throw overflow('expression', to);
      return BigInt(number);
    }
    default:
      return value as bigint;
  }
}

function toNumeric(value: Value, from: SqlType, precision: number, scale: number): bigint | string {
  const result = numericOf(value, from, scale);
  // The digits are counted after the change of scale, since that is the number to be stored.
  if (!fits(result, precision)) throw overflow(from.name, 'numeric');
  return store(result);
}

function numericOf(value: Value, from: SqlType, scale: number): bigint {
  switch (from.name) {
    case 'nvarchar':
    case 'varchar': {
      const text = trimmed(value);
      // An exponent is refused for numeric before parseDecimal is asked, so '1e3' ends with 8114.
      const parsed = /e/i.test(text) ? null : parseDecimal(text);
      if (parsed === null) {
        throw new SqlError(8114, `Error converting data type ${from.name} to numeric.`);
      }
      return rescale(parsed.value, parsed.scale, scale);
    }
    case 'numeric':
      return rescale(read(value as bigint | string), from.scale, scale);
    case 'float':
      return floatToDecimal(value as number, scale);
    default:
      // A whole 5 at scale 2 becomes 500, the form in which a numeric is kept.
      return (value as bigint) * powerOfTen(scale);
  }
}

function toFloat(value: Value, from: SqlType): number {
  switch (from.name) {
    case 'nvarchar':
    case 'varchar': {
      const text = trimmed(value);
      if (text === '') return 0;
      // Number alone would also read forms such as '0x10', so parseDecimal has to accept the text
      // first.
      const number = parseDecimal(text) === null ? Number.NaN : Number(text);
      if (Number.isFinite(number)) return number;
      throw new SqlError(8114, `Error converting data type ${from.name} to float.`);
    }
    case 'numeric':
      // Going through the written decimal rounds once; dividing two floats could round several
      // times.
      return Number(decimalText(read(value as bigint | string), from.scale));
    default:
      return Number(value);
  }
}

// ── texts ────────────────────────────────────────────────────────────────────────────────────────────────────

function toText(value: Value, from: SqlType, style: number | null): string {
  switch (from.name) {
    case 'nvarchar':
    case 'varchar':
      return value as string;
    case 'numeric':
      return decimalText(read(value as bigint | string), from.scale);
    case 'float':
      return floatText(value as number, style ?? 0);
    case 'date':
    case 'datetime':
    case 'datetime2':
    case 'datetimeoffset':
      // momentText gives null for a style that it doesn't know or that doesn't suit the type, and
      // this becomes error 281.
      return momentText(value as string, from.name, style) ?? refuseStyle(style, from);
    default:
      return String(value);
  }
}

function refuseStyle(style: number | null, from: SqlType): never {
  throw new SqlError(
    281,
    `${style} is not a valid style number when converting from ${from.name} to a character string.`,
  );
}

/** Style 0 shows six digits at most, so 1234567.89 becomes 1.23457e+006. */
function floatText(value: number, style: number): string {
  if (style === 1) return widerExponent(value.toExponential(7));
  if (style === 2) return widerExponent(value.toExponential(15));
  if (style !== 0) return refuseStyle(style, { name: 'float' });
  if (value === 0) return '0';
  const rounded = value.toExponential(5);
  // The exponent is read after rounding: 999999.5 becomes 1.00000e+6 and must be shown as 1e+006,
  // not as seven plain digits.
  const exponent = Number(rounded.slice(rounded.indexOf('e') + 1));
  if (exponent >= -4 && exponent < 6) return String(Number(rounded));
  // Zeros at the end of the fraction go, with the point if nothing is left: 1.20000e+7 becomes
  // 1.2e+7, then 1.2e+007.
  return widerExponent(rounded.replace(/\.?0+e/, 'e'));
}

function widerExponent(text: string): string {
  return text.replace(
    /e([+-])(\d+)$/,
    (_, sign: string, digits: string) => `e${sign}${digits.padStart(3, '0')}`,
  );
}

function fitText(text: string, length: number | 'max', { from, to, storing }: Conversion): string {
  if (length === 'max' || text.length <= length) return text;
  if (isText(from)) {
    // A cast cuts silently. With `storing` set, the same text raises 2628, which shows the part
    // that would have fitted.
    if (storing === null) return text.slice(0, length);
    throw new SqlError(
      2628,
      `String or binary data would be truncated in table '${storing.table}', column '${storing.column}'. ` +
        `Truncated value: '${text.slice(0, length)}'.`,
    );
  }
  if (from.name.startsWith('date')) return text.slice(0, length);
  // A number cut short would be another number, so it overflows instead: 12345 doesn't go into
  // varchar(3).
  throw overflow(from.name === 'numeric' ? 'numeric' : 'expression', to.name);
}

// ── days and instants ────────────────────────────────────────────────────────────────────────────────────────

type MomentName = 'date' | 'datetime' | 'datetime2' | 'datetimeoffset';

function toMoment(value: string, from: SqlType, to: MomentName, style: number | null): string {
  if (!isText(from)) return betweenMoments(value, to);
  // A shortcut with the same result as parseMoment, for the form in which most texts write a day.
  if (to === 'date' && isStoredDay(value)) return value;
  const written = parseMoment(value, style);
  // datetime takes no offset and at most three digits of a second: '10:00:00.1234' is refused here
  // but is good for datetime2.
  const unclear = to === 'datetime' && written && (written.offset !== null || written.fractionDigits > 3);
  if (written === null || unclear) {
    throw new SqlError(241, 'Conversion failed when converting date and/or time from character string.');
  }
  // '2026-01-02 10:00 +02:00' becomes 08:00 as datetimeoffset. The other types keep the 10:00 as
  // written and drop the offset.
  return to === 'datetimeoffset' ? toUtc(written) : betweenMoments(written.local, to);
}

function betweenMoments(value: string, to: MomentName): string {
  if (to === 'date') return value.slice(0, 10);
  // Ten characters are a day without a time, which becomes midnight.
  const whole = value.length === 10 ? `${value} 00:00:00.0000000` : value;
  return to === 'datetime' ? toDatetime(whole) : whole;
}
