/** How to reach the SQL Server: a settings file without passwords, and two protected files with them. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SqlServerSettings } from '../../contract/sql-server.ts';
import { replaceFile } from '../../local/files.ts';
import { BY_WINDOWS, type ProtectedStorage } from '../../local/protected-storage.ts';
import { cleanText, isRecord } from '../../shared/values.ts';
import { readFlag } from './connection-url.ts';
import { hasConnectionStringSyntax } from './odbc-driver.ts';

export const CATALOG_DATABASE = 'MorConfig';
const SETTINGS_FILE = 'sqlserver-settings.json';
const CREDENTIAL_FILE = 'sqlserver-credential.bin';
const CONNECTION_PASSWORD_FILE = 'sqlserver-connection-password.bin';

export function normalizeSqlServerSettings(
  settings: { [Key in keyof SqlServerSettings]?: unknown } = {},
): SqlServerSettings {
  const serverText = settings.server == null ? 'localhost' : cleanText(settings.server);
  const parts = serverText.split('\\');
  const [server = '', embeddedInstance = ''] =
    parts.length === 2 ? parts.map((part) => part.trim()) : [serverText];
  const givenInstance = cleanText(settings.instance);
  if (givenInstance && embeddedInstance && givenInstance.toLowerCase() !== embeddedInstance.toLowerCase()) {
    throw new Error('SQL Server instance name conflicts with the server name');
  }
  const instance = givenInstance || embeddedInstance;
  const database = settings.database == null ? CATALOG_DATABASE : cleanText(settings.database);
  const authMode = cleanText(settings.authMode).toLowerCase() === 'sql' ? 'sql' : 'windows';
  const user = authMode === 'sql' ? cleanText(settings.user) : '';

  if (!server || hasConnectionStringSyntax(server)) throw new Error('SQL Server name is invalid');
  if (!/^[\w$-]*$/.test(instance)) throw new Error('SQL Server instance name is invalid');
  assertCatalogName(database);
  if (authMode === 'sql' && !user) throw new Error('SQL Server user name is required for SQL authentication');
  if (/[;\u0000-\u001f\u007f]/.test(user)) throw new Error('SQL Server user name is invalid');

  return {
    server,
    instance,
    database,
    authMode,
    user,
    encrypt: readFlag(settings.encrypt, false),
    trustServerCertificate: readFlag(settings.trustServerCertificate, true),
  };
}

export function assertCatalogName(database: string): void {
  if (!/^[a-z][\w$-]{0,127}$/i.test(database)) throw new Error('SQL Server catalog database name is invalid');
}

/** The server as the tools of SQL Server take it. */
export const serverTarget = ({ server, instance }: SqlServerSettings): string =>
  instance ? `${server}\\${instance}` : server;

export function readSqlServerSettings(userDataFolder: string): SqlServerSettings | null {
  const path = join(userDataFolder, SETTINGS_FILE);
  if (!existsSync(path)) return null;
  const stored: unknown = JSON.parse(readFileSync(path, 'utf8'));
  return normalizeSqlServerSettings(isRecord(stored) ? stored : {});
}

export function writeSqlServerSettings(
  userDataFolder: string,
  settings: Partial<SqlServerSettings>,
): SqlServerSettings {
  const normalized = normalizeSqlServerSettings(settings);
  const path = join(userDataFolder, SETTINGS_FILE);
  const text = `${JSON.stringify(normalized, null, 2)}\n`;
  if (!holds(text, () => readFileSync(path, 'utf8'))) replaceFile(path, text);
  return normalized;
}

/** Each start sets the server up again. What stands already is left alone, or a full disk would keep the user out. */
function holds(text: string, read: () => string): boolean {
  try {
    return read() === text;
  } catch {
    return false;
  }
}

function assertAvailable(protectedStorage: ProtectedStorage): void {
  if (!protectedStorage.isAvailable()) {
    throw new Error('Windows secure storage is unavailable for the SQL Server credential');
  }
}

function readPassword(path: string, protectedStorage: ProtectedStorage): string {
  if (!existsSync(path)) return '';
  assertAvailable(protectedStorage);
  return protectedStorage.unprotect(readFileSync(path));
}

function writePassword(folder: string, name: string, protectedStorage: ProtectedStorage, text: string): void {
  assertAvailable(protectedStorage);
  const path = join(folder, name);
  // Each start would take longer by the time in which Windows opens what an earlier release has left to it.
  const isLeftToWindows = () => readFileSync(path, 'base64').startsWith(BY_WINDOWS);
  if (!holds(text, () => readPassword(path, protectedStorage)) || isLeftToWindows())
    replaceFile(path, protectedStorage.protect(text));
}

/** Of the program's own login. */
export const readStoredSqlPassword = (folder: string, storage: ProtectedStorage): string =>
  readPassword(join(folder, CREDENTIAL_FILE), storage);
export const writeStoredSqlPassword = (folder: string, storage: ProtectedStorage, password: string): void =>
  writePassword(folder, CREDENTIAL_FILE, storage, password);

/** Typed by the user for SQL authentication. */
export const readStoredSqlConnectionPassword = (folder: string, storage: ProtectedStorage): string =>
  readPassword(join(folder, CONNECTION_PASSWORD_FILE), storage);
export const writeStoredSqlConnectionPassword = (
  folder: string,
  storage: ProtectedStorage,
  password: string,
): void => writePassword(folder, CONNECTION_PASSWORD_FILE, storage, password);
