/** What the accounting engine answers: stock values, settlements and final accounts. */
import type { engineReportRequests, InventoryValuationFilters } from '../../contract/engine-reports.ts';
import { bringEngineUpToDate } from '../../accounting/engine.ts';
import { withCompanyClient } from '../../data/clients.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { getBaseCurrencyName, requireActiveDatabaseName } from '../../data/session.ts';
import { getInventoryValuation } from '../../inventory/valuation.ts';
import { answer, type Handlers } from './handlers.ts';

const fromServer = { local: false, source: 'sqlserver' } as const;

const read = <Result>(work: (client: SqlServerClient) => Promise<Result>): Promise<Result> =>
  withCompanyClient(requireActiveDatabaseName(), work);

export const engineReportHandlers: Handlers<typeof engineReportRequests> = {
  getInventoryCostValuation: answer(
    async (filters: (InventoryValuationFilters & { force?: boolean }) | void) => {
      if (filters?.force) {
        const baseCurrencyName = getBaseCurrencyName();
        await bringEngineUpToDate({ databaseName: requireActiveDatabaseName(), baseCurrencyName });
      }
      const valuation = await read((client) => getInventoryValuation(client, filters ?? {}));
      return { ...valuation, ...fromServer, cached: false as const, refreshing: false as const };
    },
    'تعذر احتساب تكلفة المخزون',
    { rows: [] },
  ),
};
