import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { sharedTestServer, type TestServer } from '../../../platform/sqlserver/testing.ts';
import { useTemporaryLocalPlace } from '../../local/testing.ts';
import { prepareCompanySchema } from '../prepared.ts';
import { startDataAccess, stopDataAccess } from '../start.ts';
import {
  closeCompanyPool,
  getCompanyPool,
  getDatabasePool,
  getDatabaseRuntimeUrl,
  getLocalSqlServerStatus,
  initializeLocalSqlServerRuntime,
} from './runtime.ts';

let server: TestServer;
let place: ReturnType<typeof useTemporaryLocalPlace>;
// Inside the project, so that the tool finds its packages.
const toolFolder = mkdtempSync(join(import.meta.dirname, '../../../node_modules/.sqlcmd-'));

beforeAll(async () => {
  server = await sharedTestServer();
  const tool = join(toolFolder, 'sqlcmd.mjs');
  await build({
    entryPoints: [join(import.meta.dirname, '../../../platform/sqlserver/sqlcmd.ts')],
    outfile: tool,
    bundle: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
  });
  vi.stubEnv('SQLCMD_PATH', tool);
  vi.stubEnv('MSSQL_DATA_DIR', server.folder);
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(toolFolder, { recursive: true, force: true });
});

beforeEach(() => {
  place = useTemporaryLocalPlace();
  startDataAccess({
    userDataFolder: place.userDataFolder,
    protectedStorage: place.protectedStorage,
    sendEvent: () => undefined,
    localSignIn: () => ({ user: server.user, password: server.password }),
  });
});
afterEach(() => {
  stopDataAccess();
  place.remove();
});

const here = () => ({ server: `127.0.0.1,${server.port}` });

test('from an empty folder to a ready server, and from the stored settings the next time', async () => {
  expect(getLocalSqlServerStatus()).toMatchObject({
    ok: false,
    state: 'unconfigured',
    database: 'MorConfig',
    login: 'morvane_app',
  });
  expect(await initializeLocalSqlServerRuntime()).toMatchObject({
    ok: false,
    state: 'unconfigured',
    error: '',
  });
  expect(() => getDatabasePool()).toThrow('Local SQL Server Express is not configured');

  const [first, second] = await Promise.all([
    initializeLocalSqlServerRuntime({ settings: here() }),
    initializeLocalSqlServerRuntime({ settings: here() }),
  ]);
  expect(first).toMatchObject({ ok: true, state: 'ready', error: '', login: 'Windows Authentication' });
  expect(first.details).toContain('Express Edition');
  expect(second).toEqual(first);
  const { rows } = await getDatabasePool().query(
    "SELECT DB_NAME() AS name, IS_SRVROLEMEMBER(N'dbcreator', N'morvane_app') AS can_create",
  );
  expect(rows).toEqual([{ name: 'MorConfig', can_create: 1 }]);
  const credential = join(place.userDataFolder, 'sqlserver-credential.bin');
  const before = readFileSync(credential);
  expect(await initializeLocalSqlServerRuntime({ force: true })).toMatchObject({ ok: true });
  expect(readFileSync(credential)).toEqual(before);
});

test('a login that may only create databases starts again and again; one that may not is told what it lacks', async () => {
  await initializeLocalSqlServerRuntime({ settings: here() });
  await getDatabasePool().query(`CREATE LOGIN maker WITH PASSWORD = 'Long#enough1', CHECK_POLICY = ON;
CREATE LOGIN guest WITH PASSWORD = 'Long#enough1', CHECK_POLICY = ON;
ALTER SERVER ROLE dbcreator ADD MEMBER maker`);
  const startAs = (user: string) =>
    initializeLocalSqlServerRuntime({
      force: true,
      settings: { ...here(), database: 'MakersConfig', authMode: 'sql', user, password: 'Long#enough1' },
    });
  expect((await startAs('guest')).error).toMatch(/dbcreator.*\n.*CREATE DATABASE permission denied/s);
  expect(await startAs('maker')).toMatchObject({ ok: true });
  expect(await startAs('maker')).toMatchObject({ ok: true });
  const { rows } = await getDatabasePool().query(
    "SELECT is_auto_close_on, recovery_model_desc FROM sys.databases WHERE name = N'MakersConfig'",
  );
  expect(rows).toEqual([{ is_auto_close_on: false, recovery_model_desc: 'SIMPLE' }]);
});

test('a failed start says why and refuses the catalog; typed settings replace a damaged file', async () => {
  place.write('sqlserver-settings.json', '{ damaged');
  expect(await initializeLocalSqlServerRuntime({ force: true })).toMatchObject({
    ok: false,
    state: 'error',
    error: expect.stringContaining('JSON'),
  });
  expect(getDatabaseRuntimeUrl()).toBe('');
  expect(() => getCompanyPool('MorDb001')).toThrow('Local SQL Server Express is not configured');
  await expect(initializeLocalSqlServerRuntime({ settings: { server: '' } })).rejects.toThrow(
    'SQL Server name is invalid',
  );

  const nobody = await initializeLocalSqlServerRuntime({
    settings: { server: '127.0.0.1,1', authMode: 'sql', user: 'sa', password: 'x' },
  });
  expect(nobody.error).toMatch(/^Could not initialize local SQL Server Express: .*127\.0\.0\.1/s);
  expect(await initializeLocalSqlServerRuntime({ settings: here() })).toMatchObject({ ok: true });
  expect(JSON.parse(place.read('sqlserver-settings.json'))).toMatchObject(here());
});

test('an unreadable password ends in an error, and a typed one replaces it', async () => {
  place.write('sqlserver-settings.json', { ...here(), authMode: 'sql', user: server.user });
  place.write('sqlserver-connection-password.bin', 'of another user');
  expect(await initializeLocalSqlServerRuntime({ force: true })).toMatchObject({
    state: 'error',
    error: 'Not protected here',
  });
  const settings = { ...here(), authMode: 'sql', user: server.user, password: server.password } as const;
  expect(await initializeLocalSqlServerRuntime({ settings })).toMatchObject({ ok: true, login: server.user });
});

test('company pools open company files alone, one pool for each', async () => {
  const name = await server.newDatabase('MorDb900');
  const pool = getCompanyPool(name);
  expect(getCompanyPool(` ${name} `)).toBe(pool);
  for (const other of ['master', 'MorDb01', 'MorDb001;x'])
    expect(() => getCompanyPool(other)).toThrow('Invalid database name');
  const client = await pool.connect();
  await client.query('BEGIN');
  const start = performance.now();
  await closeCompanyPool(name, 30);
  expect(performance.now() - start).toBeLessThan(1000);
  expect(getCompanyPool(name)).not.toBe(pool);
  await client.query('ROLLBACK');
});

test('prepared tables count once their transaction is committed', async () => {
  const name = await server.newDatabase('MorDb901');
  const prepare = vi.fn(() => Promise.resolve());
  const client = await getCompanyPool(name).connect();
  for (const [end, runs] of [
    ['ROLLBACK', 1],
    ['COMMIT', 2],
    ['COMMIT', 2],
  ] as const) {
    await client.query('BEGIN');
    await prepareCompanySchema(client, name, 'notes', prepare);
    await prepareCompanySchema(client, name, 'notes', prepare);
    await client.query(end);
    expect(prepare).toHaveBeenCalledTimes(runs);
  }
  const [one, two] = [vi.fn(() => Promise.reject(new Error('no'))), vi.fn()];
  const together = await Promise.allSettled(
    [one, two].map((work) => prepareCompanySchema(client, name, 'others', work)),
  );
  expect(together.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  await prepareCompanySchema(client, name, 'others', prepare);
  expect(prepare).toHaveBeenCalledTimes(3);
});
