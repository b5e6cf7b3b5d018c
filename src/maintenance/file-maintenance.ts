/** The maintenance operations of a company file, each run by its id. */
import type { FileMaintenanceResult } from '../contract/file-maintenance.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { journalEntries, openingEntries } from '../schema/journal.ts';
import {
  isFileMaintenanceOperationId,
  type FileMaintenanceOperationId,
} from '../shared/maintenance-operations.ts';
import { addExpiryDateColumns, normalizeConfidentiality } from './added-columns.ts';
import { auditAllFiles, auditPostingBalances, rebuildAging } from './balances.ts';
import { changeBooks, type FileMaintenanceContext, type RebuildAccounting } from './context.ts';
import {
  clearLocalTemporaryResults,
  compactSqlServerDatabase,
  inspectPhysicalStructure,
  rebuildRelations,
  runReindexFilesMaintenance,
} from './database.ts';
import { buildCashInvoiceGroups, removeDerivedAccounting } from './derived-rows.ts';
import {
  auditItemBalances,
  auditPreviousYearPrices,
  calculateFixedWeightedAverage,
  repriceInvoices,
} from './material-costs.ts';
import { numberedEntries, numberedInvoices, renumberTables } from './numbers.ts';
import { auditAndApplyParityRates, rebuildCurrencyBulletin } from './rates.ts';
import { auditFileStructure, updateDatabase, updateDefaultViews } from './structure.ts';

/** Most answer figures of their own beside those that windows read. */
type Operation = (context: FileMaintenanceContext) => Promise<FileMaintenanceResult | object>;

function rebuild(client: SqlServerClient, rebuildAccounting: RebuildAccounting | undefined) {
  if (!rebuildAccounting) throw new Error('Accounting rebuild engine is unavailable');
  return rebuildAccounting(client);
}

const rebuildBooks: Operation = ({ companyPool, rebuildAccounting }) =>
  changeBooks(companyPool, (client) => rebuild(client, rebuildAccounting));

/** Patterns may leave vouchers as drafts: they count in ledgers and trial balances from now on. */
const postDrafts: Operation = ({ companyPool, rebuildAccounting }) =>
  changeBooks(companyPool, async (client) => {
    let updatedRowCount = 0;
    for (const { name } of [journalEntries, openingEntries]) {
      const { rowCount } = await client.query(
        `UPDATE dbo.${name} SET posting_status = N'posted', updated_at = SYSUTCDATETIME() WHERE posting_status = N'draft'`,
      );
      updatedRowCount += rowCount;
    }
    const rebuilt = await rebuild(client, rebuildAccounting);
    return updatedRowCount > 0 ? { ...rebuilt, updatedRowCount } : rebuilt;
  });

const operations: Readonly<Record<FileMaintenanceOperationId, Operation>> = {
  'reindex-files': runReindexFilesMaintenance,
  'audit-file-structure': auditFileStructure,
  'update-default-views': ({ companyPool }) => updateDefaultViews(companyPool),
  'update-database': updateDatabase,
  'rebuild-relations': ({ companyPool }) => rebuildRelations(companyPool),
  'add-expiry-date': ({ companyPool }) => addExpiryDateColumns(companyPool),
  'compact-database': ({ companyPool }) => compactSqlServerDatabase(companyPool),
  'clear-temporary-tables': ({ localDatabase }) => Promise.resolve(clearLocalTemporaryResults(localDatabase)),
  'audit-account-balances': (context) => auditPostingBalances(context.companyPool, context.rebuildAccounting),
  'audit-parity-rates': (context) => auditAndApplyParityRates(context.companyPool, context.rebuildAccounting),
  'rebuild-currency-bulletin': ({ companyPool }) => rebuildCurrencyBulletin(companyPool),
  'change-confidentiality': ({ companyPool }) => normalizeConfidentiality(companyPool),
  'audit-files': auditAllFiles,
  'generate-postings': rebuildBooks,
  'remove-automatic-postings': ({ companyPool }) => removeDerivedAccounting(companyPool),
  'post-journal-vouchers': postDrafts,
  'regenerate-journal-vouchers': rebuildBooks,
  'renumber-journal-vouchers': ({ companyPool, rebuildAccounting }) =>
    renumberTables(companyPool, numberedEntries, rebuildAccounting),
  'renumber-invoices': ({ companyPool, rebuildAccounting }) =>
    renumberTables(companyPool, numberedInvoices, rebuildAccounting),
  'reprice-invoices': (context) => repriceInvoices(context.companyPool, context.rebuildAccounting),
  'rebuild-aging': (context) => rebuildAging(context.companyPool, context.rebuildAccounting),
  async 'create-clean-file'({ createCleanFile }) {
    if (!createCleanFile) throw new Error('Clean file creation is unavailable');
    return createCleanFile();
  },
  'regenerate-cost-postings': rebuildBooks,
  'fixed-weighted-average': (context) =>
    calculateFixedWeightedAverage(context.companyPool, context.rebuildAccounting),
  'audit-item-balances-prices': (context) =>
    auditItemBalances(context.companyPool, context.rebuildAccounting),
  'merge-cash-invoices': ({ companyPool }) => buildCashInvoiceGroups(companyPool),
  'inspect-physical-file-structure': ({ companyPool }) => inspectPhysicalStructure(companyPool),
  'audit-previous-year-item-prices': ({ companyPool }) => auditPreviousYearPrices(companyPool),
};

export async function runFileMaintenanceOperation(
  id: string,
  context: FileMaintenanceContext = {},
): Promise<FileMaintenanceResult> {
  if (!isFileMaintenanceOperationId(id)) throw new Error('Unknown file maintenance operation');
  return operations[id](context);
}
