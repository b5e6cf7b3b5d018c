/** The trial balance of sums: one for each account and currency, as the host adds them up. */
import { normalizeCurrencyCode } from '../currencies/currencies.ts';
import { cleanText } from '../values.ts';
import type { LedgerEntryLine } from './ledger-rows.ts';
import {
  computeTrialBalance,
  type AccountSource,
  type SourceAnswer,
  type TrialBalanceFilter,
  type TrialBalanceResult,
} from './trial-balance.ts';

export interface AccountSum extends LedgerEntryLine {
  /** Empty for what counts in base currency alone. */
  currencyName: string;
  debit: number;
  credit: number;
  baseDebit: number;
  baseCredit: number;
}

interface SumsAnswer {
  ok: boolean;
  error?: string;
  loading?: boolean | null;
  sums?: readonly AccountSum[] | null;
}

export interface SummedBalances extends TrialBalanceResult {
  /** What the amounts are in. */
  currencyName: string;
}

/** In the filter's currency its own lines alone; without one every line, at its value in base currency. */
export function computeSummedBalances(
  filter: TrialBalanceFilter,
  accounts: SourceAnswer<'accounts', AccountSource>,
  answers: readonly [journal: SumsAnswer, opening: SumsAnswer],
  baseCurrencyName: string,
): SummedBalances {
  const wanted = cleanText(filter.currencyName) && normalizeCurrencyCode(filter.currencyName);
  const [journal, opening] = answers.map(({ ok, error, loading, sums }) => ({
    ...{ ok, error, loading: loading ?? false },
    sums: wanted ? (sums ?? []) : (sums ?? []).map(inBase),
  }));
  return {
    ...computeTrialBalance(filter, accounts, journal, opening),
    currencyName: wanted || baseCurrencyName,
  };
}

const inBase = (sum: AccountSum): AccountSum => ({ ...sum, debit: sum.baseDebit, credit: sum.baseCredit });
