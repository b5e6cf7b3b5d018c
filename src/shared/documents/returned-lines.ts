/** What comes back with a part of an invoiced line: the same part of its gifts, its discount and its addition. */
import { QUANTITY_DECIMALS, type LeftOfSource } from './invoice-calculation.ts';
import { cleanNumber } from '../numbers.ts';
import { MONEY_DECIMALS, round } from '../values.ts';

export interface ReturnableAmounts {
  quantity: number;
  giftQuantity: number;
  discountValue: number;
  additionValue: number;
}

export const NOTHING_RETURNED: ReturnableAmounts = {
  quantity: 0,
  giftQuantity: 0,
  discountValue: 0,
  additionValue: 0,
};

/** Whoever types a quantity with few decimals may still return the whole. */
export const RETURN_TOLERANCE = 0.0001;

/** The same amounts in another unit, `count` of which make one of theirs. */
export const countedIn = <Amounts extends ReturnableAmounts>(amounts: Amounts, count: number): Amounts => ({
  ...amounts,
  quantity: amounts.quantity * count,
  giftQuantity: amounts.giftQuantity * count,
});

export const getReturnableQuantity = (line: ReturnableAmounts, returned = NOTHING_RETURNED): number =>
  round(line.quantity - returned.quantity, QUANTITY_DECIMALS);

/** What the other returns of an invoice have left of it. */
export interface LeftOfInvoice extends LeftOfSource {
  /** Of all its lines together, each in the unit in which it was sold. */
  quantity: number;
}

/** Who takes the last goods back also gives back the last of the money. */
export const leftFor = (
  lines: readonly { quantity: unknown; sourceLineId?: unknown }[],
  left: LeftOfInvoice | undefined,
): LeftOfSource | undefined => {
  const returned = lines.reduce((sum, line) => sum + (line.sourceLineId ? cleanNumber(line.quantity) : 0), 0);
  return left && returned >= left.quantity - RETURN_TOLERANCE ? left : undefined;
};

/**
 * The last return takes what is left, so that all of them together come to the whole line. Until then gifts come back whole:
 * nobody brings a third of one.
 */
export function getReturnedShare(
  line: ReturnableAmounts,
  quantity: number,
  returned = NOTHING_RETURNED,
): ReturnableAmounts {
  const isRest = quantity >= getReturnableQuantity(line, returned) - RETURN_TOLERANCE;
  const share = (key: keyof ReturnableAmounts, decimals = MONEY_DECIMALS) =>
    round(Math.max(isRest ? line[key] - returned[key] : (line[key] * quantity) / line.quantity, 0), decimals);
  const gifts = share('giftQuantity', QUANTITY_DECIMALS);
  return {
    quantity,
    giftQuantity: isRest ? gifts : Math.floor(gifts),
    discountValue: share('discountValue'),
    additionValue: share('additionValue'),
  };
}
