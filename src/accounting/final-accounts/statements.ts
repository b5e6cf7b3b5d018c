/** The trial balance of a period and its three final accounts, from what accounts moved in base currency. */
import type {
  FinalAccountStatement,
  FinalAccountStatementRow,
  TrialBalanceAccount,
} from '../../contract/engine-reports.ts';
import { sortAccounts } from '../../shared/accounts/account-tree.ts';
import { FINAL_ACCOUNT_NAMES, normalizeArabicKey } from '../../shared/accounts/trial-balance.ts';
import { EPSILON, isBalanced, totals, type AccountDirectory } from '../../shared/documents/posting-rules.ts';
import { cleanText, round } from '../../shared/values.ts';

/** One movement of an account, or the sum of many. */
export interface LedgerMovement {
  accountNumber: string;
  accountName: string;
  debit: number;
  credit: number;
}

// ── the trial balance ────────────────────────────────────────────────────────────────────────────────────────

/** One number under two names makes two rows. */
export function addAccountMovement(
  accounts: Map<string, TrialBalanceAccount>,
  { accountNumber, accountName, debit, credit }: LedgerMovement,
): void {
  const key = JSON.stringify([accountNumber, accountName]);
  const known = accounts.get(key) ?? { accountNumber, accountName, debit: 0, credit: 0, balance: 0 };
  known.debit = round(known.debit + debit);
  known.credit = round(known.credit + credit);
  known.balance = round(known.debit - known.credit);
  accounts.set(key, known);
}

export function listTrialBalance(movements: readonly LedgerMovement[]): TrialBalanceAccount[] {
  const accounts = new Map<string, TrialBalanceAccount>();
  for (const movement of movements) addAccountMovement(accounts, movement);
  return sortAccounts(
    [...accounts.values()].filter(
      ({ debit, credit }) => Math.abs(debit) > EPSILON || Math.abs(credit) > EPSILON,
    ),
  );
}

export function summarizeTrialBalance<Account extends TrialBalanceAccount>(accounts: Account[]) {
  const { debit, credit } = totals(accounts);
  return {
    accounts,
    totalDebit: debit,
    totalCredit: credit,
    difference: round(debit - credit),
    isBalanced: isBalanced(debit, credit),
  };
}

// ── statements ───────────────────────────────────────────────────────────────────────────────────────────────

/** The card says where its account closes; the number speaks only where the card doesn't. */
export function statementRowsForFinalAccount(
  accounts: readonly TrialBalanceAccount[],
  directory: Pick<AccountDirectory, 'byNumber'>,
  finalAccountName: string,
  fallbackPrefixes: readonly string[],
): FinalAccountStatementRow[] {
  return accounts
    .filter(({ accountNumber }) => {
      const named = cleanText(directory.byNumber.get(accountNumber)?.finalAccountName);
      return named
        ? normalizeArabicKey(named) === normalizeArabicKey(finalAccountName)
        : fallbackPrefixes.some((prefix) => accountNumber.startsWith(prefix));
    })
    .map(({ accountNumber, accountName, balance }) => onItsSide(accountNumber, accountName, balance));
}

const onItsSide = (
  accountNumber: string,
  accountName: string,
  balance: number,
): FinalAccountStatementRow => ({
  accountNumber,
  accountName,
  debit: Math.max(balance, 0),
  credit: Math.max(-balance, 0),
});

/** The result makes both sides equal: a profit stands on the debit side. */
export function balanceStatementRows(
  rows: readonly FinalAccountStatementRow[],
  resultLabel = 'نتيجة الحساب',
): FinalAccountStatement {
  const sums = totals(rows);
  const result = round(sums.credit - sums.debit);
  const all =
    Math.abs(result) > EPSILON
      ? [...rows, { ...onItsSide('', resultLabel, result), isResult: true as const }]
      : [...rows];
  const { debit, credit } = totals(all);
  return { rows: all, result, debit, credit, isBalanced: isBalanced(debit, credit) };
}

/** What a statement hands on to the next: a profit stands there on the credit side. */
const carry = (result: number, profit: string, loss: string): FinalAccountStatementRow[] =>
  Math.abs(result) > EPSILON ? [onItsSide('', result > 0 ? profit : loss, -result)] : [];

export const PROFIT_LOSS_ACCOUNT_PREFIXES = ['5', '6', '8'];

const RESULT_LABELS = {
  trading: 'مجمل الربح أو الخسارة',
  grossProfit: 'مجمل الربح من المتاجرة',
  grossLoss: 'مجمل الخسارة من المتاجرة',
  profitLoss: 'صافي الربح أو الخسارة',
  netProfit: 'صافي الربح',
  netLoss: 'صافي الخسارة',
  balanceSheet: 'فرق الميزانية قيد المراجعة',
};

export function buildFinalStatements(
  accounts: readonly TrialBalanceAccount[],
  directory: Pick<AccountDirectory, 'byNumber'>,
  labels = RESULT_LABELS,
) {
  const rowsOf = (name: string, prefixes: readonly string[]) =>
    statementRowsForFinalAccount(accounts, directory, name, prefixes);
  const trading = balanceStatementRows(rowsOf(FINAL_ACCOUNT_NAMES.trading, ['3', '4', '7']), labels.trading);
  const profitLoss = balanceStatementRows(
    [
      ...rowsOf(FINAL_ACCOUNT_NAMES.profitLoss, PROFIT_LOSS_ACCOUNT_PREFIXES),
      ...carry(trading.result, labels.grossProfit, labels.grossLoss),
    ],
    labels.profitLoss,
  );
  const balanceSheet = balanceStatementRows(
    [
      ...rowsOf(FINAL_ACCOUNT_NAMES.balanceSheet, ['1', '2']),
      ...carry(profitLoss.result, labels.netProfit, labels.netLoss),
    ],
    labels.balanceSheet,
  );
  return {
    trading: { ...trading, grossProfit: trading.result },
    profitLoss: { ...profitLoss, netProfit: profitLoss.result },
    balanceSheet,
  };
}
