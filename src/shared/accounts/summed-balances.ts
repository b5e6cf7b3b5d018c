/** The trial balance of sums: one for each account and currency, as the host adds them up. */
import { currencyOfReport, normalizeCurrencyCode } from '../currencies/currencies.ts';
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
  /** What the amounts are in: the base currency where they come from several. */
  currencyName: string;
}

/** Without a currency in the filter, accounts that moved several are shown in the base currency, each line at its own rate. */
export function computeSummedBalances(
  filter: TrialBalanceFilter,
  accounts: SourceAnswer<'accounts', AccountSource>,
  answers: readonly [journal: SumsAnswer, opening: SumsAnswer],
  baseCurrencyName: string,
): SummedBalances {
  const compute = (take: (sums: readonly AccountSum[]) => readonly LedgerEntryLine[]) => {
    const [journal, opening] = answers.map(({ ok, error, loading, sums }) => ({
      ...{ ok, error, loading: loading ?? false },
      sums: take(sums ?? []),
    }));
    return computeTrialBalance(filter, accounts, journal, opening);
  };
  const wanted = cleanText(filter.currencyName) && normalizeCurrencyCode(filter.currencyName);
  if (wanted) return { ...compute((sums) => sums), currencyName: wanted };

  const names = new Set(answers.flatMap(({ sums }) => (sums ?? []).map((sum) => sum.currencyName)));
  const balances = new Map(
    [...names]
      .map((name) => [name, compute((sums) => sums.filter((sum) => sum.currencyName === name))] as const)
      .filter(([, { rows }]) => rows.length > 0),
  );
  const currencyName = currencyOfReport(balances.keys(), baseCurrencyName);
  const inBase = () =>
    compute((sums) => sums.map((sum) => ({ ...sum, debit: sum.baseDebit, credit: sum.baseCredit })));
  return { ...((currencyName !== baseCurrencyName && balances.get(currencyName)) || inBase()), currencyName };
}
