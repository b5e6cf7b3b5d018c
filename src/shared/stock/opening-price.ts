/** What a piece of opening stock costs: host and window must agree, or the window shows a total that isn't stored. */

import { UNIT_PRICE_DECIMALS } from '../documents/invoice-calculation.ts';
import { cleanNumber } from '../numbers.ts';
import { cleanText, round } from '../values.ts';

const ENOUGH_DECIMALS = 8;

/** A total wins over the cost of a piece. Of very many pieces that cost needs all its decimals to lead back to it. */
export function getOpeningPrice(line: { quantity: unknown; cost: unknown; total?: unknown }): number {
  const quantity = cleanNumber(line.quantity);
  if (!cleanText(line.total) || !(quantity > 0)) return cleanNumber(line.cost);
  const total = cleanNumber(line.total);
  const price = round(total / quantity, ENOUGH_DECIMALS);
  return round(price * quantity) === round(total) ? price : round(total / quantity, UNIT_PRICE_DECIMALS);
}
