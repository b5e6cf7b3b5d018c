/**
 * The npm package `mssql`: over ODBC on Windows, over its JavaScript driver elsewhere.
 * Here alone stands what the two do differently, and how values travel.
 */
import { connect, type Socket } from 'node:net';
import { hostname } from 'node:os';
import type sql from 'mssql';
import { odbcLogin, TRUSTED_CONNECTION, type SqlServerConfiguration } from './connection-url.ts';
import { usesOdbc } from './odbc-driver.ts';
import { watchForSilence, type WatchedConnection } from './silence.ts';

export type Driver = typeof sql;

export interface SignIn {
  user: string;
  password: string;
  /** Path of the socket on which this user's own server answers. Anybody can listen on a port. */
  socket?: string;
}

let localSignIn: (() => SignIn | null) | null = null;

/** Windows knows its user; the JavaScript driver has to be told who signs in without a SQL login. */
export function setLocalSignIn(signIn: typeof localSignIn): void {
  localSignIn = signIn;
}

/** For workers, which start without it. */
export const getLocalSignIn = (): SignIn | null => localSignIn?.() ?? null;

let loading: Promise<Driver> | null = null;

const dayTexts = new Map<number, string>();

/** A long read brings the same few days in thousands of rows. */
function dayText(value: Date | null): string | null {
  if (!value) return value;
  const time = value.getTime();
  const known = dayTexts.get(time);
  if (known !== undefined) return known;
  const text = value.toISOString().slice(0, 10);
  dayTexts.set(time, text);
  return text;
}

/** Loaded with the first connection, since loading it takes longer than showing a window. */
export function loadDriver(): Promise<Driver> {
  loading ??= (usesOdbc ? import('mssql/msnodesqlv8.js') : import('mssql')).then(({ default: driver }) => {
    driver.valueHandler.set(driver.Date, dayText);
    return driver;
  });
  return loading;
}

export interface ServerAddress {
  host: string;
  port?: number;
  /** The name means this computer. */
  local: boolean;
}

/** Reads a server name as SQL Server's own tools write it: `.`, `(local)`, `host,1433`, `tcp:host`. */
export function readServerAddress(server: string): ServerAddress {
  const [, name = '', port] = /^(?:tcp:)?\s*(.*?)\s*(?:,\s*(\d+)\s*)?$/i.exec(server) ?? [];
  const local = ['.', '(local)', 'localhost', '127.0.0.1', hostname().toLowerCase()].includes(
    name.toLowerCase(),
  );
  return { host: local ? '127.0.0.1' : name, ...(port && { port: Number(port) }), local };
}

/** The user's own server, where no login was given and the address names this computer. */
function ownServer({ user }: Pick<SqlServerConfiguration, 'user'>, { local }: ServerAddress) {
  const signIn = user || !local ? null : localSignIn?.();
  if (!signIn) return null;
  const { socket, ...login } = signIn;
  return { login, options: socket ? { connector: () => openSocket(socket) } : {} };
}

const openSocket = (path: string): Promise<Socket> =>
  new Promise((resolve, reject) => {
    const socket = connect(path, () => resolve(socket)).once('error', reject);
  });

interface DriverConnection extends WatchedConnection {
  once(event: 'connect', listener: (error?: Error) => void): unknown;
  on(event: 'errorMessage', listener: (told: ServerMessage) => void): unknown;
  off(event: 'errorMessage', listener: (told: ServerMessage) => void): unknown;
}

interface ServerMessage {
  number: number;
  message: string;
}

/** Of a refused login the driver keeps the last sentence alone, without the server's numbers. */
function keepRefusal(connection: DriverConnection): void {
  const precedingErrors: ServerMessage[] = [];
  const hear = ({ number, message }: ServerMessage): void => void precedingErrors.push({ number, message });
  connection.on('errorMessage', hear);
  connection.once('connect', (error) => {
    connection.off('errorMessage', hear);
    if (error) Object.assign(error, { precedingErrors });
  });
}

export function driverConfiguration(configuration: SqlServerConfiguration): sql.config {
  const { server, port: _port, connectionString, ...rest } = configuration;
  const shared = {
    ...rest,
    // Or ODBC would give days as local midnight, which is the day before in UTC.
    options: { ...rest.options, useUTC: true },
    pool: { ...rest.pool, acquireTimeoutMillis: rest.requestTimeout },
    // Costs nothing in the JavaScript driver; over ODBC it is one short question before each request.
    validateConnection: 'socket' as const,
  };
  const address = readServerAddress(server);
  if (connectionString) {
    const pool = { ...shared.pool, createTimeoutMillis: rest.connectionTimeout };
    const login = ownServer(rest, address)?.login;
    const signedIn = login
      ? connectionString.replace(TRUSTED_CONNECTION, odbcLogin(login.user, login.password))
      : connectionString;
    // Elsewhere the driver is only tried, over FreeTDS, which refuses a limit for statements.
    const requestTimeout = process.platform === 'win32' ? rest.requestTimeout : 0;
    return { ...shared, requestTimeout, pool, server, connectionString: signedIn } as sql.config;
  }
  const port = address.port ?? (address.local ? Number(process.env.MSSQL_TCP_PORT) || undefined : undefined);
  const own = ownServer(rest, address);
  return {
    ...shared,
    ...own?.login,
    options: { ...shared.options, ...own?.options },
    server: address.host,
    ...(port && { port }),
    beforeConnect(connection: DriverConnection) {
      keepRefusal(connection);
      connection.once('connect', () => {
        // Or a statement of several packets waits 40 ms before its second one, for an acknowledgement of the first.
        connection.socket?.setNoDelay(true);
        watchForSilence(connection, rest.connectionTimeout);
      });
    },
  };
}

/** Over ODBC nothing else ends the wait for a server that takes the call and then says nothing. */
export async function openInTime(pool: sql.ConnectionPool, limit: number): Promise<sql.ConnectionPool> {
  const opening = pool.connect();
  let timer: NodeJS.Timeout | undefined;
  const timeUp = new Promise<never>((_, reject) => {
    const error = new Error(`SQL Server connection timeout: no answer within ${limit} ms`);
    timer = setTimeout(() => reject(Object.assign(error, { code: 'ETIMEDOUT' })), limit);
  });
  try {
    return await Promise.race([opening, timeUp]);
  } catch (error) {
    opening.then((late) => late.close()).catch(() => undefined);
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

/** Beyond it SQL Server wants NVARCHAR(MAX). */
const LONGEST_VALUE = 4000;

/** The ODBC driver would declare each text by its own length, and the server compile a statement anew for each. */
const withFullLength = (text: string) =>
  Object.assign(new String(text), {
    sql_type: -9,
    value: text,
    precision: LONGEST_VALUE,
    valueOf() {
      return this;
    },
  });

/**
 * One rule for the SQL type of every value:
 * whole numbers INT or BIGINT, fractions FLOAT, texts and null NVARCHAR, booleans BIT, dates DATETIMEOFFSET.
 * The server keeps a plan for every mix of types that it was sent. So texts have one declared length, and numbers one
 * type where the statement says so: `$4::numeric`.
 */
export function bindValue(
  driver: Driver,
  request: sql.Request,
  name: string,
  value: unknown,
  type?: string,
): void {
  const isNumeric = type === 'numeric';
  switch (typeof value) {
    case 'number':
      if (!Number.isFinite(value)) throw new Error('A number sent to SQL Server must be finite');
      if (isNumeric || !Number.isInteger(value)) request.input(name, driver.Float, value);
      else if (Math.abs(value) < 2 ** 31) request.input(name, driver.Int, value);
      else if (Number.isSafeInteger(value)) request.input(name, driver.BigInt, value);
      else request.input(name, driver.Float, value);
      return;
    case 'bigint':
      request.input(name, driver.BigInt, value);
      return;
    case 'boolean':
      request.input(name, driver.Bit, value);
      return;
    case 'undefined':
    case 'string': {
      const text = value ?? null;
      const isLong = text !== null && text.length > LONGEST_VALUE;
      const sent = usesOdbc && text !== null && !isLong ? withFullLength(text) : text;
      request.input(name, driver.NVarChar(isLong ? driver.MAX : LONGEST_VALUE), sent);
      return;
    }
    default:
      if (value === null)
        request.input(name, isNumeric ? driver.Float : driver.NVarChar(LONGEST_VALUE), null);
      // Older ODBC drivers know no moments.
      else if (value instanceof Date && usesOdbc)
        request.input(name, driver.NVarChar(LONGEST_VALUE), value.toISOString());
      else if (value instanceof Date) request.input(name, driver.DateTimeOffset, value);
      else if (Buffer.isBuffer(value)) request.input(name, driver.VarBinary(driver.MAX), value);
      else throw new Error('Only numbers, texts, booleans, dates, bytes and null can be sent to SQL Server');
  }
}
