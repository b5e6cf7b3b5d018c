/** Debit, credit and balance: the columns of every accounting report, and what they come to. */

import { formatAmount, formatAmountFixed2 } from '../../../shared/formats.ts';
import type { SummaryItem } from '../../controls/report-parts.tsx';
import type { Column } from '../../controls/table.tsx';

interface Balanced {
  debit: number;
  credit: number;
  balance: number;
}

/** Empty for zero: the side that a movement leaves alone. */
export const balanceColumns: readonly Column<Balanced>[] = [
  { id: 'debit', label: 'مدين', kind: 'num', width: 'amount', value: ({ debit }) => formatAmount(debit) },
  {
    id: 'credit',
    label: 'دائن',
    kind: 'num',
    width: 'amount',
    value: ({ credit }) => formatAmount(Math.abs(credit)),
  },
  {
    id: 'balance',
    label: 'الرصيد',
    kind: 'num',
    width: 'amount',
    value: ({ balance }) => formatAmount(balance),
  },
];

interface BalancedAccount extends Balanced {
  accountNumber: string;
  accountName: string;
}

/** One row for each account: a figure in every column, zero too. */
export const accountColumns = (nameLabel: string): readonly Column<BalancedAccount>[] => [
  {
    id: 'number',
    label: 'رقم الحساب',
    kind: 'code',
    width: 120,
    value: ({ accountNumber }) => accountNumber || '-',
  },
  { id: 'name', label: nameLabel, value: ({ accountName }) => accountName || '-' },
  ...balanceColumns.map((column) => ({
    ...column,
    value: (row: Balanced) => column.value(row) || formatAmountFixed2(0),
  })),
];

export function balanceTotals(rows: readonly Balanced[], balance = 'الرصيد'): SummaryItem[] {
  const sum = (side: 'debit' | 'credit') => rows.reduce((total, row) => total + row[side], 0);
  const [debit, credit] = [sum('debit'), sum('credit')];
  return [
    { label: 'مدين', value: formatAmountFixed2(debit) },
    { label: 'دائن', value: formatAmountFixed2(Math.abs(credit)) },
    { label: balance, value: formatAmountFixed2(debit - credit), emphasis: true },
  ];
}
