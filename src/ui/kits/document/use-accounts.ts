/** The company's accounts for as long as a document's window is shown: read when a line first asks for one. */

import { useRef } from 'react';
import type { AccountCard } from '../../../contract/records.ts';
import { matchesPartyType } from '../../../shared/accounts/accounts.ts';
import { cardLabel, findSingleLookupMatch } from '../../../shared/lookup.ts';
import { ask } from '../../bridge.ts';
import { describeFailure } from '../../failures.ts';
import { useChangedRecords } from '../followed-read.ts';

const searched: readonly ((account: AccountCard) => unknown)[] = [
  ({ accountNumber }) => accountNumber,
  ({ accountName }) => accountName,
  ({ accountNumber, accountName }) => cardLabel(accountNumber, accountName),
];

export interface Accounts {
  /** Empty when they can't be read; the next time they are asked for again. */
  read: () => Promise<readonly AccountCard[]>;
  /** The account that the text can only mean. */
  find: (text: string, partyType?: 'party-card') => Promise<AccountCard | null>;
}

interface AccountsOptions {
  onFailure?: (message: string) => void;
  /** A document that names an account keeps meaning it. */
  onRenamed?: (before: string, name: string) => void;
}

export function useAccounts({ onFailure, onRenamed }: AccountsOptions = {}): Accounts {
  const accounts = useRef<Promise<readonly AccountCard[]> | null>(null);
  useChangedRecords(['account-card', 'party-card'], () => {
    const before = accounts.current;
    accounts.current = null;
    if (before && onRenamed) void tellRenamed(before, onRenamed);
  });
  const tellRenamed = async (
    before: Promise<readonly AccountCard[]>,
    tell: NonNullable<AccountsOptions['onRenamed']>,
  ) => {
    const names = new Map((await before).map(({ id, accountName }) => [id, accountName]));
    for (const { id, accountName } of await read()) {
      const known = names.get(id);
      if (known !== undefined && known !== accountName) tell(known, accountName);
    }
  };
  const read = () =>
    (accounts.current ??= ask('listAccountCards').then((answer) => {
      if (answer.ok) return answer.accounts;
      accounts.current = null;
      onFailure?.(describeFailure(answer.error, 'تعذر قراءة الحسابات'));
      return [];
    }));
  return {
    read,
    find: async (text, partyType) => {
      const wanted = (await read()).filter((account) => matchesPartyType(account, partyType));
      return findSingleLookupMatch(wanted, text, searched);
    },
  };
}
