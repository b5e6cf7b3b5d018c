/**
 * The accounts that are pinned to a company's workspace. All users share one list, and saving replaces it whole: so
 * every change is made to the list as it stands in the company file at that moment, never to the one on the screen.
 */

import { useRef, useState } from 'react';
import {
  accountShortcutKey,
  hasAccountRef,
  toAccountRef,
  type AccountRef,
} from '../../../shared/accounts/accounts.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { ask } from '../../bridge.ts';
import { useChangedRecords } from '../../kits/followed-read.ts';
import { useOnFocus } from '../../on-focus.ts';

type Change = (accounts: AccountRef[]) => AccountRef[];

export const addAccount =
  (account: AccountRef): Change =>
  (accounts) =>
    dedupeAccountShortcuts([...accounts, account]);

export const removeAccount =
  (account: AccountRef): Change =>
  (accounts) =>
    accounts.filter((other) => accountShortcutKey(other) !== accountShortcutKey(account));

/** Each account once, where it stood first; an id alone names none. */
export function dedupeAccountShortcuts(accounts: readonly object[]): AccountRef[] {
  const named = accounts.map(toAccountRef).filter(hasAccountRef);
  const keys = named.map(accountShortcutKey);
  return named.filter((_, place) => keys.indexOf(keys[place]!) === place);
}

/** Null when it can't be read, or is the list of another company that was opened meanwhile. */
async function loadWorkspaceAccountShortcuts(databaseName: string): Promise<AccountRef[] | null> {
  const answer = await ask('getWorkspaceAccountShortcuts', { databaseName });
  if (!answer.ok || normalizeKey(answer.database) !== normalizeKey(databaseName)) return null;
  return dedupeAccountShortcuts(answer.accounts);
}

async function storeWorkspaceAccountShortcuts(
  databaseName: string,
  list: readonly AccountRef[],
): Promise<AccountRef[] | null> {
  const accounts = list.map(({ accountId, accountNumber, accountName, currencyName }) => ({
    ...{ accountId, accountNumber, accountName, currencyName },
  }));
  const answer = await ask('saveWorkspaceAccountShortcuts', { databaseName, accounts });
  return answer.ok ? dedupeAccountShortcuts(answer.accounts) : null;
}

export function usePinnedAccounts(databaseName: string) {
  /** Null until the list has been read. */
  const [accounts, setAccounts] = useState<AccountRef[] | null>(null);
  const [error, setError] = useState('');
  const stored = useRef<AccountRef[] | null>(null);
  /** One after the other, or two quick changes would both start from the same list. */
  const work = useRef({ last: Promise.resolve(), waiting: 0 });

  const inTurn = (task: () => Promise<void>) => {
    const { current } = work;
    current.waiting += 1;
    current.last = current.last.then(task).then(() => {
      current.waiting -= 1;
      if (current.waiting === 0) setAccounts(stored.current);
    });
  };

  const load = async () => {
    stored.current = (await loadWorkspaceAccountShortcuts(databaseName)) ?? stored.current;
    setError(stored.current ? '' : 'تعذر قراءة اختصارات الحسابات');
  };

  const read = () =>
    inTurn(async () => {
      if (!stored.current) await load();
    });

  const change = (apply: Change) => {
    setError('');
    setAccounts((shown) => shown && apply(shown));
    inTurn(async () => {
      const fresh = await loadWorkspaceAccountShortcuts(databaseName);
      const saved = fresh && (await storeWorkspaceAccountShortcuts(databaseName, apply(fresh)));
      stored.current = saved ?? fresh ?? stored.current;
      if (!saved) setError('تعذر حفظ اختصارات الحسابات');
    });
  };

  // Later visits to the window only make up for a list that couldn't be read.
  useOnFocus(read);
  // Their names come from the cards.
  useChangedRecords(['account-card'], () => inTurn(load));
  return { accounts, error, read, change };
}
