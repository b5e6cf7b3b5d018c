import { expect, test } from 'vitest';
import { createAccountDirectory, standAloneAccount } from '../../shared/documents/posting-rules.ts';
import { balanceStatementRows, buildFinalStatements, listTrialBalance } from './statements.ts';

const row = (accountNumber: string, debit: number, credit = 0, accountName = '') => ({
  accountNumber,
  accountName,
  debit,
  credit,
});

test('accounts are listed by the value of their numbers, and one number under two names twice', () => {
  const movements = [
    row('121', 5),
    row('13', 2),
    row('121', 0, 5),
    row('13', 1, 0, 'ب'),
    row('13', 1, 0, 'ا'),
    row('9', 0),
  ];
  expect(
    listTrialBalance(movements).map((account) => [
      account.accountNumber,
      account.accountName,
      account.balance,
    ]),
  ).toEqual([
    ['13', '', 2],
    ['13', 'ا', 1],
    ['13', 'ب', 1],
    ['121', '', 0],
  ]);
});

test('a result makes both sides equal, and goes on to the next statement', () => {
  expect(balanceStatementRows([row('31', 40), row('41', 0, 100)], 'مجمل الربح')).toEqual({
    rows: [row('31', 40), row('41', 0, 100), { ...row('', 60, 0, 'مجمل الربح'), isResult: true }],
    result: 100 - 40,
    debit: 100,
    credit: 100,
    isBalanced: true,
  });
  const accounts = listTrialBalance([row('31', 40), row('41', 0, 100), row('501', 90), row('131', 0, 30)]);
  const { trading, profitLoss, balanceSheet } = buildFinalStatements(accounts, { byNumber: new Map() });
  expect([trading.grossProfit, profitLoss.netProfit, balanceSheet.result]).toEqual([60, 60 - 90, 0]);
  expect(profitLoss.rows.map(({ accountName }) => accountName)).toEqual([
    '',
    'مجمل الربح من المتاجرة',
    'صافي الربح أو الخسارة',
  ]);
  expect(balanceSheet.rows.at(-1)).toEqual(row('', 30, 0, 'صافي الخسارة'));
});

test('the card of an account says where it closes, however it is spelled; its number only where the card is silent', () => {
  const { byNumber } = createAccountDirectory(
    [
      ['900', 'الارباح والخسائر'],
      ['501', 'الميزانية'],
      ['601', ''],
      ['41', 'حساب آخر'],
    ].map(([number = '', finalAccountName = '']) => ({ ...standAloneAccount(number, ''), finalAccountName })),
  );
  const accounts = ['900', '501', '601', '41', '802', '115', ''].map((number) => ({
    ...row(number, 1),
    balance: 1,
  }));
  const { trading, profitLoss, balanceSheet } = buildFinalStatements(accounts, { byNumber });
  const numbers = [trading, profitLoss, balanceSheet].map(({ rows }) =>
    rows.map(({ accountNumber }) => accountNumber).filter(Boolean),
  );
  expect(numbers).toEqual([[], ['900', '601', '802'], ['501', '115']]);
});
