import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { connect, createServer, type AddressInfo, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServer } from '../../../platform/sqlserver/listen.ts';
import { SqlServerPool } from './client.ts';
import type { SqlServerPoolOptions } from './connection-url.ts';
import { setLocalSignIn } from './driver.ts';
import { isOfflineNetworkError, isSlowAnswer } from './failures.ts';

const folder = mkdtempSync(join(tmpdir(), 'sql-outage-'));
let server: Awaited<ReturnType<typeof startServer>>;
let pool: SqlServerPool;

beforeAll(async () => {
  server = await startServer({ folder, port: 0, saPassword: null });
  setLocalSignIn(() => ({ user: 'local', password: server.localKey }));
  pool = new SqlServerPool(
    `mssql://localhost/master?server=${encodeURIComponent(`tcp:127.0.0.1,${server.port}`)}`,
    {
      connectionTimeoutMillis: 2000,
    },
  );
});
afterAll(async () => {
  await pool.end();
  await server.stop();
  rmSync(folder, { recursive: true, force: true });
});

const lost = { asymmetricMatch: isOfflineNetworkError, toString: () => 'lost connection' };

test('when the server goes away every request says so at once, and work goes on when it is back', async () => {
  const lock = "EXEC sp_getapplock @Resource=N'outage', @LockMode='Exclusive', @LockOwner='Transaction'";
  const [holder, waiting] = [await pool.connect(), await pool.connect()];
  await holder.query('BEGIN');
  await holder.query(lock);
  await waiting.query('BEGIN');
  const inFlight = waiting.query(lock).catch((error: unknown) => error);
  await new Promise((resolve) => setTimeout(resolve, 50));

  const { port } = server;
  await server.stop();
  expect(await inFlight).toEqual(lost);
  const start = performance.now();
  const answers = await Promise.allSettled([
    holder.query('SELECT 1 AS one'),
    ...Array.from({ length: 8 }, () => pool.query('SELECT 1 AS one')),
  ]);
  expect(answers.map((answer) => answer.status === 'rejected' && answer.reason)).toEqual(
    answers.map(() => lost),
  );
  expect(performance.now() - start).toBeLessThan(2000);
  for (const client of [holder, waiting]) await client.query('ROLLBACK').catch(() => undefined);

  server = await startServer({ folder, port, saPassword: null });
  expect((await pool.query('SELECT 1 AS one')).rows).toEqual([{ one: 1 }]);
  await holder.query('BEGIN');
  await holder.query('COMMIT');
});

/** A way to the server that can fall silent without closing. */
async function openRoad(options: SqlServerPoolOptions) {
  const ends: Socket[] = [];
  const road = createServer((desktop) => {
    const far = connect(server.port, '127.0.0.1');
    ends.push(desktop, far);
    for (const end of [desktop, far]) end.on('error', () => undefined);
    desktop.pipe(far).pipe(desktop);
  }).listen(0, '127.0.0.1');
  await once(road, 'listening');
  const { port } = road.address() as AddressInfo;
  const address = encodeURIComponent(`tcp:127.0.0.1,${port}`);
  const remote = new SqlServerPool(`mssql://localhost/master?server=${address}`, options);
  return {
    remote,
    refuseNew: () => road.close(),
    fallSilent: () => ends.forEach((end) => end.unpipe().pause()),
    async close() {
      road.close();
      for (const end of ends) end.destroy();
      await remote.end();
    },
  };
}

test('a server that was unplugged is given up soon, though it says nothing', async () => {
  const road = await openRoad({ connectionTimeoutMillis: 1000 });
  const [reading, saving] = [await road.remote.connect(), await road.remote.connect()];
  for (const client of [reading, saving]) await client.query('BEGIN');

  road.refuseNew();
  road.fallSilent();
  const start = performance.now();
  const commit = saving.query('COMMIT').catch((error: unknown) => error);
  await expect(reading.query('SELECT 1 AS one')).rejects.toEqual(lost);
  expect(await commit).toEqual(lost);
  expect(await commit).toMatchObject({ message: expect.stringContaining('قد يكون الحفظ تم') as unknown });
  expect(performance.now() - start).toBeLessThan(5000);
  await reading.query('ROLLBACK').catch(() => undefined);
  await road.close();
});

test('a server that hangs on a COMMIT may have saved, and the user is told so', async () => {
  const road = await openRoad({ requestTimeoutMillis: 200 });
  const saving = await road.remote.connect();
  await saving.query('BEGIN');
  road.fallSilent();
  await expect(saving.query('COMMIT')).rejects.toThrow('قد يكون الحفظ تم');
  await road.close();
});

test('a connection that died alone is told as lost, not as a busy server', async () => {
  const road = await openRoad({ requestTimeoutMillis: 200 });
  const client = await road.remote.connect();
  await client.query('BEGIN');
  road.fallSilent();
  const failure = await client.query('SELECT 1 AS one').catch((error: unknown) => error);
  expect([isSlowAnswer(failure), isOfflineNetworkError(failure)]).toEqual([false, true]);
  await client.query('ROLLBACK').catch(() => undefined);
  await road.close();
}, 15_000);
