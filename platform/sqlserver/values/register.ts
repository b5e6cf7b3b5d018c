/** Gives a SQLite connection every function that the texts made for it call. */
import type Sqlite from 'better-sqlite3';
import { SqlError, type StoredValue } from '../types.ts';
import { converter, fitsWhole, readConversion } from './convert.ts';
import { addToDate, dateDifference, dateFromParts, lastDayOfMonth } from './dates.ts';
import {
  calculate,
  decimalKey,
  divisionByZero,
  fits,
  overflow,
  read,
  store,
  type DecimalOperator,
} from './decimals.ts';
import { changeJson, isJson, jsonValue } from './json.ts';
import { jsonRowsReader, type JsonRowsRule } from './json-rows.ts';
import { isLike } from './like.ts';
import { roundDecimal, roundFloat } from './rounding.ts';
import { leftPart, quoteName, repeat, rightPart, slice, unitsOf } from './parts.ts';
import { lower, positionOf, replaceText, sortKey, upper } from './texts.ts';

/**
 * What a registered function may receive. NULL is left out of the type because `guard` answers for
 * it, so the functions below don't test for it.
 */
type Value = Exclude<StoredValue, null>;

export function registerFunctions(connection: Sqlite.Database): void {
  /** Like nearly all functions of the server: a NULL among the arguments gives NULL. */
  function define<Arguments extends Value[]>(name: string, run: (...values: Arguments) => StoredValue): void {
    // From here the argument types are a promise to the compiler alone; SQLite hands over whatever
    // the text passes.
    const guarded = guard(run as Run);
    // `safeIntegers` makes whole numbers arrive as bigint, exact beyond 2^53, which is why counts
    // go through Number() below. `deterministic` lets SQLite use a function in an index, so the
    // same arguments must give the same result.
    connection.function(name, { deterministic: true, safeIntegers: true }, guarded);
  }

  // Errors that a text raises itself.
  connection.function('raise_error', { safeIntegers: true }, (number: bigint, message: string) => {
    // Registered without `define`: it isn't marked deterministic, and a NULL message still raises
    // the error instead of giving NULL.
    throw new SqlError(Number(number), message);
  });
  defineTexts(define);
  defineNumbers(define);
  defineDates(define);
  defineConversions(define);
  defineAggregates(connection);
}

type Run = (...values: StoredValue[]) => StoredValue;

/** SQLite takes the number of arguments from the function, and calls those of one and two for every row. */
function guard(run: Run): Run {
  // Spelled out for one and two arguments, so that no array is made and searched on each call, and
  // the arrow already has the right `length`.
  if (run.length === 1) return (only) => (only === null ? null : run(only!));
  if (run.length === 2) {
    return (first, second) => (first === null || second === null ? null : run(first!, second!));
  }
  // A function with rest parameters has length 0 and would be registered as taking no arguments.
  // `length` can't be assigned, but it can be redefined. For the same reason a function given to
  // `define` must have no default or rest parameters.
  const guarded: Run = (...values) => (values.includes(null) ? null : run(...values));
  return Object.defineProperty(guarded, 'length', { value: run.length });
}

type Define = <Arguments extends Value[]>(name: string, run: (...values: Arguments) => StoredValue) => void;

function defineTexts(define: Define): void {
  define('sort_key', (text: string) => sortKey(text));
  define('text_like', (text: string, pattern: string) => truth(isLike(text, pattern, null)));
  // The same name a second time: SQLite tells the two apart by their number of arguments.
  define('text_like', (text: string, pattern: string, escape: string) =>
    truth(isLike(text, pattern, escape)),
  );
  define('text_upper', (text: string) => upper(text));
  define('text_lower', (text: string) => lower(text));
  // 'ab  ' gives 2, while blanks in front count. The result is a bigint because better-sqlite3
  // hands a plain number to SQLite as a floating one.
  define('text_length', (text: string) => BigInt(text.replace(/ +$/, '').length));
  // Takes bytes, as `unitsSql` casts the text to a blob. 'a€😀' has 1 + 3 + 4 bytes and gives 1 + 1
  // + 2 = 4 units.
  define('byte_units', (bytes: Uint8Array) => BigInt(unitsOf(bytes)));
  define('text_trim_left', (text: string) => text.replace(/^ +/, ''));
  define('text_trim_right', (text: string) => text.replace(/ +$/, ''));
  define('text_left', (text: string, count: bigint) => leftPart(text, Number(count)));
  define('text_right', (text: string, count: bigint) => rightPart(text, Number(count)));
  define('text_slice', (text: string, start: bigint, count: bigint) =>
    slice(text, Number(start), Number(count)),
  );
  define('text_replace', (text: string, old: string, by: string) => replaceText(text, old, by));
  // The part comes before the text. Places count from 1, and 0 means not found: 'b' in 'abcb' from
  // 3 gives 4.
  define('text_position', (part: string, text: string, from: bigint) =>
    BigInt(positionOf(part, text, Number(from))),
  );
  define('text_repeat', (text: string, count: bigint, most: bigint) =>
    repeat(text, Number(count), Number(most)),
  );
  define('text_quote', (text: string, mark: string) => quoteName(text, mark));
  define('json_is_valid', (text: string) => truth(isJson(text)));
  define('json_single_value', (text: string, path: string) => jsonValue(text, path));
  // Functions aren't asked about NULL, so a value comes with a sign before it, and none is the empty text.
  define('json_change', (text: string, path: string, value: string) =>
    changeJson(text, path, value === '' ? null : value.slice(1)),
  );
}

/**
 * better-sqlite3 refuses a boolean as the result of a function, so truth travels as 1 or 0.
 */
function truth(value: boolean): bigint {
  return value ? 1n : 0n;
}

// ── numbers ──────────────────────────────────────────────────────────────────────────────────────────────────

const operators = { add: '+', subtract: '-', multiply: '*', divide: '/', modulo: '%' } as const;

function defineNumbers(define: Define): void {
  type Decimal = bigint | string;
  define('decimal_key', (value: Decimal) => decimalKey(read(value)));
  define('decimal_negate', (value: Decimal) => store(-read(value)));
  define('decimal_abs', (value: Decimal) => store(magnitude(read(value))));
  // Puts together the two sums that `sumSql` writes. Both parts carry the sign of the value:
  // -2500000001 is split into -2 and -500000001, and -2 * 1000000000 - 500000001 gives it back.
  define('decimal_total', (high: bigint, low: bigint) => store(high * 1_000_000_000n + low));
  // 123.45 comes as 12345 with scale 2. With 1 place, 'round' gives 12350 and 'cut' 12340; with -1
  // places, 'cut' gives 12000, which is 120.00.
  define('decimal_round', (value: Decimal, precision: bigint, scale: bigint, places: bigint, way: string) =>
    roundDecimal(read(value), Number(precision), Number(scale), Number(places), way),
  );
  define('float_round', (value: number, places: bigint, way: string) =>
    roundFloat(value, Number(places), way),
  );

  // The names made here must match those that `arithmeticSql` writes, so a key of `operators`
  // can't change without its twin in sql.ts.
  for (const [name, operator] of Object.entries(operators)) {
    // `rule` is one number in which `packRule` has put both scales and the precision and scale of
    // the result.
    define(`decimal_${name}`, (left: Decimal, right: Decimal, rule: bigint) =>
      calculate(operator, read(left), read(right), Number(rule)),
    );
    define(`float_${name}`, (left: number, right: number) => calculateFloat(operator, left, right));
    for (const type of ['smallint', 'int', 'bigint'] as const) {
      // Calculated as bigint, which has no upper limit, and measured afterwards: for int,
      // 2147483647 + 1 becomes 2147483648 and is refused.
      define(`${type}_${name}`, (left: bigint, right: bigint) =>
        fitWhole(calculateWhole(operator, left, right), type),
      );
    }
  }
  for (const type of ['smallint', 'int', 'bigint'] as const) {
    // Takes a decimal too, since `bigint_fit` is written around `decimal_sum`. The NULL of an
    // empty sum passes through.
    define(`${type}_fit`, (value: Decimal) => fitWhole(read(value), type));
    // The smallest value has no positive partner: 32768 doesn't fit a smallint, so the absolute
    // value of -32768 is an overflow.
    define(`${type}_abs`, (value: bigint) => fitWhole(magnitude(value), type));
  }
}

function magnitude(value: bigint): bigint {
  return value < 0n ? -value : value;
}

function fitWhole(value: bigint, type: 'smallint' | 'int' | 'bigint'): bigint {
  if (!fitsWhole(value, type)) throw overflow('expression', type);
  return value;
}

function calculateWhole(operator: DecimalOperator, left: bigint, right: bigint): bigint {
  if (operator === '+') return left + right;
  if (operator === '-') return left - right;
  if (operator === '*') return left * right;
  // Must come before the division, where a bigint zero would raise JavaScript's own RangeError
  // instead of the server's error.
  if (right === 0n) throw divisionByZero();
  // Both cut toward zero, and the remainder has the sign of the left side: -7 and 2 give -3 and
  // -1.
  return operator === '/' ? left / right : left % right;
}

function calculateFloat(operator: DecimalOperator, left: number, right: number): number {
  // JavaScript would give Infinity or NaN here, which the test below would report as an overflow.
  if (operator === '/' && right === 0) throw divisionByZero();
  const result =
    operator === '+'
      ? left + right
      : operator === '-'
        ? left - right
        : operator === '*'
          ? left * right
          : left / right;
  if (!Number.isFinite(result)) throw overflow('expression', 'float');
  return result;
}

// ── days and conversions ─────────────────────────────────────────────────────────────────────────────────────

function defineDates(define: Define): void {
  define('date_add', (part: string, count: bigint, date: string, type: string) =>
    addToDate(part, Number(count), date, type as 'date'),
  );
  define('date_difference', (part: string, from: string, to: string) => dateDifference(part, from, to));
  define('date_from_parts', (year: bigint, month: bigint, day: bigint) =>
    dateFromParts(Number(year), Number(month), Number(day)),
  );
  define('date_month_end', (date: string, later: bigint) => lastDayOfMonth(date, Number(later)));
}

function defineConversions(define: Define): void {
  const converterOf = keptByText((description) => converter(readConversion(description)));
  // A NULL value returns before its description is looked up, so it doesn't even cause a converter
  // to be made.
  define('convert_value', (value: Value, description: string) => converterOf(description)(value));
  const rowsReaderOf = keptByText((rule) => jsonRowsReader(JSON.parse(rule) as JsonRowsRule));
  define('json_rows', (text: string, rule: string) => rowsReaderOf(rule)(text));
}

/** What a text describes, made once: the descriptions are few in number, and the same in every row. */
function keptByText<Made>(make: (text: string) => Made): (text: string) => Made {
  // One map for each call of `keptByText`, hence for each connection and kind. What is kept serves
  // many rows, so it must carry nothing over from one call to the next.
  const kept = new Map<string, Made>();
  return (text) => {
    let made = kept.get(text);
    if (made === undefined) {
      // Keeps memory bounded: a new text that finds more than 10,000 entries empties the map, and
      // those still in use are made again when next asked for.
      if (kept.size > 10_000) kept.clear();
      // `make` runs before `set`, so a text it throws on isn't kept and throws again next time.
      kept.set(text, (made = make(text)));
    }
    return made;
  };
}

// ── aggregates ───────────────────────────────────────────────────────────────────────────────────────────────

interface Sum {
  total: bigint;
  /**
   * Values now in the sum, without NULLs. It tells a total of zero from having no values.
   */
  count: number;
}

function defineAggregates(connection: Sqlite.Database): void {
  // Serves `step` and `inverse`. In a window, 5 and 7 make 12 with count 2; when 5 leaves, 7 with
  // count 1 remains. With bigint, taking a value away restores the earlier total exactly.
  const add = (sum: Sum, value: unknown, direction: 1 | -1): Sum => {
    if (value === null) return sum;
    const number = read(value as bigint | string);
    sum.total += direction === 1 ? number : -number;
    sum.count += direction;
    return sum;
  };
  connection.aggregate('decimal_sum', {
    safeIntegers: true,
    deterministic: true,
    // A new object for each group, because `add` changes it in place.
    start: (): Sum => ({ total: 0n, count: 0 }),
    step: (sum: Sum, value: unknown) => add(sum, value, 1),
    inverse: (sum: Sum, value: unknown) => add(sum, value, -1),
    result: (sum: Sum) => {
      if (sum.count === 0) return null;
      // Just the total asked for is measured, so a sum may pass 38 digits on the way and come
      // back.
      if (!fits(sum.total, 38)) throw overflow('expression', 'numeric');
      return store(sum.total);
    },
  });
  defineExtremes(connection, 'text', (text: string) => sortKey(text));
  defineExtremes(connection, 'decimal', (value: bigint | string) => read(value));
}

/** MIN and MAX where SQLite's own order is not the server's. */
function defineExtremes<Kept extends StoredValue, Key extends string | bigint>(
  connection: Sqlite.Database,
  kind: string,
  keyOf: (value: Kept) => Key,
): void {
  // The value is kept beside its key, as the value is the answer and the key serves for comparing
  // alone.
  type Best = { value: Kept; key: Key } | null;
  for (const name of ['min', 'max'] as const) {
    connection.aggregate(`${kind}_${name}`, {
      safeIntegers: true,
      deterministic: true,
      start: () => null,
      step: (best: Best, given: unknown): Best => {
        if (given === null) return best;
        const value = given as Kept;
        const key = keyOf(value);
        // On equal keys the first one met stays: the minimum of 'b', 'A', 'a' is 'A', since 'a'
        // has the same key.
        if (best !== null && (name === 'min' ? key >= best.key : key <= best.key)) return best;
        return { value, key };
      },
      result: (best: Best) => best?.value ?? null,
    });
  }
}
