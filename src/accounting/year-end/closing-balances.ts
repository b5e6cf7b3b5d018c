/** What the books hold on a day, as the next year takes it over: accounts with their currencies, and the stock. */
import type {
  InventoryValuationRow,
  ReliableFinalAccounts,
  TrialBalanceAccount,
} from '../../contract/engine-reports.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { getInventoryValuation } from '../../inventory/valuation.ts';
import { isSameCurrency } from '../../shared/currencies/currency-rates.ts';
import type { AccountDirectory } from '../../shared/documents/posting-rules.ts';
import { normalizeKey } from '../../shared/lookup.ts';
import { round } from '../../shared/values.ts';
import { isBalanceSheetAccount } from '../../shared/accounts/trial-balance.ts';
import { readFinalAccounts, type FinalAccounts } from '../final-accounts/final-account-report.ts';
import { isStockCounterpart } from '../../shared/accounts/stock-in-accounts.ts';

/** A row of the trial balance with what the account's card says. */
export interface ClosingAccount extends TrialBalanceAccount {
  /** Of the card; a text of its own where there is none. */
  id: string | number;
  finalAccountName: string;
  hasCard: boolean;
}

/** What a balance-sheet account holds in another currency than the books. Positive is a debit balance. */
export interface ForeignBalance {
  accountNumber: string;
  accountName: string;
  currencyName: string;
  balance: number;
  baseBalance: number;
}

export interface ClosingBalances {
  report: ReliableFinalAccounts;
  accounts: ClosingAccount[];
  foreignBalances: ForeignBalance[];
  stock: InventoryValuationRow[];
}

const withCard = (row: TrialBalanceAccount, { byNumber }: Pick<AccountDirectory, 'byNumber'>) => {
  const card = byNumber.get(row.accountNumber);
  return {
    ...row,
    id: card?.id ?? `number:${row.accountNumber}`,
    accountName: card?.accountName || row.accountName,
    finalAccountName: card?.finalAccountName ?? '',
    hasCard: card !== undefined,
  };
};

function addUpForeign({ holdings, revaluations, directory }: FinalAccounts): ForeignBalance[] {
  const balances = new Map<string, ForeignBalance>();
  const add = (
    { accountNumber, accountName, currencyName }: Omit<ForeignBalance, 'balance' | 'baseBalance'>,
    balance: number,
    baseBalance: number,
  ) => {
    const card = directory.byNumber.get(accountNumber);
    if (!isBalanceSheetAccount(accountNumber, card?.finalAccountName)) return;
    const key = JSON.stringify([accountNumber, normalizeKey(currencyName)]);
    const known = balances.get(key) ?? {
      accountNumber,
      accountName: card?.accountName || accountName,
      currencyName,
      balance: 0,
      baseBalance: 0,
    };
    known.balance = round(known.balance + balance);
    known.baseBalance = round(known.baseBalance + baseBalance);
    balances.set(key, known);
  };
  for (const holding of holdings) {
    const { accountNumber, currencyName, isRevalued, foreignBalance, historicalBase } = holding;
    const card = directory.byNumber.get(accountNumber);
    // Taxes of dollar invoices are owed in the money of the books: a tax that is paid leaves nothing to open.
    if (isRevalued || isSameCurrency(card?.currencyName, currencyName))
      add(holding, foreignBalance, historicalBase);
  }
  for (const row of revaluations) add(row, 0, row.debit - row.credit);
  return [...balances.values()];
}

/** From the beginning of the books: what is older than the year has never been closed, or stands in its opening entry. */
export async function readClosingBalances(
  client: SqlServerClient,
  toDate: string,
  baseCurrencyName: string,
): Promise<ClosingBalances> {
  const accounts = await readFinalAccounts(client, { toDate, baseCurrencyName, postedOnly: true });
  const { report, directory } = accounts;
  return {
    report,
    accounts: report.trialBalance.accounts
      .filter((row) => !isStockCounterpart(row))
      .map((row) => withCard(row, directory)),
    foreignBalances: addUpForeign(accounts),
    stock: (await getInventoryValuation(client, { toDate })).rows,
  };
}
