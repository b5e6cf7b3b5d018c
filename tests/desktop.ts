/** For tests of company files: a desktop that is connected, with nobody signed in and no company in the catalog yet. */
import { vi } from 'vitest';
import { sharedTestServer, type TestServer } from '../platform/sqlserver/testing.ts';
import { connectToTestServer } from './company.ts';
import type { NewCompany } from '../src/contract/company.ts';
import { withCatalogClient } from '../src/data/clients.ts';
import type { SqlRow } from '../src/data/server/client.ts';
import { resetDatabasePools } from '../src/data/server/runtime.ts';
import { session } from '../src/data/session.ts';
import { startDataAccess, stopDataAccess } from '../src/data/start.ts';
import { useTemporaryLocalPlace } from '../src/local/testing.ts';

/**
 * Connects this process to the shared test server with a temporary local folder, and hands the
 * test an object through which it can query the catalog, move the clock and close everything.
 * Closing follows a fixed order: the pools go while data access still runs, and the folder goes
 * only after it has stopped.
 */
export interface TestDesktop {
  server: TestServer;
  userDataFolder: string;
  /** Whether the system can protect secrets. */
  protection: { available: boolean };
  now: Date;
  catalog(statement: string, values?: unknown[]): Promise<SqlRow[]>;
  close(): Promise<void>;
}

export async function startTestDesktop(): Promise<TestDesktop> {
  const server = await sharedTestServer();
  const place = useTemporaryLocalPlace();
  const desktop: TestDesktop = {
    server,
    userDataFolder: place.userDataFolder,
    protection: place.protection,
    now: new Date(),
    catalog: (statement, values) =>
      withCatalogClient(async (client) => (await client.query(statement, values)).rows),
    async close() {
      // The session belongs to the whole process, so a company left active here would still be
      // active in the next test.
      session.activeDatabase = null;
      await resetDatabasePools();
      stopDataAccess();
      place.remove();
      vi.restoreAllMocks();
    },
  };
  startDataAccess({
    userDataFolder: place.userDataFolder,
    protectedStorage: place.protectedStorage,
    sendEvent: () => undefined,
    // Read at each call: assigning `desktop.now` moves the clock of data access that is already
    // running.
    now: () => desktop.now,
    localSignIn: () => ({ user: server.user, password: server.password }),
  });
  // For a local server these settings name no user, so the sign-in has to be registered first.
  await connectToTestServer(server.port);
  return desktop;
}

/**
 * The first company has no number in its name, and the second ends in 2.
 */
let made = 0;

/** Each has a name of its own. */
export const newCompany = (fields: Partial<NewCompany> = {}): NewCompany => ({
  descriptiveName: `شركة النور${(made += 1) > 1 ? ` ${made}` : ''}`,
  adminUser: 'مدير',
  adminPassword: 'secret-1',
  adminPasswordCheck: 'secret-1',
  currencyData: {
    currencyName: 'SYP',
    currencyLatinName: '',
    currencySymbol: '',
    currencyPartsName: '',
    currencyLatinPartsName: '',
    currencyPartsPrecision: '0',
    currencyRate: '',
  },
  ...fields,
});
