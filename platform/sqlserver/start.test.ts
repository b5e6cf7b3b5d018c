/** The program starts its own server, and sets it up through the small `sqlcmd`. */
import { execFile } from 'node:child_process';
import { existsSync, rmSync, statSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sql from 'mssql';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { readAddress } from './address.ts';
import { noteDesktop, noteServer, readServerNote } from './desktops.ts';
import { startLocalServer } from './start.ts';
import { newTestFolder } from './testing.ts';
import { buildPrograms, startProcess } from './tests/process.ts';

let programs: string;
const userData = newTestFolder(tmpdir(), 'sql-user-data');

beforeAll(async () => {
  programs = await buildPrograms();
});
afterAll(() => rmSync(userData, { recursive: true, force: true }));

async function freePort(): Promise<number> {
  const listener = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => listener.once('listening', resolve));
  const { port } = listener.address() as AddressInfo;
  await new Promise((resolve) => listener.close(resolve));
  return port;
}

const run = (path: string, given: string[], env: NodeJS.ProcessEnv) =>
  new Promise<{ code: number; output: string; errors: string }>((resolve) => {
    execFile(path, given, { env }, (error, output, errors) =>
      resolve({ code: error ? Number(error.code) : 0, output, errors }),
    );
  });

it.each([
  ['.', { local: true, instance: null, port: null }],
  ['(local)', { local: true, instance: null, port: null }],
  ['tcp:127.0.0.1,1500', { local: true, instance: null, port: 1500 }],
  ['localhost\\SQLEXPRESS', { local: true, instance: 'SQLEXPRESS', port: null }],
  ['books.example, 1433', { host: 'books.example', local: false, port: 1433 }],
])('reads the server name %s', (name, expected) => expect(readAddress(name)).toMatchObject(expected));

it.skipIf(process.platform === 'win32')(
  'starts once for all desktops, serves them and ends when idle',
  async () => {
    const port = await freePort();
    const environment = (): NodeJS.ProcessEnv => ({
      ...process.env,
      MSSQL_DATA_DIR: undefined,
      SQLCMD_PATH: undefined,
      PATH: '/usr/bin:/bin',
      MSSQL_IDLE_SECONDS: '1',
      NEW_PASSWORD: 'Long#enough1',
    });
    const options = { server: `localhost,${port}`, instance: '', userData, programs };
    const first = environment();
    const [credentials] = await Promise.all([
      startLocalServer({ ...options, environment: first }),
      startLocalServer({ ...options, environment: environment() }),
    ]);
    const pool = await new sql.ConnectionPool({
      ...credentials!(),
      server: '127.0.0.1',
      port,
      options: { encrypt: false },
    }).connect();
    expect(statSync(join(userData, 'sql-server', 'local.key')).mode & 0o077).toBe(0);

    const sqlcmd = (...more: string[]) =>
      run(first['SQLCMD_PATH']!, ['-S', options.server, '-E', '-b', ...more], first);
    const made = "CREATE LOGIN clerk WITH PASSWORD = '$(NEW_PASSWORD)'; SELECT N'قيد' AS entry, 5 AS n";
    expect(await sqlcmd('-C', '-l', '8', '-Q', made)).toEqual({
      code: 0,
      output: 'entry n\n----- -\nقيد   5\n\n(1 rows affected)\n',
      errors: '',
    });
    expect(await sqlcmd('-Q', 'SELECT 1/0')).toMatchObject({
      code: 1,
      output: expect.stringContaining('Msg 8134'),
    });
    expect(await sqlcmd('-Q', "PRINT '$(MISSING)'")).toMatchObject({
      code: 1,
      errors: /'MISSING' scripting variable/,
    });
    expect(await sqlcmd('-P', 'secret', '-Q', 'SELECT 1')).toMatchObject({
      code: 1,
      errors: /SQLCMDPASSWORD/,
    });
    expect(await sqlcmd('-y', '0', '-Q', 'SELECT 1')).toMatchObject({ code: 1, errors: /'-y'/ });
    const asClerk = { ...first, SQLCMDPASSWORD: 'Long#enough1' };
    const given = ['-S', options.server, '-U', 'clerk', '-Q', "SELECT SUSER_ID(N'clerk')"];
    expect(await run(first['SQLCMD_PATH']!, given, asClerk)).toMatchObject({ code: 0, errors: '' });

    await pool.close();
    // This program turns to another server, and lets the local one end.
    await startLocalServer({ ...options, server: 'books.example', environment: first });
    const wal = join(userData, 'sql-server', 'master.mdf-wal');
    await new Promise((resolve) => setTimeout(resolve, 1500));
    expect(existsSync(wal), 'it stays while this program runs').toBe(true);
    rmSync(join(userData, 'sql-server', 'desktops', String(process.pid)));
    const deadline = Date.now() + 10_000;
    while (existsSync(wal) && Date.now() < deadline) await new Promise((resolve) => setTimeout(resolve, 50));
    expect(existsSync(wal)).toBe(false);
  },
);

it.skipIf(process.platform === 'win32')(
  'starts the server again when it dies, and replaces one of an older program or on another port',
  async () => {
    const port = await freePort();
    const folder = join(userData, 'second');
    const environment = { ...process.env, MSSQL_DATA_DIR: folder, MSSQL_IDLE_SECONDS: '60' };
    const options = { server: `.,${port}`, instance: '', userData, programs, environment };
    const older = await startProcess(join(programs, 'sqlserver.js'), folder, {
      environment: { MSSQL_TCP_PORT: String(port) },
    });
    noteServer(folder, { port, build: 'older' });
    noteDesktop(folder, process.pid);
    await startLocalServer(options);
    expect(readServerNote(folder)?.build, 'another program uses it').toBe('older');

    await older.kill();
    const build = () => readServerNote(folder)?.build;
    await expect.poll(build, { timeout: 10_000 }).not.toBe('older');

    noteServer(folder, { port, build: 'older' });
    rmSync(join(folder, 'desktops', String(process.pid)));
    await startLocalServer(options);
    expect(build()).not.toBe('older');

    rmSync(join(folder, 'desktops', String(process.pid)));
    const other = await freePort();
    environment.MSSQL_IDLE_SECONDS = '1';
    await startLocalServer({ ...options, server: `.,${other}` });
    expect(readServerNote(folder)?.port, 'the settings name another port').toBe(other);

    await startLocalServer({ ...options, server: 'books.example' });
    rmSync(join(folder, 'desktops', String(process.pid)));
    await expect.poll(() => existsSync(join(folder, 'master.mdf-wal')), { timeout: 10_000 }).toBe(false);
  },
  30_000,
);

it('leaves other computers and named instances alone', async () => {
  const options = { userData, programs, environment: {} };
  expect(await startLocalServer({ ...options, server: 'books.example', instance: '' })).toBeNull();
  expect(await startLocalServer({ ...options, server: 'localhost', instance: 'SQLEXPRESS' })).toBeNull();
});
