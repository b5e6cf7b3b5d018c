/** What manufacturing operations were planned to cost and yield, and what became of it: from the documents of this desktop. */
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';
import {
  byId,
  isWithin,
  linesOf,
  recordRows,
  type LocalCollections,
  type LocalPeriod,
  type LocalRecord,
} from './collections.ts';
import { explicitLineCost, extraCostsOf } from './local-stock.ts';

/**
 * A planned quantity must exceed this before anything is divided by it.
 */
const EPSILON = 1e-9;

export interface LocalManufacturingVariance {
  id: unknown;
  operationNumber: unknown;
  plannedCost: number;
  actualCost: number;
  /** Positive: it cost more than planned. Without a plan, all that it cost. */
  varianceCost: number;
  yieldPercent: number;
}

/**
 * Adds up unrounded and gives 0 for an empty list; rounding is left to the caller.
 */
const sumOf = (lines: readonly LocalRecord[], read: (line: LocalRecord) => number): number =>
  lines.reduce((sum, line) => sum + read(line), 0);

const quantityOf = ({ quantity }: LocalRecord): number => storedNumber(quantity);

/**
 * Each operation in the period is set against its order, and where the order is silent, against
 * its model.
 */
export function localManufacturingVariance(
  collections: LocalCollections,
  filters: LocalPeriod = {},
): LocalManufacturingVariance[] {
  const orders = byId(recordRows(collections['manufacturing-order']));
  const models = byId(recordRows(collections['manufacturing-bom']));
  return recordRows(collections['manufacturing-operation'])
    .filter(({ operationDate }) => isWithin(operationDate, filters))
    .map((operation) => {
      const order = orders.get(cleanText(operation.orderId));
      // The order's model goes before the one named on the operation.
      const model = models.get(cleanText(order?.bomId || operation.bomId));
      // A planned quantity of 0 counts as none, as does a planned cost of 0, and the model's
      // figure is used instead. With neither, the plan is 0.
      const plannedQuantity = storedNumber(order?.plannedQuantity || model?.outputQuantity);
      const plannedCost = round(storedNumber(order?.plannedCost || model?.plannedCost));
      // Quantity and cost are both per entered unit, so no conversion is needed between them.
      const consumed = sumOf(
        linesOf(operation, 'consumedItems'),
        (line) => quantityOf(line) * explicitLineCost(line),
      );
      const produced = sumOf(linesOf(operation, 'producedItems'), quantityOf);
      const actualCost = round(consumed + extraCostsOf(operation));
      // Planned 200 and spent 230 gives a variance of 30; 38 made of 40 planned is a yield of 95.
      // Without a planned quantity the yield is 0.
      return {
        id: operation.id,
        operationNumber: operation.operationNumber,
        plannedCost,
        actualCost,
        varianceCost: round(actualCost - plannedCost),
        yieldPercent: plannedQuantity > EPSILON ? round((produced / plannedQuantity) * 100) : 0,
      };
    });
}
