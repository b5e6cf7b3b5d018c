/** What an operation costs beside its materials: each account once, in its own currency at the rates of the day. */

import { useRef } from 'react';
import type { AccountCard } from '../../../contract/records.ts';
import { accountLabel } from '../../../shared/accounts/accounts.ts';
import { normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import { PAR } from '../../kits/document/rate-texts.ts';
import { useAccounts } from '../../kits/document/use-accounts.ts';
import { askDayRates } from '../../kits/document/use-day-rates.ts';
import type { OpenDocument } from '../../kits/document/use-document.ts';
import { useChangedRecords } from '../../kits/followed-read.ts';
import type { Answered } from '../../kits/entry-grid/entry-grid.tsx';
import { pick } from '../../pick.ts';
import {
  duplicateAccount,
  findDuplicateExtraCostAccount,
  type RatedCostLine,
  type OperationState,
} from './operation-form.ts';

type ChosenAccount = Pick<AccountCard, 'id' | 'accountNumber' | 'accountName' | 'currencyName'>;
type FoundAccount = (line: RatedCostLine, text: string) => Promise<Answered<RatedCostLine>>;

export interface ExtraCosts {
  find: FoundAccount;
  pick: FoundAccount;
  setDate: (operationDate: string) => void;
  /** Once the rates of the chosen day are there. */
  settle: () => Promise<void>;
}

export function useExtraCosts(
  { set, fill, setStatus, latest, forShown }: OpenDocument<OperationState>,
  /** What the books are kept in. */
  readBaseCurrency: () => Promise<string>,
): ExtraCosts {
  const accounts = useAccounts();

  const readRates = async (currencyName: string) => {
    const { rates, missing } = await askDayRates(currencyName, latest().form.operationDate);
    if (missing) setStatus({ state: 'error', message: missing });
    return missing ? undefined : rates;
  };

  const takeAccount = async (line: RatedCostLine, chosen: ChosenAccount) => {
    const account = { account: accountLabel(chosen), accountId: String(chosen.id) };
    const others = latest().form.costs.filter(({ id }) => id !== line.id);
    if (findDuplicateExtraCostAccount([...others, { ...line, ...account }])) {
      setStatus({ state: 'error', message: duplicateAccount(account.account) });
      return { account: '', accountId: '' };
    }
    const currencyName = normalizeCurrencyCode(chosen.currencyName, await readBaseCurrency());
    // Without rates of its own the host takes those of the day, or says that there are none.
    return { ...account, currencyName, ...((await readRates(currencyName)) ?? PAR) };
  };
  const pickAccount: FoundAccount = async (line, text) => {
    const account = await forShown(pick('account-picker', { search: text.trim() }));
    return account && takeAccount(line, account);
  };

  const rating = useRef<Promise<void> | null>(null);
  /** Where a day has no rate, the line keeps its own. */
  const readAllRates = async (take = set) => {
    const { operationDate, costs } = latest().form;
    const currencies = [...new Set(costs.map(({ currencyName }) => currencyName).filter(Boolean))];
    const read = currencies.map(async (name) => [name, await readRates(name)] as const);
    const rates = new Map(await forShown(Promise.all(read)));
    if (rates.size === 0 || latest().form.operationDate !== operationDate) return;
    take((form) => ({ costs: form.costs.map((cost) => ({ ...cost, ...rates.get(cost.currencyName) })) }));
  };
  // Nobody types rates here, so a new operation has those of its day. A stored one keeps its own.
  useChangedRecords(['currency', 'currency-bulletin'], () => {
    if (latest().id === null) rating.current = readAllRates(fill);
  });

  return {
    find: async (line, text) => {
      const account = await forShown(accounts.find(text));
      return account === null ? pickAccount(line, text) : account && takeAccount(line, account);
    },
    pick: pickAccount,
    setDate: (operationDate) => {
      set({ operationDate });
      rating.current = readAllRates();
    },
    settle: async () => {
      await rating.current;
    },
  };
}
