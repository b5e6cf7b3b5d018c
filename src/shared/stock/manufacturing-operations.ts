/** Manufacturing operations: the newest ones hold lists of items and costs, older ones a single item and one warehouse. */

import { parseAmount, parseRate } from '../numbers.ts';
import { cleanText } from '../values.ts';

export const DEFAULT_WORKSHOP_WAREHOUSE = 'معمل';

interface OperationWarehouses {
  warehouseName?: unknown;
  outputWarehouseName?: unknown;
  inputWarehouseName?: unknown;
}

/** The warehouse that goods go out of: the raw materials. */
export const outputWarehouseOf = (operation: OperationWarehouses): string =>
  cleanText(operation.outputWarehouseName) ||
  cleanText(operation.warehouseName) ||
  DEFAULT_WORKSHOP_WAREHOUSE;

/** The warehouse that goods come into: the products. */
export const inputWarehouseOf = (operation: OperationWarehouses): string =>
  cleanText(operation.inputWarehouseName) ||
  cleanText(operation.warehouseName) ||
  cleanText(operation.outputWarehouseName) ||
  DEFAULT_WORKSHOP_WAREHOUSE;

type Maybe<Value> = Value | null | undefined;

const listOf = <Item>(items: Maybe<readonly Item[]>, single: Maybe<Item>): readonly Item[] =>
  items?.length ? items : single ? [single] : [];

export const consumedItemsOf = <Item>(operation: {
  consumedItems?: Maybe<readonly Item[]>;
  consumedItem?: Maybe<Item>;
}): readonly Item[] => listOf(operation.consumedItems, operation.consumedItem);

export const producedItemsOf = <Item>(operation: {
  producedItems?: Maybe<readonly Item[]>;
  producedItem?: Maybe<Item>;
}): readonly Item[] => listOf(operation.producedItems, operation.producedItem);

/** Costs beside the materials, in the company's currency. */
export const extraCostsTotal = (operation: {
  extraCosts?: Maybe<readonly { amountBase?: unknown; amount?: unknown; exchangeRate?: unknown }[]>;
}): number =>
  (operation.extraCosts ?? []).reduce((total, cost) => {
    const hasBaseAmount = Number.isFinite(Number.parseFloat(cleanText(cost.amountBase)));
    const amount = hasBaseAmount
      ? parseAmount(cost.amountBase)
      : parseAmount(cost.amount) * (parseRate(cost.exchangeRate) || 1);
    return total + amount;
  }, 0);
