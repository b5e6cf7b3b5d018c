/** The life of a company file: created, signed in to, backed up, deleted; and what is left when that fails. */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { sharedTestServer, type TestServer } from '../../platform/sqlserver/testing.ts';
import { connectToTestServer } from '../../tests/company.ts';
import type { NewCompany } from '../contract/company.ts';
import { withCatalogClient, withCompanyClient } from '../data/clients.ts';
import { resetDatabasePools } from '../data/server/runtime.ts';
import { session } from '../data/session.ts';
import { startDataAccess, stopDataAccess } from '../data/start.ts';
import { useTemporaryLocalPlace } from '../local/testing.ts';
import { readCompaniesFromDatabase } from './catalog.ts';
import { createCompanyFile } from './creation.ts';

let server: TestServer;
let place: ReturnType<typeof useTemporaryLocalPlace>;

const form: NewCompany = {
  descriptiveName: 'شركة النور',
  adminUser: 'مدير',
  adminPassword: 'secret-1',
  adminPasswordCheck: 'secret-1',
  currencyData: {
    currencyName: 'SYP',
    currencyLatinName: 'Syrian Pound',
    currencySymbol: '',
    currencyPartsName: '',
    currencyLatinPartsName: '',
    currencyPartsPrecision: '0',
    currencyRate: '',
  },
};

beforeAll(async () => {
  server = await sharedTestServer();
  place = useTemporaryLocalPlace();
  startDataAccess({
    userDataFolder: place.userDataFolder,
    protectedStorage: place.protectedStorage,
    sendEvent: () => undefined,
    localSignIn: () => ({ user: server.user, password: server.password }),
  });
  await connectToTestServer(server.port);
});

afterAll(async () => {
  await resetDatabasePools();
  stopDataAccess();
  place.remove();
});

test('creates', async () => {
  const t = performance.now();
  const { company, recoveryCode } = await createCompanyFile(form);
  console.log(performance.now() - t, company, recoveryCode);
  const t2 = performance.now();
  await createCompanyFile(form);
  console.log(performance.now() - t2);
});
