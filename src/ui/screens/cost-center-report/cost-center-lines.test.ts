import { expect, test } from 'vitest';
import type { CostCenterMovement } from '../../../contract/master-data.ts';
import { centerLines, centerTotals } from './cost-center-lines.ts';

const movement = (
  costCenterId: number,
  accountId: number,
  currencyName: string,
  debit: number,
  credit = 0,
): CostCenterMovement => ({
  ...{ movementDate: '2026-01-01', documentNumber: 'JE-0001', sourceType: 'journal', lineNo: 1 },
  ...{
    accountId,
    account: `حساب ${accountId}`,
    costCenterId,
    centerCode: String(costCenterId),
    centerName: '',
  },
  ...{ currencyName, description: '', debit, credit },
});
const rows = [
  movement(10, 1, 'USD', 100),
  movement(2, 1, 'USD', 0, 30),
  movement(10, 1, 'SYP', 14_500),
  movement(10, 1, 'USD', 50),
];

test('every currency has its own balance', () => {
  expect(centerLines('ledger', rows).map(({ balance }) => balance)).toEqual([
    100,
    100 - 30,
    14_500,
    100 - 30 + 50,
  ]);
  expect(
    centerLines('balance', rows).map((line) => [line.centerCode, line.currencyName, line.balance]),
  ).toEqual([
    ['2', 'USD', -30],
    ['10', 'USD', 100 + 50],
    ['10', 'SYP', 14_500],
  ]);
  expect(centerLines('activity', rows).map(({ count }) => count)).toEqual([1, 2, 1]);
  expect(centerTotals(rows).map(({ balance }) => balance)).toEqual([100 - 30 + 50, 14_500]);
});
