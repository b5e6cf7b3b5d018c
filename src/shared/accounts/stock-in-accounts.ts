/**
 * Opening and closing stock in the final accounts. Purchases and sales are posted at their prices, so the trading account
 * needs what was in stock before and after; the balance sheet shows the second as an asset.
 */
import { roundToBase } from '../currencies/decimals.ts';
import { EPSILON } from '../documents/posting-rules.ts';

export interface StockValues {
  /** Whether any stock has moved by the end of the period. */
  available: boolean;
  opening: number;
  closing: number;
  /** Entered as beginning inventory within the period. */
  beginning: number;
}

interface AccountAmounts {
  accountNumber: string;
  accountName: string;
  debit: number;
  credit: number;
}

/** What an account moved before the period or in it. */
export interface BookedAmounts extends AccountAmounts {
  source: 'auto' | 'journal' | 'opening';
  isBefore: boolean;
}

const accountNames = {
  '71': 'بضاعة أول المدة',
  '72': 'بضاعة آخر المدة',
  '1241': 'المخزون',
  '21199': 'مقابل بضاعة أول المدة',
} as const;

type StockAccount = keyof typeof accountNames;

/** What the owners have in the stock stands in the final accounts alone: no entry is ever posted there. */
export const isStockCounterpart = ({ accountNumber, accountName }: AccountAmounts): boolean =>
  accountNumber === '21199' && accountName === accountNames['21199'];

function move(amount: number, debited: StockAccount, credited: StockAccount): AccountAmounts[] {
  const value = roundToBase(Math.abs(amount));
  if (value <= EPSILON) return [];
  const [debit, credit] = amount > 0 ? [debited, credited] : [credited, debited];
  return [
    { accountNumber: debit, accountName: accountNames[debit], debit: value, credit: 0 },
    { accountNumber: credit, accountName: accountNames[credit], debit: 0, credit: value },
  ];
}

export const buildInventoryPeriodRows = (openingValue: number, closingValue: number): AccountAmounts[] => [
  ...move(openingValue, '71', '1241'),
  ...move(closingValue, '1241', '72'),
];

const balanceOf = (movements: readonly BookedAmounts[], ...accountNumbers: string[]): number =>
  movements
    .filter(({ accountNumber }) => accountNumbers.includes(accountNumber))
    .reduce((sum, { debit, credit }) => sum + debit - credit, 0);

/** Raw materials and finished goods: manufacturing posts there what it consumes and spends. */
export const MANUFACTURING_ACCOUNTS = ['12401', '12402'] as const;

const heldIn = (movements: readonly BookedAmounts[]): number =>
  balanceOf(movements, ...MANUFACTURING_ACCOUNTS);

type NameOfCard = (accountNumber: string) => string | undefined;

/** An account stands in one row with what was booked there. The owners' counterpart has no card, and the year's end knows its name. */
const nameByCards = (rows: readonly AccountAmounts[], nameOf: NameOfCard): AccountAmounts[] =>
  rows.map((row) => ({
    ...row,
    accountName: (!isStockCounterpart(row) && nameOf(row.accountNumber)) || row.accountName,
  }));

/** All movements up to the end of the period. What entries have brought into the stock accounts isn't brought in again. */
export function buildInventoryRows(
  { available, opening, closing, beginning }: StockValues,
  movements: readonly BookedAmounts[],
  nameOf: NameOfCard = () => undefined,
): AccountAmounts[] {
  if (!available) return [];
  const entries = movements.filter(({ source, isBefore }) => source !== 'auto' && !isBefore);
  const heldFromStart = heldIn(entries.filter(({ source }) => source === 'opening'));
  const unposted = Math.max(beginning - Math.max(balanceOf(entries, '71'), 0), 0) - heldFromStart;
  // Below zero when products cost more than the stock that is left, which stands in the accounts of manufacturing.
  const side = Math.sign(unposted);
  const posted = side * Math.max(Math.min(side * unposted, side * balanceOf(entries, '1241')), 0);
  const rows = [
    ...buildInventoryPeriodRows(
      opening - heldIn(movements.filter(({ isBefore }) => isBefore)),
      closing - heldIn(movements),
    ),
    // Stock that no entry has brought in belongs to the owners, as the rest of what they began with.
    ...move(posted, '71', '1241'),
    ...move(unposted - posted, '71', '21199'),
  ];
  return nameByCards(rows, nameOf);
}
