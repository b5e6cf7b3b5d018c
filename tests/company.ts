/**
 * For tests of services: a SQL Server, an open company and a signed-in user, all of this test file's own.
 *
 *   const company = await openTestCompany({ complete: true });   // in beforeAll; without `complete` it has no table
 *   const company = await openTestCompany({ large: true });      // in a bench: see large-company.ts
 *   await company.close();                                       // in afterAll
 */
import type { CompanyFile } from '../src/contract/records.ts';
import { withCompanyClient } from '../src/data/clients.ts';
import type { SqlRow } from '../src/data/server/client.ts';
import {
  closeCompanyPool,
  initializeLocalSqlServerRuntime,
  resetDatabasePools,
} from '../src/data/server/runtime.ts';
import { session } from '../src/data/session.ts';
import { finishReceipts } from '../src/data/saving/save-path.ts';
import { startDataAccess, stopDataAccess } from '../src/data/start.ts';
import { useTemporaryLocalPlace } from '../src/local/testing.ts';
import { serverElsewhere, sharedTestServer, type TestServer } from '../platform/sqlserver/testing.ts';

export interface TestCompany {
  server: TestServer;
  databaseName: string;
  /** What windows were told, in order. */
  events: { name: string; payload: unknown }[];
  query(statement: string, values?: unknown[]): Promise<SqlRow[]>;
  close(): Promise<void>;
}

/** The runtime of this process, without the first-run set-up: the test server needs none. `force` leaves the one before. */
export async function connectToTestServer(port: number | string, { force = false } = {}): Promise<void> {
  const status = await initializeLocalSqlServerRuntime({
    force,
    settings: {
      database: 'master',
      ...(serverElsewhere
        ? { ...serverElsewhere, authMode: 'sql' as const }
        : { server: `127.0.0.1,${port}` }),
    },
    runSqlCmd: () => Promise.resolve({ stdout: '', stderr: '' }),
  });
  if (!status.ok) throw new Error(status.error);
}

/** For the program of a second desktop, which finds the server in its environment: see second-desktop.ts. */
export async function connectSecondDesktop(): Promise<void> {
  const { TEST_PORT = '', TEST_USER = '', TEST_PASSWORD = '', TEST_FOLDER = '' } = process.env;
  startDataAccess({
    userDataFolder: TEST_FOLDER,
    protectedStorage: {
      isAvailable: () => true,
      protect: (text) => Buffer.from(text),
      unprotect: (bytes) => bytes.toString(),
      openTogether: () => undefined,
    },
    sendEvent: () => undefined,
    localSignIn: () => ({ user: TEST_USER, password: TEST_PASSWORD }),
  });
  await connectToTestServer(TEST_PORT);
}

let last = 0;

export async function openTestCompany({ complete = false, large = false } = {}): Promise<TestCompany> {
  const server = await sharedTestServer();
  const place = useTemporaryLocalPlace();
  const events: TestCompany['events'] = [];
  startDataAccess({
    userDataFolder: place.userDataFolder,
    protectedStorage: place.protectedStorage,
    sendEvent: (name, payload) => void events.push({ name, payload }),
    localSignIn: () => ({ user: server.user, password: server.password }),
  });
  await connectToTestServer(server.port);

  const ofProcess = serverElsewhere ? process.pid : '';
  const databaseName = `MorDb${ofProcess}${String((last += 1)).padStart(3, '0')}`;
  if (large) {
    const { restoreLargeCompany } = await import('./large-company.ts');
    await restoreLargeCompany(server, databaseName);
  } else if (complete) {
    // Loaded only here: most tests of lower layers need no table of a company.
    const { restorePreparedCompany } = await import('./prepared-company.ts');
    await restorePreparedCompany(server, databaseName);
  } else await server.newDatabase(databaseName);
  const company: CompanyFile = {
    name: 'شركة',
    file: '',
    database: databaseName,
    provider: 'SQL Server',
    currencyName: 'USD',
  };
  session.activeDatabase = company;
  session.activeUserName = 'admin';
  return {
    server,
    databaseName,
    events,
    query: (statement, values) =>
      withCompanyClient(databaseName, async (client) => (await client.query(statement, values)).rows),
    async close() {
      session.activeDatabase = null;
      await finishReceipts();
      await closeCompanyPool(databaseName);
      await resetDatabasePools();
      stopDataAccess();
      place.remove();
      await server.dropDatabase(databaseName);
    },
  };
}
