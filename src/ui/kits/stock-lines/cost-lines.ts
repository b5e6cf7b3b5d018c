/** What products cost beside their materials: an account, what it was for, and the amount. */

import { formatRateText } from '../../../shared/formats.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { cleanText } from '../../../shared/values.ts';
import type { DocumentProblem } from '../document/use-document.ts';
import type { Answered, EntryColumn } from '../entry-grid/entry-grid.tsx';
import { formatted } from './line-columns.ts';

const AMOUNT_DECIMALS = 4;

export interface CostLine {
  id: number;
  account: string;
  accountId: string;
  description: string;
  amount: string;
}

export const blankCost = (id: number): CostLine => ({
  id,
  account: '',
  accountId: '',
  description: '',
  amount: '',
});

export const costAmountText = (amount: unknown): string =>
  cleanNumber(amount) ? formatRateText(amount, AMOUNT_DECIMALS) : '';

export const isCostBegun = ({ account, description, amount }: CostLine): boolean =>
  [account, description, amount].some((text) => cleanText(text) !== '');

/** Wages without an amount would be dropped in silence, and the products would cost too little. */
export function findOpenCost(costs: readonly CostLine[]): DocumentProblem | undefined {
  const open = costs.find(
    (cost) => isCostBegun(cost) && (cost.account.trim() === '' || cleanNumber(cost.amount) <= 0),
  );
  return (
    open && {
      message: 'اختر الحساب وأدخل مبلغاً أكبر من صفر لكل تكلفة إضافية',
      grid: 'costs',
      cell: { rowId: open.id, columnId: open.account.trim() === '' ? 'account' : 'amount' },
    }
  );
}

type FoundAccount<Line> = (line: Line, text: string) => Promise<Answered<Line>>;

export const costColumns = <Line extends CostLine>(
  /** What the typed text means. */
  find: FoundAccount<Line>,
  pick: FoundAccount<Line>,
) => ({
  account: {
    id: 'account',
    label: 'الحساب',
    text: ({ account }) => account,
    type: (_, account) => ({ account, accountId: '' }) as Partial<Line>,
    leave: (line, text) => (text.trim() === '' ? undefined : find(line, text)),
    open: pick,
    opensEmpty: true,
    isStop: true,
  } satisfies EntryColumn<Line>,
  description: {
    id: 'description',
    label: 'البيان',
    kind: 'statement',
    text: ({ description }) => description,
    type: (_, description) => ({ description }) as Partial<Line>,
    isStop: true,
  } satisfies EntryColumn<Line>,
  amount: {
    id: 'amount',
    label: 'المبلغ',
    kind: 'num',
    text: ({ amount }) => amount,
    type: (_, amount) => ({ amount }) as Partial<Line>,
    leave: formatted('amount', AMOUNT_DECIMALS),
    isStop: true,
  } satisfies EntryColumn<Line>,
});
