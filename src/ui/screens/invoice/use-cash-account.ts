/**
 * Where a cash invoice's money goes. New ones propose that of their pattern, or the company's cash account, which the host
 * remembers for all windows; a stored one shows its own.
 */

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { InvoiceRecord } from '../../../contract/invoice-records.ts';
import {
  accountLabel,
  hasAccountRef,
  toAccountRef,
  type AccountRef,
} from '../../../shared/accounts/accounts.ts';
import { FIRST_CASH_ACCOUNT } from '../../../shared/documents/document-patterns.ts';
import { isCashPayment } from '../../../shared/documents/posting-rules.ts';
import { ask } from '../../bridge.ts';
import { noteLookup } from '../../controls/lookups-under-way.ts';
import { describeFailure } from '../../failures.ts';
import type { Accounts } from '../../kits/document/use-accounts.ts';
import type { OpenDocument } from '../../kits/document/use-document.ts';
import type { InvoicePattern } from '../../kits/stock-lines/stock-line.ts';
import { pick } from '../../pick.ts';
import type { InvoiceState } from './invoice-form.ts';

export interface CashAccount {
  text: string;
  setText: (text: string) => void;
  /** False: none was found or chosen. */
  find: (text: string, held: string) => Promise<boolean | undefined>;
  pick: (search?: string) => Promise<boolean | undefined>;
  read: () => Promise<boolean>;
  /** Whether there is one, or nobody can tell. */
  isKnown: () => Promise<boolean>;
  /** Of a stored invoice; null: a new one. */
  showOf: (invoice: InvoiceRecord | null) => Promise<void>;
  /** As the field shows it. */
  latest: () => AccountRef | null;
}

const numberIn = (label: string): string => label.split('-')[0]!.trim();

/** Such as the cash box of a branch. The account that all patterns begin with leaves the choice to the company. */
const withOwnAccount = (pattern: InvoicePattern | null): InvoicePattern | null =>
  pattern && numberIn(pattern.accounts.cash) !== numberIn(FIRST_CASH_ACCOUNT) ? pattern : null;

export function useCashAccount(
  { fail, setStatus, forShown, form, latest }: OpenDocument<InvoiceState>,
  accounts: Accounts,
): CashAccount {
  const ofCompany = useRef<AccountRef | null>(null);
  const account = useRef<AccountRef | null>(null);
  const [text, setText] = useState('');
  const show = (shown: AccountRef | null) => {
    account.current = shown;
    setText(accountLabel(shown));
  };
  const take = (taken: AccountRef | null) => {
    ofCompany.current = taken;
    show(taken);
  };

  const read = async () => {
    const answer = await ask('getCashAccount');
    const stored = answer.ok && hasAccountRef(answer.cashAccount) ? toAccountRef(answer.cashAccount) : null;
    if (stored) ofCompany.current = stored;
    if (account.current === null) show(ofCompany.current);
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
    const chosen = await pick('account-picker', { search: search || (account.current?.accountName ?? '') });
    if (chosen) return save(chosen);
    if (chosen === undefined) return undefined;
    take(null);
    return false;
  };
  const showOf = async (invoice: InvoiceRecord | null) => {
    const ofStored = invoice && isCashPayment(invoice.paymentType) ? invoice.patternSnapshot : null;
    const own = invoice ? ofStored : withOwnAccount(latest().form.pattern);
    const id = own?.accountIds.cash ?? '';
    const label = own?.accounts.cash ?? '';
    if (!id && !label) return show(ofCompany.current);
    const card = await forShown(
      accounts.read().then((cards) => cards.find((one) => String(one.id) === id) ?? accounts.find(label)),
    );
    if (card !== undefined) show(card ? toAccountRef(card) : ofCompany.current);
  };
  const followPattern = useEffectEvent(() => {
    if (latest().id === null) noteLookup(showOf(null));
  });
  useEffect(() => followPattern(), [form.pattern]);
  return {
    text,
    setText: (typed) => {
      setText(typed);
      if (typed !== accountLabel(account.current)) account.current = null;
    },
    find: async (typed, held) => {
      const found = await accounts.find(typed);
      if (!found) return choose(typed);
      // The same account again becomes no other one for the company's next invoices.
      if (accountLabel(toAccountRef(found)) !== held) return save(found);
      show(toAccountRef(found));
      return true;
    },
    pick: choose,
    read,
    isKnown: async () => account.current !== null || read(),
    showOf,
    latest: () => account.current,
  };
}
