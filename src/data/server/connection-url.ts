/**
 * The address of one database, as the program keeps it:
 * `mssql://user:password@localhost/MorDb001?server=HOST&encrypt=false&trustServerCertificate=true&instance=NAME`.
 */
import {
  getSqlServerOdbcDriver,
  hasConnectionStringSyntax,
  usesOdbc,
  type OdbcDriverChoice,
} from './odbc-driver.ts';

export interface SqlServerPoolOptions extends OdbcDriverChoice {
  max?: number;
  idleTimeoutMillis?: number;
  connectionTimeoutMillis?: number;
  requestTimeoutMillis?: number;
  /** The connection goes over ODBC: so on Windows. */
  odbc?: boolean;
}

export interface SqlServerConfiguration {
  user: string;
  password: string;
  server: string;
  database: string;
  /** Empty where no ODBC is used. */
  connectionString: string;
  port?: number;
  options: {
    encrypt: boolean;
    trustServerCertificate: boolean;
    enableArithAbort: true;
    instanceName?: string;
  };
  pool: { max: number; min: 0; idleTimeoutMillis: number };
  connectionTimeout: number;
  requestTimeout: number;
}

const SQL_SERVER_PROTOCOLS = new Set(['mssql:', 'sqlserver:']);

function readSqlServerUrl(address: string): URL {
  const url = new URL(address);
  if (!SQL_SERVER_PROTOCOLS.has(url.protocol)) {
    throw new Error('Database URL must be a Microsoft SQL Server URL');
  }
  return url;
}

export function parseSqlServerUrl(
  address: string,
  options: SqlServerPoolOptions = {},
): SqlServerConfiguration {
  const url = readSqlServerUrl(address);
  const user = decodeURIComponent(url.username);
  const password = decodeURIComponent(url.password);
  const database = decodeURIComponent(url.pathname.replace(/^\/+/, '')) || 'master';
  const server = (url.searchParams.get('server') || url.hostname || 'localhost').trim();
  const instance = url.searchParams.get('instance')?.trim();
  const port = Number(url.port);
  const encrypt = readFlag(url.searchParams.get('encrypt'), false);
  const trustServerCertificate = readFlag(
    url.searchParams.get('trustServerCertificate'),
    ['localhost', '127.0.0.1'].includes(url.hostname),
  );

  const target = instance ? `${server}\\${instance}` : server;
  if (hasConnectionStringSyntax(target)) throw new Error('SQL Server name is invalid');
  if (hasConnectionStringSyntax(database)) throw new Error('Invalid database name');

  const yesOrNo = (flag: boolean) => (flag ? 'Yes' : 'No');
  const signIn = user ? odbcLogin(user, password) : TRUSTED_CONNECTION;
  const connectionString =
    (options.odbc ?? usesOdbc)
      ? `Driver=${quoteOdbcConnectionValue(getSqlServerOdbcDriver(options))};Server=${target};Database=${database};${signIn}` +
        `Encrypt=${yesOrNo(encrypt)};TrustServerCertificate=${yesOrNo(trustServerCertificate)};`
      : '';

  return {
    user,
    password,
    server,
    database,
    connectionString,
    ...(port > 0 && { port }),
    options: {
      encrypt,
      trustServerCertificate,
      enableArithAbort: true,
      ...(instance && { instanceName: instance }),
    },
    pool: { max: options.max || 6, min: 0, idleTimeoutMillis: options.idleTimeoutMillis || 30_000 },
    connectionTimeout: options.connectionTimeoutMillis || 8000,
    requestTimeout: options.requestTimeoutMillis || 120_000,
  };
}

export const TRUSTED_CONNECTION = 'Trusted_Connection=Yes;';

export const odbcLogin = (user: string, password: string): string =>
  `Uid=${quoteOdbcConnectionValue(user)};Pwd=${quoteOdbcConnectionValue(password)};`;

/** The same server and sign-in, another database. */
export function withSqlServerDatabase(address: string, databaseName: string): string {
  const url = readSqlServerUrl(address);
  const database = databaseName.trim();
  if (!database) throw new Error('Database name is required');
  url.pathname = `/${encodeURIComponent(database)}`;
  return url.toString();
}

export const quoteOdbcConnectionValue = (value?: string): string =>
  `{${(value ?? '').replaceAll('}', '}}')}}`;

/** A setting that people or files write as a word. */
export function readFlag(value: unknown, fallback: boolean): boolean {
  if (value == null || value === '') return fallback;
  if (typeof value === 'boolean') return value;
  return ['1', 'true', 'yes', 'on'].includes(String(value).trim().toLowerCase());
}
