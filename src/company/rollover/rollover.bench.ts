/** The end of a year in a company with 50,000 invoices, 5,000 materials and 2,000 accounts. */
import { join } from 'node:path';
import { sharedTestServer } from '../../../platform/sqlserver/testing.ts';
import { openTestCompany } from '../../../tests/company.ts';
import { allowSnapshots, withActiveCompanyClient, withCatalogClient } from '../../data/clients.ts';
import { session } from '../../data/session.ts';
import { ensureAppSchema } from '../catalog.ts';
import { executeBalanceRollover, getBalanceRolloverPreview } from './run.ts';

/** Reports have threads of their own, as in the program. */
const readingThread = join(import.meta.dirname, '../../../build/long-reads.worker.js');

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  await sharedTestServer({ program: readingThread, longestHere: 5000 });
  const company = await openTestCompany({ large: true });
  await withCatalogClient(ensureAppSchema);
  await withActiveCompanyClient(allowSnapshots);
  const open = session.activeDatabase!;
  const [account] = await company.query("SELECT id FROM account_cards WHERE account_number = N'21101'");
  const time = async (work: Promise<unknown>): Promise<string> => {
    const start = performance.now();
    await work;
    return `${((performance.now() - start) / 1000).toFixed(1)} s`;
  };
  row('Preview of the end of a year', await time(getBalanceRolloverPreview(open)), '5 s');
  const run = executeBalanceRollover(open, { retainedAccountId: Number(account?.id) });
  row('A new fiscal year, after the safety backup', await time(run), '60 s');
  // Others make companies of that name.
  await company.server.dropDatabase((await run).targetDatabaseName);
  await company.close();
}
