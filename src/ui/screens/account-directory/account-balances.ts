/** What the accounts of the picker stand at, each with those below it. */

import { useEffect, useMemo, useState } from 'react';
import { accountMatchKeys } from '../../../shared/accounts/accounts.ts';
import { computeTrialBalance, type AccountBalanceRow } from '../../../shared/accounts/trial-balance.ts';
import { normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import { round } from '../../../shared/values.ts';
import { readAccountSums } from '../../kits/report/account-balances.ts';
import { untilToday } from '../../kits/report/balances-window.tsx';
import type { AccountNode, AccountTree } from './account-tree.ts';

/** Most pickers have closed by then, with the one account that was typed. */
const READING_DELAY_MS = 400;

const currencyOf = ({ account }: AccountNode) => normalizeCurrencyCode(account.currencyName);

/** An account's own balance and those below it in the same currency. Parents that form a loop count once. */
export function rollUpBalances(
  rows: readonly AccountBalanceRow[],
  childrenOf: AccountTree['childrenOf'],
): (node: AccountNode) => number {
  const byKey = new Map(rows.flatMap((row) => accountMatchKeys(row).map((key) => [key, row.balance])));
  const known = new Map<AccountNode, number>();
  const balanceOf = (node: AccountNode): number => {
    const found = known.get(node);
    if (found !== undefined) return found;
    const key = accountMatchKeys(node.account).find((candidate) => byKey.has(candidate));
    const own = key === undefined ? 0 : byKey.get(key)!;
    known.set(node, own);
    const below = childrenOf(node).filter((child) => currencyOf(child) === currencyOf(node));
    const balance = round(below.reduce((sum, child) => sum + balanceOf(child), own));
    known.set(node, balance);
    return balance;
  };
  return balanceOf;
}

/** Null while they are being read. What can't be read counts as nothing. */
export function useAccountBalances({ childrenOf }: AccountTree): ((node: AccountNode) => number) | null {
  const [rows, setRows] = useState<readonly AccountBalanceRow[] | null>(null);
  useEffect(() => {
    const read = async () => {
      const { accounts, journal, opening } = await readAccountSums(untilToday(), { force: false });
      const isRead = accounts.ok && journal.ok && opening.ok;
      const sums = (answer: typeof journal | typeof opening) => ({ ok: true, sums: answer.sums ?? [] });
      setRows(isRead ? computeTrialBalance({}, accounts, sums(journal), sums(opening)).rows : []);
    };
    const timer = setTimeout(() => void read(), READING_DELAY_MS);
    return () => clearTimeout(timer);
  }, [childrenOf]);
  return useMemo(() => rows && rollUpBalances(rows, childrenOf), [rows, childrenOf]);
}
