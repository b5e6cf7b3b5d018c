/** What the accounting engine answers: stock values, settlements and final accounts. */
import type {
  engineReportRequests,
  FinalAccountFilters,
  FinalAccountRefreshOptions,
  InventoryValuationFilters,
  SettlementFilters,
} from '../../contract/engine-reports.ts';
import { refreshFinalAccountData } from '../../accounting/final-accounts/final-account-refresh.ts';
import { getReliableFinalAccounts } from '../../accounting/final-accounts/final-account-report.ts';
import { refreshActiveAccountingEngine } from '../../accounting/refresh.ts';
import { getInvoiceSettlements } from '../../accounting/settlements/settlement-report.ts';
import { readReport } from '../../data/clients.ts';
import { getBaseCurrencyName, requireActiveDatabaseName } from '../../data/session.ts';
import { getInventoryValuation } from '../../inventory/valuation.ts';
import { answer, report, type Handlers } from './handlers.ts';
import { readOpenCompany } from './open-company.ts';

const fromServer = { local: false, source: 'sqlserver' } as const;

export const engineReportHandlers: Handlers<typeof engineReportRequests> = {
  refreshAccountingEngine: answer(async () => {
    const result = await refreshActiveAccountingEngine();
    const refreshedAt = new Date().toISOString();
    return { result: { ...result, source: 'sqlserver' as const, refreshedAt }, ...fromServer };
  }, 'تعذر تحديث المحرك المحاسبي'),

  listInvoiceSettlements: report(
    async (filters: SettlementFilters | void) => ({
      ...(await readOpenCompany((client) => getInvoiceSettlements(client, filters ?? {}))),
      ...fromServer,
    }),
    'تعذر قراءة تسويات الفواتير',
    { rows: [] },
  ),

  getInventoryCostValuation: report(
    async (filters: (InventoryValuationFilters & { force?: boolean }) | void) => {
      const valuation = await readOpenCompany((client) => getInventoryValuation(client, filters ?? {}));
      return { ...valuation, ...fromServer, cached: false as const, refreshing: false as const };
    },
    'تعذر احتساب تكلفة المخزون',
    { rows: [] },
  ),

  getReliableFinalAccounts: report(async (filters: FinalAccountFilters | void) => {
    const baseCurrencyName = getBaseCurrencyName();
    const options = { ...filters, baseCurrencyName, rebuildPostings: false };
    const final = await readReport(requireActiveDatabaseName(), (client) =>
      getReliableFinalAccounts(client, options),
    );
    return { report: final, ...fromServer };
  }, 'تعذر إعداد الحسابات الختامية'),

  refreshFinalAccountData: answer(
    (options: FinalAccountRefreshOptions | void) => refreshFinalAccountData(options ?? {}),
    'Could not refresh final-account data',
  ),
};
