/** Functions about the session, the server and the catalogue, and the @@ values. */
import { SqlError, type SqlType } from '../types.ts';
import { serverProperties } from './catalogue-views.ts';
import { convertTo } from './conversion.ts';
import { definitionOf, nameParts } from './names.ts';
import { noteRead, type Checked, type Scope } from './scope.ts';
import { serverValues, undeclaredVariable } from './variables.ts';

const name: SqlType = { name: 'nvarchar', length: 128 };
const text: SqlType = { name: 'nvarchar', length: 4000 };
const int: SqlType = { name: 'int' };

interface SessionFunction {
  /** Types of the arguments; the last ones may be left out down to `least`. */
  takes: SqlType[];
  least: number;
  type: SqlType;
  sql: (given: string[]) => string;
  variant?: boolean;
}

const functions: Record<string, SessionFunction> = {
  OBJECT_ID: {
    takes: [text, name],
    least: 1,
    type: int,
    // An argument left out is missing from the array, so the default steps in and the text becomes
    // `object_id(…, null)`. The other defaults below work the same way.
    sql: ([object, type = 'null']) => `object_id(${object}, ${type})`,
  },
  OBJECT_NAME: { takes: [int], least: 1, type: name, sql: ([id]) => `object_name(${id})` },
  COL_LENGTH: {
    takes: [text, name],
    least: 2,
    type: { name: 'smallint' },
    sql: ([table, column]) => `col_length(${table}, ${column})`,
  },
  DB_ID: {
    takes: [name],
    least: 0,
    type: int,
    sql: ([database = serverValues.database]) => `server_database_id(${database})`,
  },
  DB_NAME: {
    takes: [int],
    least: 0,
    type: name,
    // Without an id the answer is the current database, whose name needs no lookup.
    sql: ([id]) => (id ? `server_database_name(${id})` : serverValues.database),
  },
  SUSER_ID: {
    takes: [name],
    least: 0,
    type: int,
    sql: ([login = serverValues.login]) => `server_login_id(${login})`,
  },
  IS_SRVROLEMEMBER: {
    takes: [name, name],
    least: 1,
    type: int,
    sql: ([role, login = serverValues.login]) => `server_role_member(${role}, ${login})`,
  },
  SERVERPROPERTY: { takes: [name], least: 1, type: text, sql: propertySql, variant: true },
};

/**
 * Only the name asked for is lowered, so the keys of `serverProperties` must be lower case to
 * match. The CASE has no ELSE: an unknown property gives NULL.
 */
function propertySql([property]: string[]): string {
  const known = Object.entries(serverProperties).map(
    ([key, value]) => `when '${key}' then ${value === null ? 'null' : `'${value}'`}`,
  );
  return `(case lower(${property}) ${known.join(' ')} end)`;
}

/** What a real server gives as sql_variant; read inside a CAST only. */
export function isVariantFunction(called: string): boolean {
  return functions[called]?.variant === true;
}

/** Null when the name is none of these functions. */
export function sessionFunction(called: string, given: Checked[], scope: Scope): Checked | null {
  // `hasOwn` keeps names inherited from Object.prototype, such as `toString`, from passing for
  // functions. The keys are upper case, and the caller has to give the name that way.
  const found = Object.hasOwn(functions, called) ? functions[called] : undefined;
  if (!found) return null;
  const { takes, least, type } = found;
  if (given.length < least || given.length > takes.length) {
    // COL_LENGTH asks for `2 argument(s)`, OBJECT_ID for `1 to 2 arguments`.
    const count = least === takes.length ? `${least} argument(s)` : `${least} to ${takes.length} arguments`;
    throw new SqlError(174, `The ${called.toLowerCase()} function requires ${count}.`, 15);
  }
  // The answer of these two depends on an object named in the first argument, so that object
  // counts as read by the statement.
  if (called === 'OBJECT_ID' || called === 'COL_LENGTH') noteNamed(given[0]!.literal, scope);
  // Converts by position and keeps the number of arguments, so that the defaults in `sql` still
  // see which ones were left out.
  const texts = given.map((argument, index) => convertTo(argument, takes[index]!).sql);
  return { type, nullable: true, sql: found.sql(texts) };
}

/** Whether an object is there can't be told while another session may still take it back. */
function noteNamed(text: string | undefined, scope: Scope): void {
  // A name that isn't a literal is unknown until the query runs, so nothing can be noted for it.
  if (text === undefined) return;
  const parts = nameParts(text);
  // Only a name of three parts tells its database: `db.dbo.t` gives db, while `dbo.t`, `t` and an
  // empty first part fall back to the current one.
  const database = (parts.length === 3 && parts[0]) || scope.compilation.context.database.name;
  noteRead(database, definitionOf(parts.at(-1)!), scope);
}

const values: Record<string, { type: SqlType; sql: string }> = {
  '@@ROWCOUNT': { type: int, sql: serverValues.rowCount },
  '@@TRANCOUNT': { type: int, sql: serverValues.transactionCount },
  '@@SERVERNAME': { type: name, sql: serverValues.serverName },
};

export function sessionValue(called: string): Checked {
  const found = values[called.toUpperCase()];
  if (!found) throw undeclaredVariable(called);
  return { ...found, nullable: false };
}
