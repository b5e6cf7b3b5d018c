/** What the accounts of the picker stand at, each with those below it. */

import { useEffect, useMemo, useState } from 'react';
import { accountMatchKeys } from '../../../shared/accounts/accounts.ts';
import type { SummedBalances } from '../../../shared/accounts/summed-balances.ts';
import type { AccountBalanceRow } from '../../../shared/accounts/trial-balance.ts';
import { round } from '../../../shared/values.ts';
import { loadLedgerSourceRows } from '../../kits/report/account-balances.ts';
import { untilToday } from '../../kits/report/balances-window.tsx';
import type { AccountNode, AccountTree } from './account-tree.ts';

/** Most pickers have closed by then, with the one account that was typed. */
const READING_DELAY_MS = 400;

/** An account's own balance and all below it. Parents that form a loop count once. */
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
    const balance = round(childrenOf(node).reduce((sum, child) => sum + balanceOf(child), own));
    known.set(node, balance);
    return balance;
  };
  return balanceOf;
}

export interface AccountBalances {
  /** In the base currency: accounts of several currencies stand below one another. */
  of: (node: AccountNode) => number;
  currencyName: string;
}

/** Null while they are being read, and where they can't be: a zero would say that nothing has moved. */
export function useAccountBalances({ childrenOf }: AccountTree): AccountBalances | null {
  /** With the chart that they were read for: since then the clerk may have sold. */
  const [read, setRead] = useState<(SummedBalances & Pick<AccountTree, 'childrenOf'>) | null>(null);
  useEffect(() => {
    const readAll = () =>
      loadLedgerSourceRows(untilToday(), { force: false }).then(
        (balances) => setRead({ ...balances, childrenOf }),
        () => undefined,
      );
    const timer = setTimeout(() => void readAll(), READING_DELAY_MS);
    return () => clearTimeout(timer);
  }, [childrenOf]);
  return useMemo(
    () =>
      read?.childrenOf === childrenOf
        ? { of: rollUpBalances(read.rows, childrenOf), currencyName: read.currencyName }
        : null,
    [read, childrenOf],
  );
}
