/**
 * The movements of cost centres as the three forms of their report show them. Amounts stand in the currencies of their
 * lines, and two currencies are never added up: each has lines, a balance and totals of its own.
 */

import type { CostCenterMovement } from '../../../contract/master-data.ts';
import { compareCenterCodes } from '../cost-center-directory/cost-center-tree.ts';

export interface CenterLine extends CostCenterMovement {
  id: string;
  /** Movements that the line sums up. */
  count: number;
  balance: number;
}

export type CenterReportType = 'ledger' | 'activity' | 'balance';

/** `trial` shows what `balance` does. */
export const centerReportType = (type: string): CenterReportType =>
  type === 'ledger' || type === 'activity' ? type : 'balance';

/** One line for each group, in the order in which they first appear. */
function sumUp(
  rows: readonly CostCenterMovement[],
  keyOf: (row: CostCenterMovement) => unknown,
): CenterLine[] {
  const lines = new Map<string, CenterLine>();
  for (const row of rows) {
    const id = `${String(keyOf(row))}|${row.currencyName}`;
    const line = lines.get(id) ?? { ...row, id, debit: 0, credit: 0, count: 0, balance: 0 };
    line.debit += row.debit;
    line.credit += row.credit;
    line.balance = line.debit - line.credit;
    line.count += 1;
    lines.set(id, line);
  }
  return [...lines.values()];
}

export const activityOf = ({ debit, credit }: CenterLine): number => debit + credit;

export function centerLines(type: CenterReportType, rows: readonly CostCenterMovement[]): CenterLine[] {
  if (type === 'activity') {
    return sumUp(rows, ({ costCenterId }) => costCenterId).sort(
      (left, right) => activityOf(right) - activityOf(left),
    );
  }
  if (type === 'balance') {
    return sumUp(
      rows,
      ({ costCenterId, accountId, account }) => `${costCenterId}|${accountId || account}`,
    ).sort(compareCenterCodes);
  }
  const balances = new Map<string, number>();
  return rows.map((row, index) => {
    const balance = (balances.get(row.currencyName) ?? 0) + row.debit - row.credit;
    balances.set(row.currencyName, balance);
    return { ...row, id: String(index), count: 1, balance };
  });
}

/** One for each currency. */
export const centerTotals = (rows: readonly CostCenterMovement[]): CenterLine[] => sumUp(rows, () => '');
