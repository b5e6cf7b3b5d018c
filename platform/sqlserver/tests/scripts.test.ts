/**
 * Runs every `*.sqltest` beside this file. With MSSQL_TEST_SERVER (`host,port`), MSSQL_TEST_USER and
 * MSSQL_TEST_PASSWORD they run against that server instead, and each failure is a difference to it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ConnectionConfiguration } from 'tedious';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { startTestServer, type TestServer } from '../testing.ts';
import { buildPrograms } from './process.ts';
import { openConnection, readScript, runCase, type ScriptConnection } from './script.ts';

const { MSSQL_TEST_SERVER, MSSQL_TEST_USER = 'sa', MSSQL_TEST_PASSWORD = '' } = process.env;
const folder = import.meta.dirname;

/**
 * Null when the tests run against the server named in the environment. Each start sets it anew,
 * and `configFor` reads it at the time of the call, so that may be called only after `beforeAll`.
 */
let local: TestServer | null = null;
let master: ScriptConnection;
/**
 * Counts on through all files and both starts. With the process id it keeps database names apart,
 * also between test runs sharing one server: `script_4711_1`, `script_4711_2`.
 */
let last = 0;

function configFor(database: string): ConnectionConfiguration {
  const [server = '127.0.0.1', port = String(local?.port)] = MSSQL_TEST_SERVER?.split(',') ?? [];
  const userName = local?.user ?? MSSQL_TEST_USER;
  const password = local?.password ?? MSSQL_TEST_PASSWORD;
  return {
    server,
    authentication: { type: 'default', options: { userName, password } },
    options: { port: Number(port), database, encrypt: false, trustServerCertificate: true },
  };
}

const startWith = async (longestHere: number) =>
  startTestServer({ program: join(await buildPrograms(), 'long-reads.worker.js'), longestHere });

/** Long reads run in threads of their own, and must answer like short ones. */
const starts: Record<string, () => Promise<TestServer | null>> = MSSQL_TEST_SERVER
  ? { 'that server': async () => null }
  : {
      'one thread': () => startWith(Infinity),
      'threads for all reads': () => startWith(0),
    };

describe.each(Object.entries(starts))('%s', (_, start) => {
  beforeAll(async () => {
    local = await start();
    master = await openConnection(configFor('master'));
  });

  afterAll(async () => {
    master.close();
    await local?.stop();
  });

  for (const file of readdirSync(folder).filter((name) => name.endsWith('.sqltest'))) {
    describe(file, () => {
      // Scripts are read while the tests are being collected, as each case becomes a test of its
      // own. A malformed script therefore fails before any of its cases runs.
      for (const one of readScript(readFileSync(join(folder, file), 'utf8'))) {
        it(one.name, async () => {
          const database = `script_${process.pid}_${++last}`;
          const made = await master.run(`CREATE DATABASE [${database}]`);
          expect(made.errors).toEqual([]);
          try {
            // Joined and compared with an empty text, so that a failing test prints the
            // differences themselves.
            expect((await runCase(one, () => openConnection(configFor(database)))).join('\n')).toBe('');
          } finally {
            // SQL Server refuses to drop a database in use. `runCase` closes its connections
            // without waiting for the server to notice, so sessions still there are thrown out and
            // their transactions rolled back first. It runs on the `master` connection, which is
            // not inside the database.
            await master.run(
              `ALTER DATABASE [${database}] SET SINGLE_USER WITH ROLLBACK IMMEDIATE; DROP DATABASE [${database}]`,
            );
          }
        });
      }
    });
  }
});
