/** The scalar functions: how many arguments, of which types, what comes out, and the SQLite text that does it. */
import { datePart, isTimePart } from '../values/dates.ts';
import { readPath, type Path } from '../values/json.ts';
import { convertSql, isJsonSql, keySql, unitsSql, withoutMemberSql } from '../values/sql.ts';
import { SqlError, type SqlType } from '../types.ts';
import { bytesOf, commonType, isDate, isNumber, isText } from '../values/types.ts';

/**
 * What a rule may know of an argument. The SQL text isn't part of it: `find` settles types first,
 * and the texts come later, already converted.
 */
export interface Argument {
  /** null: the bare NULL, or the part of a date. */
  type: SqlType | null;
  nullable: boolean;
  /** Numbers and texts as written, and the name of a date part. */
  literal?: string;
}

export interface FoundFunction {
  type: SqlType;
  /**
   * Goes by position, in step with the arguments.
   */
  nullable: boolean;
  /** Types that the arguments must be turned into first; null leaves one as it is. */
  convert: (SqlType | null)[];
  /**
   * Gets the texts after conversion, in the order of the arguments, date parts included.
   */
  sql(values: string[]): string;
}

/**
 * A rule may leave `nullable` out; scalarFunction then takes the result as nullable if any
 * argument is.
 */
type Result = Omit<FoundFunction, 'nullable'> & { nullable?: boolean };

/**
 * Both bounds are inclusive. `find` runs only after the count has been checked, so rules may rely
 * on their required arguments being there, and it gets the name in lower case for its error
 * messages.
 */
interface Rule {
  least: number;
  most: number;
  find(given: Argument[], name: string): Result;
}

type Text = Extract<SqlType, { length: number | 'max' }>;

const int: SqlType = { name: 'int' };
/**
 * The type in which numbers, days and a bare NULL are read where a text is expected.
 */
const longText: Text = { name: 'nvarchar', length: 4000 };

/**
 * Returns null for an unknown name and leaves the error to the caller, who still has the name as
 * written. Keys in the tables must be in upper case to be found.
 */
export function scalarFunction(name: string, given: Argument[]): FoundFunction | null {
  const rule = rules[name.toUpperCase()];
  if (rule === undefined) return null;
  const shown = name.toLowerCase();
  if (given.length < rule.least || given.length > rule.most) throw wrongCount(shown, rule);
  const found = rule.find(given, shown);
  // Only a missing answer is filled in here. A rule's own false, as in CONCAT, stands even when
  // arguments may be NULL.
  return { ...found, nullable: found.nullable ?? given.some((argument) => argument.nullable) };
}

function wrongCount(name: string, { least, most }: Rule): SqlError {
  if (least === most) return new SqlError(174, `The ${name} function requires ${least} argument(s).`, 15);
  return new SqlError(189, `The ${name} function requires ${least} to ${most} arguments.`, 15);
}

function invalidArgument(type: SqlType, place: number, name: string): SqlError {
  return new SqlError(
    8116,
    `Argument data type ${type.name} is invalid for argument ${place} of ${name} function.`,
  );
}

// ── texts ────────────────────────────────────────────────────────────────────────────────────────────────────

/** The type in which a value counts as text. */
function textOf(argument: Argument): Text {
  return argument.type !== null && isText(argument.type) ? argument.type : longText;
}

/** The longest text of the same kind, MAX when the argument is. */
function longestOf(argument: Argument): Text {
  const type = textOf(argument);
  if (type.length === 'max') return type;
  // Used where a result may outgrow its input: a varchar(10) gives varchar(8000), anything not
  // varchar gives nvarchar(4000).
  return type.name === 'varchar' ? { name: 'varchar', length: 8000 } : longText;
}

/** Lengths and places in a text without limit are BIGINT, which drivers hand on as text. */
function countType(argument: Argument): SqlType {
  return textOf(argument).length === 'max' ? { name: 'bigint' } : int;
}

/**
 * Needed where the SQLite function may give more than the declared type holds. MAX has no limit,
 * so nothing is cut.
 */
function cutTo(sql: string, type: Text): string {
  return type.length === 'max' ? sql : `text_left(${sql}, ${type.length})`;
}

/** One text in, a text of the same type out. */
function changesText(sqlName: string): Rule {
  return {
    least: 1,
    most: 1,
    find: ([text]) => {
      // An argument that isn't text is first converted, so LOWER of an INT gives nvarchar(4000).
      const type = textOf(text!);
      return { type, convert: [type], sql: ([value]) => `${sqlName}(${value})` };
    },
  };
}

/**
 * The result keeps the full declared length of the first argument: the count may be a column or
 * variable, whose value isn't known here.
 */
function takesPart(sqlName: string): Rule {
  return {
    least: 2,
    most: 2,
    find: ([text]) => {
      const type = textOf(text!);
      return { type, convert: [type, int], sql: (values) => `${sqlName}(${values.join(', ')})` };
    },
  };
}

/**
 * Adds up the declared lengths: nvarchar(10) and varchar(20) give 30. An INT counts as 4000
 * through textOf, so with nvarchar(10) the sum is 4010 and is held at 4000. One MAX makes the
 * result MAX.
 */
function joinedLength(given: Argument[]): number | 'max' {
  const lengths = given.map((argument) => textOf(argument).length);
  if (lengths.includes('max')) return 'max';
  return Math.min(
    4000,
    lengths.reduce<number>((sum, length) => sum + Number(length), 0),
  );
}

const textRules: Record<string, Rule> = {
  LOWER: changesText('text_lower'),
  UPPER: changesText('text_upper'),
  LTRIM: changesText('text_trim_left'),
  RTRIM: changesText('text_trim_right'),
  LEFT: takesPart('text_left'),
  RIGHT: takesPart('text_right'),
  SUBSTRING: {
    least: 3,
    most: 3,
    find: ([text]) => {
      const type = textOf(text!);
      return { type, convert: [type, int, int], sql: (values) => `text_slice(${values.join(', ')})` };
    },
  },
  CONCAT: {
    least: 2,
    most: 254,
    find: (given) => {
      const type: Text = { name: 'nvarchar', length: joinedLength(given) };
      // In SQLite || gives NULL as soon as one side is NULL, so each value is replaced by an empty
      // text first. That is also why the result is never nullable.
      const joined = (values: string[]) => `(${values.map((value) => `ifnull(${value}, '')`).join(' || ')})`;
      return {
        type,
        nullable: false,
        convert: given.map(textOf),
        sql: (values) => cutTo(joined(values), type),
      };
    },
  },
  LEN: {
    least: 1,
    most: 1,
    find: ([text]) => ({
      type: countType(text!),
      convert: [textOf(text!)],
      sql: ([value]) => `text_length(${value})`,
    }),
  },
  DATALENGTH: {
    least: 1,
    most: 1,
    // The value isn't converted, because its size in its own type is what is asked.
    find: ([value]) => ({ type: countType(value!), convert: [null], sql: ([sql]) => sizeSql(sql!, value!) }),
  },
  REPLACE: {
    least: 3,
    most: 3,
    find: (given) => {
      // The replacement may be longer than what it replaces, so the first argument's own length
      // would be too short for the result.
      const type = longestOf(given[0]!);
      return {
        type,
        convert: given.map(textOf),
        sql: (values) => cutTo(`text_replace(${values.join(', ')})`, type),
      };
    },
  },
  CHARINDEX: {
    least: 2,
    most: 3,
    // The type follows the text that is searched, not the one sought. Without a third argument
    // `convert` has two entries and the search starts at 1.
    find: ([part, text, from]) => ({
      type: countType(text!),
      convert: [textOf(part!), textOf(text!), ...(from ? [int] : [])],
      sql: ([sought, searched, start = '1']) => `text_position(${sought}, ${searched}, ${start})`,
    }),
  },
  REPLICATE: {
    least: 2,
    most: 2,
    find: ([text]) => {
      const type = longestOf(text!);
      // The limit is passed into text_repeat, so that the length can be held within the type while
      // the text is built.
      const most = type.length === 'max' ? 100_000_000 : type.length;
      return {
        type,
        nullable: true,
        convert: [textOf(text!), int],
        sql: (values) => `text_repeat(${values.join(', ')}, ${most})`,
      };
    },
  },
  QUOTENAME: {
    least: 1,
    most: 2,
    find: (given) => ({
      type: { name: 'nvarchar', length: 258 },
      nullable: true,
      convert: given.map(textOf),
      // The default is SQL text, quotes included, since a given mark also arrives here as SQL.
      sql: ([text, mark = "'['"]) => `text_quote(${text}, ${mark})`,
    }),
  },
  ISJSON: {
    least: 1,
    most: 1,
    find: ([text]) => ({ type: int, convert: [textOf(text!)], sql: ([value]) => isJsonSql(value!) }),
  },
  JSON_VALUE: {
    least: 2,
    most: 2,
    find: ([text, path]) => {
      // Called for its errors alone: a path that isn't a literal or can't be read is reported
      // while the query is compiled. The path itself is passed on unconverted.
      literalPath(path!, 'JSON_VALUE or JSON_QUERY');
      return {
        type: longText,
        nullable: true,
        convert: [textOf(text!), null],
        sql: (values) => `json_single_value(${values.join(', ')})`,
      };
    },
  },
  JSON_MODIFY: {
    least: 3,
    most: 3,
    find: ([text, path, value], name) => {
      // The checks run in a fixed order: path, then the type of the text, then the value. Only one
      // step that names a member is taken, so '$.a' passes while '$.a.b' is refused.
      const { strict, steps } = literalPath(path!, 'JSON_MODIFY');
      if (steps.length !== 1 || typeof steps[0] !== 'string') {
        throw new SqlError(13607, 'JSON_MODIFY is only supported for the members of the outermost object.');
      }
      const type = textOf(text!);
      // An argument that isn't text counts as nvarchar(4000) and is refused here as well.
      if (type.length !== 'max') throw new SqlError(8116, 'JSON_MODIFY is only supported for NVARCHAR(MAX).');
      if (value!.type !== null && !isText(value!.type)) throw invalidArgument(value!.type, 3, name);
      return {
        type,
        nullable: text!.nullable,
        convert: [type, null, value!.type],
        // A bare NULL under a path that isn't strict removes the member. Otherwise the value
        // travels with '=' before it: 'x' becomes '=x' and an empty text '='. A NULL makes the
        // whole join NULL, which coalesce turns into '', so json_change can tell NULL from an
        // empty text.
        sql: ([json, at, changed]) =>
          value!.type === null && !strict
            ? withoutMemberSql(json!, steps[0] as string)
            : `json_change(${json}, ${at}, coalesce('=' || ${changed}, ''))`,
      };
    },
  },
};

function literalPath({ literal, type }: Argument, name: string): Path {
  // Numbers and date parts carry a literal too, so the type must be text as well.
  if (literal !== undefined && type && isText(type)) return readPath(literal);
  throw new SqlError(13610, `The argument 2 of the "${name}" must be a string literal.`);
}

function sizeSql(value: string, { type }: Argument): string {
  if (type === null) return 'NULL';
  // Counted in units of two bytes each, so N'abc' has 6 bytes and the varchar 'abc' 3.
  if (type.name === 'nvarchar') return `(2 * ${unitsSql(value)})`;
  if (type.name === 'varchar') return unitsSql(value);
  if (type.name === 'varbinary') return `length(${value})`;
  // Other types have a fixed size that doesn't depend on the value, but NULL must still give NULL.
  return `iif(${value} is null, null, ${bytesOf(type)})`;
}

// ── numbers ──────────────────────────────────────────────────────────────────────────────────────────────────

/** Texts count as FLOAT here; days and BIT are refused. */
function numberOf({ type }: Argument, name: string): SqlType {
  // A bare NULL counts as INT, so ABS(NULL) has a type.
  if (type === null) return int;
  if (isText(type)) return { name: 'float' };
  if (!isNumber(type) || type.name === 'bit') throw invalidArgument(type, 1, name);
  return type;
}

/** FLOOR and CEILING give a decimal without decimals. */
function towards(way: 'floor' | 'ceiling'): Rule {
  return {
    least: 1,
    most: 1,
    find: ([argument], name) => {
      const type = numberOf(argument!, name);
      if (type.name === 'float') {
        return { type, convert: [type], sql: ([value]) => `float_round(${value}, 0, '${way}')` };
      }
      // Whole numbers have nothing to round and keep their type.
      if (type.name !== 'numeric') return { type, convert: [type], sql: ([value]) => value! };
      const { precision, scale } = type;
      // CEILING of 9.9 as numeric(2, 1), stored as 99, is 10.0, stored as 100: three digits, more
      // than the type allows. The rounding is therefore done with precision 38 at the old scale,
      // and the result is then converted to numeric(2, 0), which holds 10.
      const whole: SqlType = { name: 'numeric', precision, scale: 0 };
      return {
        type: whole,
        convert: [type],
        sql: ([value]) =>
          convertSql(
            `decimal_round(${value}, 38, ${scale}, 0, '${way}')`,
            { name: 'numeric', precision: 38, scale },
            whole,
          ),
      };
    },
  };
}

const numberRules: Record<string, Rule> = {
  ABS: {
    least: 1,
    most: 1,
    find: ([argument], name) => {
      const type = numberOf(argument!, name);
      // Apart from FLOAT and decimals, the function is named after the type, such as int_abs, so
      // each whole type needs a function of its own on the SQLite side.
      const sqlName =
        type.name === 'float' ? 'abs' : type.name === 'numeric' ? 'decimal_abs' : `${type.name}_abs`;
      return { type, convert: [type], sql: ([value]) => `${sqlName}(${value})` };
    },
  },
  FLOOR: towards('floor'),
  CEILING: towards('ceiling'),
  ROUND: {
    least: 2,
    most: 3,
    find: (given, name) => {
      const type = numberOf(given[0]!, name);
      // The third argument may be a column or variable, so the choice is left to SQLite: 0 rounds,
      // another number cuts. Without the argument it always rounds.
      const way = (cut: string | undefined) =>
        cut === undefined ? "'round'" : `iif(${cut} = 0, 'round', 'cut')`;
      const convert = [type, int, int].slice(0, given.length);
      if (type.name === 'float') {
        return {
          type,
          convert,
          sql: ([value, places, cut]) => `float_round(${value}, ${places}, ${way(cut)})`,
        };
      }
      // Whole numbers are rounded as decimals without a scale, which matters for negative places:
      // ROUND(1270, -2) gives 1300.
      const { precision, scale } = type.name === 'numeric' ? type : { precision: 38, scale: 0 };
      const rounded = (values: string[]) =>
        `decimal_round(${values[0]}, ${precision}, ${scale}, ${values[1]}, ${way(values[2])})`;
      if (type.name === 'numeric') return { type, convert, sql: rounded };
      // BIGINT stays BIGINT and the smaller types become INT. The decimal result then goes through
      // int_fit or bigint_fit to return to that type.
      const whole: SqlType = type.name === 'bigint' ? type : int;
      return { type: whole, convert, sql: (values) => `${whole.name}_fit(${rounded(values)})` };
    },
  },
};

// ── days ─────────────────────────────────────────────────────────────────────────────────────────────────────

const datetime2: SqlType = { name: 'datetime2' };

/** Days and instants stay what they are; texts are read as `textType`. */
function dateOf({ type }: Argument, place: number, name: string, textType: SqlType): SqlType {
  // A bare NULL is treated like a text. Each function chooses the type itself: DATEADD reads texts
  // as datetime, the others here as datetime2.
  if (type === null || isText(type)) return textType;
  if (!isDate(type)) throw invalidArgument(type, place, name);
  return type;
}

/**
 * Turns the name as written into the one the SQLite functions get, and throws if datePart doesn't
 * know it.
 */
function partOf(argument: Argument, name: string, date: SqlType): string {
  const part = datePart(argument.literal ?? '');
  if (part === null) {
    throw new SqlError(155, `'${argument.literal ?? ''}' is not a recognized ${name} option.`, 15);
  }
  // Hours can't be added to a DATE, which has no place for them. DATEDIFF may still count them
  // between two dates.
  if (date.name === 'date' && isTimePart(part) && name === 'dateadd') {
    throw new SqlError(
      9810,
      `The datepart ${part} is not supported by date function ${name} for data type date.`,
    );
  }
  return part;
}

function partOfDay(from: number, length: number): Rule {
  return {
    least: 1,
    most: 1,
    find: ([date], name) => {
      // Called only to refuse types that are no days; the result isn't needed, as the value
      // becomes a DATE in any case.
      dateOf(date!, 1, name, datetime2);
      return {
        type: int,
        convert: [{ name: 'date' }],
        // Relies on dates being stored as year-month-day with fixed widths, and on substr counting
        // from 1: in 2024-03-15 six and two give '03', and the cast makes it 3. The conversion to
        // DATE before this guarantees the layout.
        sql: ([value]) => `cast(substr(${value}, ${from}, ${length}) as integer)`,
      };
    },
  };
}

/**
 * The clock is a parameter of the statement, not a SQLite function, so each mention within one run
 * gives the same instant. The parameters must be bound in the stored form of datetime2.
 */
function now(type: SqlType, sql: string): Rule {
  return {
    least: 0,
    most: 0,
    find: () => ({ type, nullable: false, convert: [], sql: () => sql }),
  };
}

/**
 * Must stand above dateRules, which uses it while the module loads.
 */
const datetime: SqlType = { name: 'datetime' };

const dateRules: Record<string, Rule> = {
  SYSUTCDATETIME: now(datetime2, '@$utcnow'),
  GETUTCDATE: now(datetime, convertSql('@$utcnow', datetime2, datetime)),
  GETDATE: now(datetime, convertSql('@$now', datetime2, datetime)),
  YEAR: partOfDay(1, 4),
  MONTH: partOfDay(6, 2),
  DAY: partOfDay(9, 2),
  DATEADD: {
    least: 3,
    most: 3,
    find: ([part, count, date], name) => {
      // The type is settled before the part, because partOf refuses parts of the time for a DATE.
      // A text gives a datetime, while other days keep their own type in the result.
      const type = dateOf(date!, 3, name, datetime);
      const wanted = partOf(part!, name, type);
      // Without this a date given as the count would go on to the conversion to INT.
      if (count!.type && isDate(count!.type)) throw invalidArgument(count!.type, 2, name);
      return {
        type,
        convert: [null, int, type],
        sql: ([, number, value]) => `date_add('${wanted}', ${number}, ${value}, '${type.name}')`,
      };
    },
  },
  DATEDIFF: {
    least: 3,
    most: 3,
    find: ([part, from, to], name) => {
      // The two sides keep their own types, so a DATE may be compared with a datetime2.
      const types = [dateOf(from!, 2, name, datetime2), dateOf(to!, 3, name, datetime2)];
      // datetime2 is passed whatever the arguments are, so parts of the time are accepted for
      // dates too.
      const wanted = partOf(part!, name, datetime2);
      return {
        type: int,
        convert: [null, ...types],
        sql: ([, first, second]) => `date_difference('${wanted}', ${first}, ${second})`,
      };
    },
  },
  DATEFROMPARTS: {
    least: 3,
    most: 3,
    find: () => ({
      type: { name: 'date' },
      convert: [int, int, int],
      sql: (values) => `date_from_parts(${values.join(', ')})`,
    }),
  },
  EOMONTH: {
    least: 1,
    most: 2,
    find: ([date, later], name) => {
      // Only refuses arguments that are no days. The time is dropped by the conversion to DATE.
      dateOf(date!, 1, name, datetime2);
      return {
        type: { name: 'date' },
        convert: [{ name: 'date' }, ...(later ? [int] : [])],
        // Without a second argument no months are added, and the end of the date's own month is
        // given.
        sql: ([value, count = '0']) => `date_month_end(${value}, ${count})`,
      };
    },
  },
};

// ── choices ──────────────────────────────────────────────────────────────────────────────────────────────────

const choiceRules: Record<string, Rule> = {
  COALESCE: {
    least: 2,
    most: 254,
    find: (given) => {
      if (given.every((argument) => argument.type === null)) {
        throw new SqlError(
          4127,
          'At least one of the arguments to COALESCE must be an expression that is not the NULL constant.',
        );
      }
      const type = commonType(given.map((argument) => argument.type));
      // All values are brought to one type before SQLite chooses among them, since 1 and 2.5 are
      // stored as 1 and 25 and need a common scale. One argument that can't be NULL is enough to
      // make the result not nullable.
      return {
        type,
        nullable: given.every((argument) => argument.nullable),
        convert: given.map(() => type),
        sql: (values) => `coalesce(${values.join(', ')})`,
      };
    },
  },
  ISNULL: {
    least: 2,
    most: 2,
    // The first argument alone decides the type: a longer text in the second is cut.
    find: ([value, instead]) => {
      // With a varchar(3) first, 'abcdef' as the second gives 'abc'. Only a bare NULL in front
      // leaves the type to the second argument, and two of them give INT.
      const type = value!.type ?? instead!.type ?? int;
      return {
        type,
        nullable: value!.nullable && instead!.nullable,
        convert: [type, type],
        sql: (values) => `ifnull(${values.join(', ')})`,
      };
    },
  },
  NULLIF: {
    least: 2,
    most: 2,
    find: ([value, other]) => {
      if (value!.type === null) {
        throw new SqlError(
          4151,
          'The type of the first argument to NULLIF cannot be the NULL constant because the type of the first argument has to be known.',
        );
      }
      const type = value!.type;
      // The comparison is made in the common type, but the first value is returned in its own, so
      // nothing is converted beforehand. NULLIF(1, 1.0) compares stored values 1 and 10, which are
      // equal only once both have the same scale.
      const compared = commonType([type, other!.type]);
      const key = (sql: string, from: SqlType | null) =>
        keySql(from === null ? sql : convertSql(sql, from, compared), compared);
      return {
        type,
        nullable: true,
        convert: [null, null],
        // The first argument stands twice in the text. If either side is NULL the comparison isn't
        // true, and iif gives the first value, which is right in both cases.
        sql: ([first, second]) => `iif(${key(first!, type)} = ${key(second!, other!.type)}, null, ${first})`,
      };
    },
  },
};

/**
 * If two tables held the same name, the later one would win without an error, so names must be
 * unique across them.
 */
const rules: Record<string, Rule> = { ...textRules, ...numberRules, ...dateRules, ...choiceRules };
