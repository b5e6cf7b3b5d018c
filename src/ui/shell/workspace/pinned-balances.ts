/** What the pinned accounts stand at this year. Those of the day are kept, so that they show with the workspace. */

import { useState } from 'react';
import { accountShortcutKey, type AccountRef } from '../../../shared/accounts/accounts.ts';
import { learnDecimals } from '../../../shared/currencies/decimals.ts';
import { isRecord } from '../../../shared/values.ts';
import { ask } from '../../bridge.ts';
import { useFollowedRead } from '../../kits/followed-read.ts';
import { useOnFocus } from '../../on-focus.ts';
import { readStored, workspaceBalanceCacheKey, writeStored, type PageStorage } from '../../page-storage.ts';

export interface PinnedBalance {
  balance: number;
  currencyName: string;
  /** Theirs are counted too. */
  hasAccountsBelow?: true;
}

export type PinnedBalances = Partial<Record<string, PinnedBalance>>;

/** Those of another day are none. */
export function readCachedShortcutBalances(storage: PageStorage, key: string, day: string): PinnedBalances {
  const kept = readStored(storage, key);
  if (!isRecord(kept) || kept.asOfDate !== day || !isRecord(kept.balances)) return {};
  const currencies = isRecord(kept.currencies) ? kept.currencies : {};
  return Object.fromEntries(
    Object.entries(kept.balances).flatMap(([account, balance]) =>
      typeof balance === 'number'
        ? [
            [
              account,
              { balance, currencyName: typeof currencies[account] === 'string' ? currencies[account] : '' },
            ],
          ]
        : [],
    ),
  );
}

export function writeCachedShortcutBalances(
  storage: PageStorage,
  key: string,
  day: string,
  balances: PinnedBalances,
): void {
  const of = (field: keyof PinnedBalance) =>
    Object.fromEntries(Object.entries(balances).map(([account, known]) => [account, known?.[field]]));
  const kept = { balances: of('balance'), currencies: of('currencyName') };
  writeStored(storage, key, { asOfDate: day, ...kept, savedAt: Date.now() });
}

interface Period {
  fromDate: string;
  toDate: string;
}

async function loadAccountShortcutBalance(
  account: AccountRef,
  period: Period,
): Promise<PinnedBalance | null> {
  const { accountId, accountNumber, accountName } = account;
  const answer = await ask('getLedgerEntries', {
    ...{ accountId, accountNumber, accountName },
    ...period,
    as: 'balance',
  });
  if (!answer.ok) return null;
  const { balance = 0, currencyName = '', hasAccountsBelow } = answer;
  return { balance, currencyName, ...(hasAccountsBelow && { hasAccountsBelow }) };
}

/** Read again with every document that is saved anywhere, with the list, and whenever the user comes back. */
export function usePinnedBalances(
  accounts: readonly AccountRef[] | null,
  database: string,
  period: Period,
): { balances: PinnedBalances; hasFailed: boolean } {
  const cacheKey = workspaceBalanceCacheKey(database);
  const [balances, setBalances] = useState(() =>
    readCachedShortcutBalances(localStorage, cacheKey, period.toDate),
  );
  const [hasFailed, setFailed] = useState(false);
  const readAll = async () => {
    if (!accounts?.length) return;
    const [answer, ...found] = await Promise.all([
      ask('listCurrencies'),
      ...accounts.map((account) => loadAccountShortcutBalance(account, period)),
    ]);
    if (answer.ok) learnDecimals(answer.currencies);
    const hasAll = found.every((balance) => balance !== null);
    setFailed(!hasAll);
    if (!hasAll) return;
    const fresh = Object.fromEntries(
      accounts.map((account, place) => [accountShortcutKey(account), found[place]!]),
    );
    setBalances(fresh);
    writeCachedShortcutBalances(localStorage, cacheKey, period.toDate, fresh);
  };
  const read = useFollowedRead('all', readAll, { isAside: true });
  useOnFocus(() => void read(), [period.fromDate, ...(accounts ?? []).map(accountShortcutKey)].join(' '));
  return { balances, hasFailed };
}
