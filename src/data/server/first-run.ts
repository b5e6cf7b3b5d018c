/** Prepares a SQL Server for the program with `sqlcmd`. Every step can run again without harm. */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { SqlServerSettings } from '../../contract/sql-server.ts';
import type { ProtectedStorage } from '../../local/protected-storage.ts';
import { cleanText } from '../../shared/values.ts';
import { createDatabaseText } from './create-database.ts';
import {
  assertCatalogName,
  CATALOG_DATABASE,
  normalizeSqlServerSettings,
  readStoredSqlPassword,
  serverTarget,
  writeSqlServerSettings,
  writeStoredSqlConnectionPassword,
  writeStoredSqlPassword,
} from './settings.ts';

const SQL_LOGIN = 'morvane_app';
/** Travels to `sqlcmd` in its environment, so that no command line ever shows it. */
const PASSWORD_VARIABLE = 'MORVANE_LOGIN_PASSWORD';

export interface SqlServerBootstrapResult extends SqlServerSettings {
  ok: true;
  connectionString: string;
  hasStoredPassword: boolean;
  login: string;
  /** What the tool wrote. */
  details: string;
}

export interface SqlCmdRun {
  path: string;
  target: string;
  batch: string;
  settings: SqlServerSettings;
  /** For SQL authentication. */
  password: string;
  loginPassword: string;
  environment: NodeJS.ProcessEnv;
}

export type SqlCmdExecutor = (run: SqlCmdRun) => Promise<{ stdout: string; stderr: string }>;

/** Its installation names the folder in the PATH, but only to programs and consoles that start later. */
const sqlCmdFolders = ['180', '170', '130', '110'].map((version) =>
  join('Microsoft SQL Server', 'Client SDK', 'ODBC', version, 'Tools', 'Binn'),
);

export function findSqlCmdPath(environment: NodeJS.ProcessEnv): string {
  const configured = environment.SQLCMD_PATH;
  if (configured && existsSync(configured)) return configured;
  if (process.platform !== 'win32') return 'sqlcmd';
  const programs = environment.ProgramFiles ?? 'C:\\Program Files';
  const installed = sqlCmdFolders.map((folder) => join(programs, folder, 'SQLCMD.EXE'));
  return installed.find((path) => existsSync(path)) ?? 'sqlcmd.exe';
}

/** The fixed ends give every password the four classes of characters that a server may ask for. */
export const generateSqlPassword = (): string => `M!${randomBytes(30).toString('base64url')}7a`;

const isAdministrator = "IS_SRVROLEMEMBER(N'sysadmin') = 1";

/**
 * Each step runs only where its result is missing: whoever may work in the databases needs no further rights. The login
 * owns the catalog that an administrator has made; the program itself signs in as its user.
 */
export function buildBootstrapSql(loginPassword: string, catalog = CATALOG_DATABASE): string {
  if (!/^[\w!-]+$/.test(loginPassword)) throw new Error('Generated SQL Server password is invalid');
  assertCatalogName(catalog);
  const password = `N'$(${PASSWORD_VARIABLE})'`;
  return [
    'SET NOCOUNT ON;',
    // Desktops that start together prepare the server one after the other. The lock ends with the connection.
    `EXEC sp_getapplock @Resource=N'morvane-first-run', @LockMode='Exclusive', @LockOwner='Session', @LockTimeout=20000;`,
    `IF CAST(SERVERPROPERTY('EngineEdition') AS int) <> 4 PRINT N'Morvane supports SQL Server Express and compatible SQL Server editions.';`,
    `IF ${isAdministrator} AND SUSER_ID(N'${SQL_LOGIN}') IS NULL CREATE LOGIN [${SQL_LOGIN}] WITH PASSWORD = ${password}, CHECK_POLICY = ON, CHECK_EXPIRATION = OFF;`,
    `IF ${isAdministrator} AND ISNULL(IS_SRVROLEMEMBER(N'dbcreator', N'${SQL_LOGIN}'), 0) <> 1 ALTER SERVER ROLE [dbcreator] ADD MEMBER [${SQL_LOGIN}];`,
    // The list of company files is made anew, and finds them again. Only the local server keeps the files of what is dropped.
    `IF CAST(SERVERPROPERTY('KeepsDamagedFiles') AS int) = 1 AND EXISTS (SELECT 1 FROM sys.databases WHERE name = N'${catalog}' AND state_desc IN (N'SUSPECT', N'RECOVERY_PENDING')) DROP DATABASE [${catalog}];`,
    `IF DB_ID(N'${catalog}') IS NULL BEGIN ${createDatabaseText(catalog)}`,
    // Anybody else would shut himself out.
    `IF ${isAdministrator} ALTER AUTHORIZATION ON DATABASE::[${catalog}] TO [${SQL_LOGIN}]; END;`,
    `SELECT CAST(SERVERPROPERTY('Edition') AS nvarchar(128)) AS edition, CAST(SERVERPROPERTY('ProductVersion') AS nvarchar(128)) AS product_version, CAST(SERVERPROPERTY('ServerName') AS nvarchar(128)) AS server_name;`,
  ].join(' ');
}

/** The host part is always the same; the real server travels in the query. */
export function buildLocalSqlServerUrl(settings: SqlServerSettings, password: string): string {
  const url = new URL(`mssql://localhost/${settings.database}`);
  if (settings.authMode === 'sql') {
    url.username = encodeURIComponent(settings.user);
    url.password = encodeURIComponent(password);
  }
  url.searchParams.set('server', settings.server);
  url.searchParams.set('encrypt', String(settings.encrypt));
  url.searchParams.set('trustServerCertificate', String(settings.trustServerCertificate));
  if (settings.instance) url.searchParams.set('instance', settings.instance);
  return url.toString();
}

export const buildSqlCmdArguments = (
  target: string,
  batch: string,
  settings: SqlServerSettings,
): string[] => [
  '-S',
  target,
  ...(settings.authMode === 'sql' ? ['-U', settings.user] : ['-E']),
  ...(settings.encrypt ? ['-N'] : []),
  ...(settings.trustServerCertificate ? ['-C'] : []),
  '-b',
  '-l',
  '8',
  '-Q',
  batch,
];

export const defaultSqlCmdExecutor: SqlCmdExecutor = (run) =>
  new Promise((resolve, reject) => {
    const options = {
      env: {
        ...run.environment,
        [PASSWORD_VARIABLE]: run.loginPassword,
        ...(run.settings.authMode === 'sql' && { SQLCMDPASSWORD: run.password }),
      },
      windowsHide: true,
      timeout: 30_000,
      maxBuffer: 1024 * 1024,
    };
    const given = buildSqlCmdArguments(run.target, run.batch, run.settings);
    // The small tool that comes with the program is a script for Node.js.
    const isScript = /\.m?js$/i.test(run.path);
    execFile(
      isScript ? process.execPath : run.path,
      isScript ? [run.path, ...given] : given,
      options,
      (error, stdout, stderr) => {
        if (!error) return resolve({ stdout, stderr });
        // Node.js would name the whole command, and with it the batch.
        if (String(error.code) === 'ENOENT') {
          error.message =
            'الأداة sqlcmd غير موجودة على هذا الجهاز. ثبّت أدوات سطر الأوامر من SQL Server ثم أعد المحاولة.';
        } else if (error.killed)
          error.message = 'لم تنته الأداة sqlcmd خلال 30 ثانية. أعد المحاولة بعد قليل.';
        else if (typeof error.code === 'number') error.message = `sqlcmd ended with exit code ${error.code}`;
        reject(Object.assign(error, { stdout, stderr }));
      },
    );
  });

export interface BootstrapRequest {
  userDataFolder: string;
  protectedStorage: ProtectedStorage;
  settings: Partial<SqlServerSettings>;
  password?: string;
  environment?: NodeJS.ProcessEnv;
  runSqlCmd?: SqlCmdExecutor;
  /** Whether the program can work with the server. What it refuses isn't remembered. */
  check?: (connectionString: string) => Promise<void>;
}

export async function bootstrapLocalSqlServer({
  userDataFolder,
  protectedStorage,
  settings: given,
  password = '',
  environment = process.env,
  runSqlCmd = defaultSqlCmdExecutor,
  check,
}: BootstrapRequest): Promise<SqlServerBootstrapResult> {
  const settings = normalizeSqlServerSettings(given);
  const usesSqlLogin = settings.authMode === 'sql';
  if (usesSqlLogin && !password) {
    throw new Error('SQL Server password is required for SQL authentication');
  }
  const loginPassword = readLoginPassword(userDataFolder, protectedStorage) || generateSqlPassword();
  const path = findSqlCmdPath(environment);
  const target = serverTarget(settings);
  let details: string;
  try {
    const batch = buildBootstrapSql(loginPassword, settings.database);
    const run = { path, target, batch, settings, password, loginPassword, environment };
    details = (await runSqlCmd(run)).stdout.trim();
  } catch (error) {
    const reason = describeFailure(error);
    const isForUser = /^\P{L}*(sqlcmd )?\p{Script=Arabic}/u.test(reason);
    const message = isForUser
      ? reason
      : `Could not initialize local SQL Server Express${reason && `: ${reason}`}`;
    // As the tool writes the errors of the server: "Msg 1105, Level 17 …".
    const number = Number(/^Msg (\d+)/m.exec(reason)?.[1]);
    throw Object.assign(new Error(message, { cause: error }), number && { number });
  }
  const connectionString = buildLocalSqlServerUrl(settings, password);
  await check?.(connectionString);
  writeStoredSqlPassword(userDataFolder, protectedStorage, loginPassword);
  if (usesSqlLogin) writeStoredSqlConnectionPassword(userDataFolder, protectedStorage, password);
  writeSqlServerSettings(userDataFolder, settings);
  return {
    ok: true,
    connectionString,
    ...settings,
    server: target,
    hasStoredPassword: usesSqlLogin,
    login: usesSqlLogin ? settings.user : 'Windows Authentication',
    details,
  };
}

/** The program itself never signs in with it, so one that can't be read any more is replaced. */
function readLoginPassword(userDataFolder: string, protectedStorage: ProtectedStorage): string {
  try {
    return readStoredSqlPassword(userDataFolder, protectedStorage);
  } catch (error) {
    if (!protectedStorage.isAvailable()) throw error;
    return '';
  }
}

function describeFailure(error: unknown): string {
  const { stderr, stdout, message } = error as { stderr?: string; stdout?: string; message?: string };
  return cleanText(stderr) || cleanText(stdout) || cleanText(message);
}
