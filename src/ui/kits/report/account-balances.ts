/** What accounts come to in a period, for every report that shows balances. */

import { computeSummedBalances, type SummedBalances } from '../../../shared/accounts/summed-balances.ts';
import type { AccountCard } from '../../../contract/records.ts';
import type { TrialBalanceFilter } from '../../../shared/accounts/trial-balance.ts';
import { normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import { cleanText } from '../../../shared/values.ts';
import { ask, bridge } from '../../bridge.ts';
import { readTogether } from './steps.ts';

export interface BalancesRequest extends TrialBalanceFilter {
  fromDate: string;
  toDate: string;
}

/** The chart and what its accounts moved, asked for together. */
export async function readAccountSums(
  { fromDate, toDate, currencyName }: BalancesRequest,
  { force }: { force: boolean },
) {
  const sums = { as: 'sums', fromDate, toDate, currencyName: cleanText(currencyName), force } as const;
  const [accounts, journal, opening, company] = await readTogether([
    ask('listAccountCards'),
    ask('getJournalEntries', sums),
    ask('getOpeningEntries', sums),
    bridge().getActiveDatabase?.(),
  ]);
  return { accounts, journal, opening, baseCurrencyName: normalizeCurrencyCode(company?.currencyName) };
}

/** With the chart that they come from. Throws what the user reads. */
export async function loadLedgerSourceRows(
  request: BalancesRequest,
  how: { force: boolean },
): Promise<SummedBalances & { accounts: readonly AccountCard[] }> {
  const { accounts, journal, opening, baseCurrencyName } = await readAccountSums(request, how);
  const { ok, error } = accounts;
  const cards = { ok, error, accounts: accounts.accounts ?? [] };
  const balances = computeSummedBalances(request, cards, [journal, opening], baseCurrencyName);
  return { ...balances, accounts: cards.accounts };
}
