/** The cash account of the company's invoices: one for all of them, remembered by the host. */

import { useState } from 'react';
import {
  accountLabel,
  hasAccountRef,
  toAccountRef,
  type AccountRef,
} from '../../../shared/accounts/accounts.ts';
import { ask } from '../../bridge.ts';
import { describeFailure } from '../../failures.ts';
import type { Accounts } from '../../kits/document/use-accounts.ts';
import type { OpenDocument } from '../../kits/document/use-document.ts';
import { pick } from '../../pick.ts';

export interface CashAccount {
  text: string;
  setText: (text: string) => void;
  /** False: none was found or chosen. */
  find: (text: string) => Promise<boolean | undefined>;
  pick: (search?: string) => Promise<boolean | undefined>;
  read: () => Promise<boolean>;
  /** Whether there is one, or nobody can tell. */
  isKnown: () => Promise<boolean>;
}

export function useCashAccount(
  { fail, setStatus }: Pick<OpenDocument<object>, 'fail' | 'setStatus'>,
  accounts: Accounts,
): CashAccount {
  const [account, setAccount] = useState<AccountRef | null>(null);
  const [text, setText] = useState('');
  const take = (taken: AccountRef | null) => {
    setAccount(taken);
    setText(accountLabel(taken));
  };

  const read = async () => {
    const answer = await ask('getCashAccount');
    const stored = answer.ok && hasAccountRef(answer.cashAccount) ? toAccountRef(answer.cashAccount) : null;
    if (stored) take(stored);
    // Where nobody can read it, the save will say why.
    return stored !== null || !answer.ok;
  };
  const save = async (given: Parameters<typeof toAccountRef>[0]) => {
    const chosen = toAccountRef(given);
    const answer = await ask('saveCashAccount', chosen);
    if (!answer.ok) {
      fail(describeFailure(answer.error, 'تعذر حفظ حساب النقدية'));
      return false;
    }
    const saved = hasAccountRef(answer.cashAccount) ? toAccountRef(answer.cashAccount) : chosen;
    take(saved);
    setStatus({ state: 'saved', message: `تم حفظ حساب النقدية ${accountLabel(saved)}` });
    return true;
  };
  const choose = async (search = '') => {
    const chosen = await pick('account-picker', { search: search || (account?.accountName ?? '') });
    if (chosen) return save(chosen);
    if (chosen === undefined) return undefined;
    take(null);
    return false;
  };
  return {
    text,
    setText: (typed) => {
      setText(typed);
      if (typed !== accountLabel(account)) setAccount(null);
    },
    find: async (typed) => {
      const found = await accounts.find(typed);
      return found ? save(found) : choose(typed);
    },
    pick: choose,
    read,
    isKnown: async () => account !== null || read(),
  };
}
