/** Reports on materials, from what costing has stored. */
import { refreshActiveAccountingEngine } from '../../accounting/refresh.ts';
import type {
  InventoryProfitFilters,
  MaterialQuantitiesRequest,
  MaterialStatementFilters,
  MovementReportFilters,
  stockReportRequests,
} from '../../contract/stock-reports.ts';
import { flushOfflineOutbox } from '../../data/offline/flush.ts';
import { getBaseCurrencyName, requireActiveDatabaseName } from '../../data/session.ts';
import { readMaterialQuantities } from '../../inventory/material-quantities.ts';
import {
  readFinishedMaterialStatement,
  readMaterialStatementDataFromDatabase,
} from '../../inventory/material-statement.ts';
import { readMovementSums } from '../../inventory/movement-sums.ts';
import { getInventoryProfitReport } from '../../inventory/profit-report.ts';
import { answer, report, type Handlers } from './handlers.ts';
import { readOpenCompany } from './open-company.ts';

const nothing = {
  count: 0,
  movements: [],
  costingMovements: [],
  costingPending: false,
  performance: { sourceQueryMs: 0, costingQueryMs: 0, totalMs: 0 },
};

async function readStatement(filters: MaterialStatementFilters) {
  const databaseName = requireActiveDatabaseName();
  const data =
    filters.as === 'rows'
      ? { ...nothing, ...(await readFinishedMaterialStatement(databaseName, filters)) }
      : await readMaterialStatementDataFromDatabase(databaseName, filters);
  return { ...data, loading: false as const };
}

export const stockReportHandlers: Handlers<typeof stockReportRequests> = {
  getMaterialQuantities: answer(
    async (request: MaterialQuantitiesRequest) => ({
      stock: await readOpenCompany((client) => readMaterialQuantities(client, request)),
    }),
    'تعذر قراءة كميات المواد',
    { stock: [] },
  ),

  getMaterialStatementData: report(readStatement, 'تعذر قراءة حركة المادة', nothing),
  refreshMaterialStatementData: report(readStatement, 'تعذر تحديث حركة المادة', nothing, async () => {
    await flushOfflineOutbox();
    await refreshActiveAccountingEngine();
  }),

  getInventoryMovementReportData: report(
    async (filters: MovementReportFilters | void) => {
      const costingPending = true;
      if (filters?.as === 'sums') {
        const sums = await readOpenCompany((client) => readMovementSums(client, filters));
        return {
          ...nothing,
          baseCurrencyName: getBaseCurrencyName(),
          costingPending,
          sums,
          loading: false as const,
        };
      }
      const data = await readMaterialStatementDataFromDatabase(
        requireActiveDatabaseName(),
        { toDate: filters?.toDate },
        { allowAllMaterials: true, includeCosting: false },
      );
      return { ...data, loading: false as const };
    },
    'تعذر قراءة حركات المواد',
    { movements: [] },
  ),

  getInventoryProfitReport: report(
    async (filters: InventoryProfitFilters | void) => ({
      ...(await readOpenCompany((client) => getInventoryProfitReport(client, filters ?? {}))),
      local: false as const,
      source: 'sqlserver' as const,
    }),
    'تعذر إعداد تقرير الأرباح',
    { invoiceRows: [], materialRows: [] },
  ),
};
