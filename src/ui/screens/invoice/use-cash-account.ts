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
  find: (text: string) => Promise<void>;
  pick: (search?: string) => Promise<void>;
  read: () => Promise<AccountRef | null>;
  /** Whether there is one. */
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
    return stored;
  };
  const save = async (given: Parameters<typeof toAccountRef>[0]) => {
    const chosen = toAccountRef(given);
    if (!hasAccountRef(chosen)) return fail('اختر حساب النقدية');
    const answer = await ask('saveCashAccount', chosen);
    if (!answer.ok) return fail(describeFailure(answer.error, 'تعذر حفظ حساب النقدية'));
    const saved = hasAccountRef(answer.cashAccount) ? toAccountRef(answer.cashAccount) : chosen;
    take(saved);
    setStatus({ state: 'saved', message: `تم حفظ حساب النقدية ${accountLabel(saved)}` });
  };
  const choose = async (search = account?.accountName || account?.accountNumber || '') => {
    const chosen = await pick('account-picker', { search });
    if (chosen) await save(chosen);
    else if (chosen === null) take(null);
  };
  return {
    text,
    setText: (typed) => {
      setText(typed);
      if (typed !== accountLabel(account)) setAccount(null);
    },
    find: async (typed) => {
      const found = await accounts.find(typed);
      if (found) return save(found);
      setAccount(null);
      await choose(typed);
    },
    pick: choose,
    read,
    isKnown: async () => account !== null || (await read()) !== null,
  };
}
