import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { SqlServerSettings } from '../../contract/sql-server.ts';
import { useTemporaryLocalPlace } from '../../local/testing.ts';
import { parseSqlServerUrl, withSqlServerDatabase } from './connection-url.ts';
import { driverConfiguration, setLocalSignIn } from './driver.ts';
import {
  bootstrapLocalSqlServer,
  buildBootstrapSql,
  buildSqlCmdArguments,
  generateSqlPassword,
  type SqlCmdRun,
} from './first-run.ts';
import {
  discoverSqlServerOdbcDriver,
  getSqlServerOdbcDriver,
  selectSqlServerOdbcDriver,
  type RegistryQuery,
} from './odbc-driver.ts';
import { normalizeSqlServerSettings, readStoredSqlConnectionPassword } from './settings.ts';

const defaults: SqlServerSettings = {
  server: 'localhost',
  instance: '',
  database: 'MorConfig',
  authMode: 'windows',
  user: '',
  encrypt: false,
  trustServerCertificate: true,
};

describe('settings', () => {
  const accepted: [given: Record<string, unknown>, expected: Partial<SqlServerSettings>][] = [
    [{}, {}],
    [
      { server: ' (local) ', encrypt: 'on', trustServerCertificate: ' ' },
      { server: '(local)', encrypt: true, trustServerCertificate: false },
    ],
    [{ server: 'tcp:HOST,1433' }, { server: 'tcp:HOST,1433' }],
    [{ server: 'localhost\\SQLEXPRESS', instance: 'sqlexpress' }, { instance: 'sqlexpress' }],
    [
      { authMode: ' SQL ', user: ' sa ' },
      { authMode: 'sql', user: 'sa' },
    ],
    [{ user: 'ignored' }, {}],
    [{ database: `M${'x'.repeat(127)}` }, { database: `M${'x'.repeat(127)}` }],
  ];
  test.each(accepted)('%j', (given, expected) => {
    expect(normalizeSqlServerSettings(given)).toEqual({ ...defaults, ...expected });
  });

  const refused: [given: Record<string, unknown>, message: string][] = [
    [{ server: 'a\\ONE', instance: 'TWO' }, 'SQL Server instance name conflicts with the server name'],
    [{ server: '' }, 'SQL Server name is invalid'],
    [{ server: 'a;Database=other' }, 'SQL Server name is invalid'],
    [{ instance: 'a b' }, 'SQL Server instance name is invalid'],
    [{ database: '1Config' }, 'SQL Server catalog database name is invalid'],
    [{ database: `M${'x'.repeat(128)}` }, 'SQL Server catalog database name is invalid'],
    [{ authMode: 'sql' }, 'SQL Server user name is required for SQL authentication'],
    [{ authMode: 'sql', user: 'a;b' }, 'SQL Server user name is invalid'],
  ];
  test.each(refused)('%j is refused', (given, message) => {
    expect(() => normalizeSqlServerSettings(given)).toThrow(message);
  });
});

describe('ODBC driver', () => {
  const installed = [
    'SQL Server',
    'ODBC Driver 9 for SQL Server',
    'odbc driver 18 for sql server',
    'SQL Server Native Client 11.0',
    'SQLite3',
  ];
  test('the newest of the best family', () => {
    expect(selectSqlServerOdbcDriver(installed)).toBe('odbc driver 18 for sql server');
    expect(selectSqlServerOdbcDriver(['SQL Server', 'SQL Server Native Client 11.0'])).toBe(
      'SQL Server Native Client 11.0',
    );
    expect(selectSqlServerOdbcDriver(['SQLite3'])).toBeNull();
  });

  test('found in the registry of Windows only, where nothing is configured', () => {
    const output = `\r\nHKEY_LOCAL_MACHINE\\SOFTWARE\\ODBC\r\n${installed.map((name) => `    ${name}    REG_SZ    Installed\r\n`).join('')}`;
    const asked: string[][] = [];
    const registry: RegistryQuery = (tool, given) => {
      asked.push([tool, ...given]);
      return output;
    };
    expect(discoverSqlServerOdbcDriver({ SystemRoot: 'D:\\Win' }, 'win32', registry)).toBe(
      'odbc driver 18 for sql server',
    );
    expect(asked).toEqual([
      ['D:\\Win\\System32\\reg.exe', 'query', 'HKLM\\SOFTWARE\\ODBC\\ODBCINST.INI\\ODBC Drivers', '/reg:64'],
    ]);
    expect(discoverSqlServerOdbcDriver({}, 'linux', registry)).toBeNull();
    expect(discoverSqlServerOdbcDriver({ MORVANE_SQLSERVER_ODBC_DRIVER: ' Mine ' }, 'linux', registry)).toBe(
      'Mine',
    );
  });

  test('a name that would add keys to the connection is refused', () => {
    expect(() => getSqlServerOdbcDriver({ odbcDriver: 'x};Server=y' })).toThrow(
      'SQL Server ODBC driver name is invalid',
    );
  });
});

describe('addresses', () => {
  const odbc = { odbc: true, installedOdbcDrivers: ['ODBC Driver 18 for SQL Server'] };

  test('over ODBC everything stands in the connection string', () => {
    const address = `mssql://sa:${encodeURIComponent('a;b}')}@localhost/MorDb001?server=tcp%3AHOST%2C1433&encrypt=true&trustServerCertificate=no&instance=SQLEXPRESS`;
    expect(parseSqlServerUrl(address, odbc)).toMatchObject({
      user: 'sa',
      password: 'a;b}',
      connectionString:
        'Driver={ODBC Driver 18 for SQL Server};Server=tcp:HOST,1433\\SQLEXPRESS;Database=MorDb001;Uid={sa};Pwd={a;b}}};Encrypt=Yes;TrustServerCertificate=No;',
      options: { instanceName: 'SQLEXPRESS', encrypt: true, trustServerCertificate: false },
    });
    expect(parseSqlServerUrl('mssql://localhost', odbc).connectionString).toContain(
      'Database=master;Trusted_Connection=Yes;Encrypt=No;TrustServerCertificate=Yes;',
    );
  });

  const refused: [address: string, message: string][] = [
    ['postgres://localhost/x', 'Database URL must be a Microsoft SQL Server URL'],
    ['mssql://localhost/x%3BServer=y', 'Invalid database name'],
    ['mssql://localhost/x?server=a%7Db', 'SQL Server name is invalid'],
  ];
  test.each(refused)('%s is refused', (address, message) => {
    expect(() => parseSqlServerUrl(address)).toThrow(message);
  });

  test('another database of the same server', () => {
    const address = 'mssql://sa:x@localhost/MorConfig?server=HOST&instance=A';
    expect(withSqlServerDatabase(address, ' MorDb002 ')).toBe(
      'mssql://sa:x@localhost/MorDb002?server=HOST&instance=A',
    );
    expect(() => withSqlServerDatabase(address, ' ')).toThrow('Database name is required');
  });

  test.each([
    ['(local)', { server: '127.0.0.1' }],
    ['.,1500', { server: '127.0.0.1', port: 1500 }],
    ['tcp:HOST , 1500', { server: 'HOST', port: 1500 }],
  ])('the JavaScript driver gets %s in parts', (server, expected) => {
    const configuration = parseSqlServerUrl(`mssql://localhost/?server=${encodeURIComponent(server)}`, {
      odbc: false,
    });
    setLocalSignIn(() => ({ user: 'local', password: 'key', socket: '/own/server.sock' }));
    const isOwn = expected.server === '127.0.0.1';
    const found = driverConfiguration(configuration);
    expect(found).toMatchObject({ ...expected, password: isOwn ? 'key' : '' });
    // Whoever has taken the port must not be shown the key.
    expect(Boolean(found.options && 'connector' in found.options)).toBe(isOwn);
  });
});

describe('first run', () => {
  let place: ReturnType<typeof useTemporaryLocalPlace>;
  const runs: SqlCmdRun[] = [];
  beforeEach(() => {
    place = useTemporaryLocalPlace();
    runs.length = 0;
  });
  afterEach(() => place.remove());

  const bootstrap = (settings: Partial<SqlServerSettings>, password?: string, failure?: object) =>
    bootstrapLocalSqlServer({
      userDataFolder: place.userDataFolder,
      protectedStorage: place.protectedStorage,
      settings,
      ...(password && { password }),
      environment: {},
      runSqlCmd: (run) => {
        runs.push(run);
        return failure
          ? Promise.reject(failure as Error)
          : Promise.resolve({ stdout: ' done \n', stderr: '' });
      },
    });

  test('passwords stand only in protected files, and the login keeps its own', async () => {
    const settings = {
      authMode: 'sql',
      user: 'me@firm',
      server: 'HOST\\A',
      encrypt: true,
      trustServerCertificate: false,
    } as const;
    const answer = await bootstrap(settings, 'p@ss/:;');
    expect(answer).toMatchObject({
      server: 'HOST\\A',
      login: 'me@firm',
      hasStoredPassword: true,
      details: 'done',
    });
    expect(parseSqlServerUrl(answer.connectionString, { odbc: false })).toMatchObject({
      user: 'me@firm',
      password: 'p@ss/:;',
      server: 'HOST',
      database: 'MorConfig',
      options: { instanceName: 'A', encrypt: true, trustServerCertificate: false },
    });
    expect(readStoredSqlConnectionPassword(place.userDataFolder, place.protectedStorage)).toBe('p@ss/:;');
    expect(place.read('sqlserver-settings.json')).not.toContain('p@ss');
    await bootstrap(settings, 'other');
    expect(runs[1]?.loginPassword).toBe(runs[0]?.loginPassword);
    expect(runs[0]?.batch).not.toContain(runs[0]?.loginPassword);
    expect(buildSqlCmdArguments('HOST\\A', 'SELECT 1', normalizeSqlServerSettings(settings))).toEqual([
      '-S',
      'HOST\\A',
      '-U',
      'me@firm',
      '-N',
      '-b',
      '-l',
      '8',
      '-Q',
      'SELECT 1',
    ]);
  });

  test('a failed run stores nothing and tells what the tool said', async () => {
    await expect(bootstrap({}, '', { stderr: ' Login failed ', stdout: 'x', message: 'y' })).rejects.toThrow(
      'Could not initialize local SQL Server Express: Login failed',
    );
    expect(place.exists('sqlserver-settings.json')).toBe(false);
    await expect(bootstrap({ authMode: 'sql', user: 'sa' })).rejects.toThrow(
      'SQL Server password is required for SQL authentication',
    );
  });

  test('a generated password satisfies every class that a server may ask for', () => {
    const password = generateSqlPassword();
    expect(password).toHaveLength(44);
    for (const form of [/[A-Z]/, /[a-z]/, /\d/, /[!_-]/]) expect(password).toMatch(form);
    expect(() => buildBootstrapSql("x'; DROP")).toThrow('Generated SQL Server password is invalid');
  });
});
