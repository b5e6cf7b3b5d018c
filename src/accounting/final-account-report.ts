/** The final accounts of a period, read without holding anybody up. */
import type { FinalAccountFilters, ReliableFinalAccounts } from '../contract/engine-reports.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { FIRST_DAY } from '../inventory/stock-documents.ts';
import { LAST_DAY } from '../inventory/valuation.ts';
import { isBalanced, normalizeDate, totals } from '../shared/documents/posting-rules.ts';
import { cleanText, round } from '../shared/values.ts';
import { loadAccounts } from './account-directory.ts';
import { loadBaseLedgerRows } from './account-movements.ts';
import { buildFinalStatements, listTrialBalance } from './final-accounts.ts';
import { rebuildUnifiedPostings } from './invoice-postings.ts';
import { buildInventoryRows, getInventoryPeriodValues } from './period-inventory.ts';
import { loadUnrealizedFxRows } from './unrealized-differences.ts';

const readDay = (value: unknown): string | null => (cleanText(value) ? normalizeDate(value) : null);

export interface FinalAccountOptions extends FinalAccountFilters {
  baseCurrencyName: string;
  /** Compares the entries of all invoices first, under their locks: never for a window. */
  rebuildPostings?: boolean;
}

export async function getReliableFinalAccounts(
  client: SqlServerClient,
  options: FinalAccountOptions,
): Promise<ReliableFinalAccounts> {
  const { baseCurrencyName } = options;
  const [fromDate, toDate] = [readDay(options.fromDate), readDay(options.toDate)];
  const period = { fromDate: fromDate ?? FIRST_DAY, toDate: toDate ?? LAST_DAY };

  const postingResult = options.rebuildPostings
    ? await rebuildUnifiedPostings(client, { baseCurrencyName })
    : null;
  const movements = await loadBaseLedgerRows(client, period);
  const inventory = await getInventoryPeriodValues(client, period, baseCurrencyName, options);
  const directory = await loadAccounts(client);
  const unrealized = toDate
    ? await loadUnrealizedFxRows(client, toDate, baseCurrencyName, directory, movements)
    : [];

  const accounts = listTrialBalance([
    ...movements.filter(({ isBefore }) => !isBefore),
    ...buildInventoryRows(inventory, movements),
    ...unrealized,
  ]);
  const { debit, credit } = totals(accounts);
  const differences = totals(
    unrealized.filter(({ accountNumber }) => ['509', '609'].includes(accountNumber)),
  );
  return {
    baseCurrencyName,
    fromDate,
    toDate,
    postingResult,
    trialBalance: {
      accounts,
      totalDebit: debit,
      totalCredit: credit,
      difference: round(debit - credit),
      isBalanced: isBalanced(debit, credit),
    },
    inventory: {
      source: inventory.source,
      policy: inventory.policy,
      available: inventory.available,
      openingValueBase: inventory.opening,
      subledgerValueBase: inventory.closing,
      reconciledValueBase: inventory.closing,
    },
    unrealizedFxAdjustmentBase: round(differences.credit - differences.debit),
    ...buildFinalStatements(accounts, directory),
  };
}
