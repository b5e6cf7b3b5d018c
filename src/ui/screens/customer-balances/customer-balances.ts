/**
 * The balances of customers need the whole chart and what every account moved. So those read last are kept for the day, and
 * shown until the new ones are there.
 */

import { computeCustomerBalances } from '../../../shared/accounts/customer-balances.ts';
import { cleanText, isRecord, round } from '../../../shared/values.ts';
import { bridge } from '../../bridge.ts';
import { describeFailure } from '../../failures.ts';
import { readAccountSums } from '../../kits/report/account-balances.ts';
import { untilToday, type Balances } from '../../kits/report/balances-window.tsx';
import { allLedgerSources } from '../../kits/report/open-window.ts';
import { pause } from '../../kits/report/steps.ts';
import { CUSTOMER_BALANCE_ROWS_KEY, readStored, writeStored } from '../../page-storage.ts';

type Period = ReturnType<typeof untilToday>;

async function customerBalanceCacheKey({ fromDate, toDate }: Period): Promise<string> {
  const company = await bridge().getActiveDatabase?.();
  const sources = allLedgerSources.toSorted();
  return JSON.stringify({ databaseName: cleanText(company?.database), fromDate, toDate, sources });
}

/** Without the names of the fields, which are most of the text that 20,000 customers make. */
type KeptRow = [id: string, number: string, name: string, debit: number, credit: number];

function readKept(key: string): Balances | null {
  const kept = readStored(localStorage, CUSTOMER_BALANCE_ROWS_KEY);
  if (!isRecord(kept) || kept.key !== key || !Array.isArray(kept.customers)) return null;
  const rows = (kept.customers as KeptRow[]).map(([id, accountNumber, accountName, debit, credit]) => {
    return { id, accountNumber, accountName, debit, credit, balance: round(debit - credit) };
  });
  return { rows, currencyName: cleanText(kept.currencyName) };
}

async function keep(key: string, { rows, currencyName }: Balances): Promise<void> {
  await pause();
  const customers = rows.map(({ id, accountNumber, accountName, debit, credit }): KeptRow => {
    return [id, accountNumber, accountName, debit, credit];
  });
  writeStored(localStorage, CUSTOMER_BALANCE_ROWS_KEY, { key, customers, currencyName });
}

export async function computeCustomerBalanceRows(period: Period, how: { force: boolean }): Promise<Balances> {
  const { accounts, journal, opening, baseCurrencyName } = await readAccountSums(period, how);
  const failed = [accounts, journal, opening].find(({ ok }) => !ok);
  if (failed) throw new Error(describeFailure(failed.error, 'تعذر قراءة أرصدة الزبائن'));
  const sums = [...(journal.sums ?? []), ...(opening.sums ?? [])];
  return { rows: computeCustomerBalances(accounts.accounts ?? [], sums), currencyName: baseCurrencyName };
}

/** The first answer may be the kept one: it says that the new one is on its way. */
export function customerBalancesLoader(): (how: { force: boolean }) => Promise<Balances> {
  let isFirst = true;
  return async (how) => {
    const period = untilToday();
    const key = await customerBalanceCacheKey(period);
    const kept = isFirst && !how.force ? readKept(key) : null;
    isFirst = false;
    if (kept) return { ...kept, loading: true };
    const balances = await computeCustomerBalanceRows(period, how);
    void keep(key, balances);
    return balances;
  };
}
