/** What a piece of opening stock costs: host and window must agree, or the window shows a total that isn't stored. */

import { UNIT_PRICE_DECIMALS } from '../documents/invoice-calculation.ts';
import { cleanNumber } from '../numbers.ts';
import { cleanText, round } from '../values.ts';

/** Those of typed costs, and enough for a third. Of very many pieces the cost needs all to lead back to the total. */
const DECIMALS = [2, 3, 4, 8, UNIT_PRICE_DECIMALS];

/** A total wins over the cost of a piece. Only the total is stored: 33.333 comes back as it was typed, and not as 33.333005. */
export function getOpeningPrice(line: { quantity: unknown; cost: unknown; total?: unknown }): number {
  const quantity = cleanNumber(line.quantity);
  if (!cleanText(line.total) || !(quantity > 0)) return cleanNumber(line.cost);
  const total = cleanNumber(line.total);
  const prices = DECIMALS.map((decimals) => round(total / quantity, decimals));
  return prices.find((price) => round(price * quantity) === round(total)) ?? prices.at(-1)!;
}
