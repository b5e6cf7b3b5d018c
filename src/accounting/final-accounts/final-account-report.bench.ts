/** The final accounts of a company with 50,000 invoices and 500,000 stock movements. */
import { join } from 'node:path';
import { sharedTestServer } from '../../../platform/sqlserver/testing.ts';
import { openTestCompany } from '../../../tests/company.ts';
import type { FinalAccountFilters } from '../../contract/engine-reports.ts';
import { allowSnapshots, readReport, withActiveCompanyClient } from '../../data/clients.ts';
import { measureAsync } from '../../shared/testing/measure.ts';
import { getReliableFinalAccounts } from './final-account-report.ts';

/** Reports have threads of their own, as in the program. */
const readingThread = join(import.meta.dirname, '../../../build/long-reads.worker.js');

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  await sharedTestServer({ program: readingThread, longestHere: 5000 });
  const company = await openTestCompany({ large: true });
  await withActiveCompanyClient(allowSnapshots);
  const report = (filters: FinalAccountFilters) => () =>
    readReport(company.databaseName, (client) =>
      getReliableFinalAccounts(client, { baseCurrencyName: 'USD', toDate: '2026-12-31', ...filters }),
    );
  row('Final accounts since the beginning', await measureAsync(report({})), '2 s');
  row('… of this year', await measureAsync(report({ fromDate: '2026-01-01' })), '2 s');
  row('… of one warehouse', await measureAsync(report({ warehouseName: 'مستودع حلب' })), '2 s');
  await company.close();
}
