/** What a production model or an order puts into an operation. */

import type { ManufacturingBom } from '../../../contract/manufacturing-records.ts';
import type { ManufacturingOrder } from '../../../contract/production-records.ts';
import { scaleManufacturingPlan } from '../../../shared/stock/manufacturing-plan.ts';
import { cleanText } from '../../../shared/values.ts';
import { shareText } from '../../kits/stock-lines/product-lines.ts';
import type { MaterialLine } from '../../kits/stock-lines/stock-line.ts';
import { linesOf, quantityText, type OperationState } from './operation-form.ts';

/** What an operation takes of its order. */
export type PlannedOrder = Pick<
  ManufacturingOrder,
  'id' | 'bomId' | 'warehouseName' | 'plannedQuantity' | 'actualQuantity' | 'plannedCost'
>;

export const remainingOf = ({ plannedQuantity, actualQuantity }: PlannedOrder): number =>
  Math.max(plannedQuantity - actualQuantity, 0);

interface PlannedMaterial {
  itemName?: unknown;
  materialId?: unknown;
  unitName?: unknown;
  quantity: number;
}

const materialCells = ({ itemName, materialId, unitName, quantity }: PlannedMaterial): MaterialLine => ({
  id: 0,
  item: cleanText(itemName),
  materialId: cleanText(materialId),
  unit: cleanText(unitName),
  quantity: quantityText(quantity),
});

/** The lines of the model, for its own quantity or another one. */
function plannedLines(model: ManufacturingBom, quantity?: number): Partial<OperationState> {
  const plan = scaleManufacturingPlan(model, quantity);
  const consumed = plan.inputs.map((line) => ({ ...materialCells(line), storedValue: null }));
  const produced = plan.outputs.map((output) => ({
    ...materialCells(output),
    share: shareText(output.allocationPercent),
  }));
  return {
    ...(consumed.length > 0 && {
      consumed: linesOf('consumed', consumed),
      plannedInputQuantity: plan.plannedInputQuantity,
    }),
    produced: linesOf('produced', produced),
    plannedOutputQuantity: plan.outputs[0]?.quantity ?? 0,
  };
}

/** What so much of an order was to cost. */
const plannedCostOf = ({ plannedQuantity, plannedCost }: PlannedOrder, quantity: number): number =>
  plannedQuantity > 0 ? (plannedCost * quantity) / plannedQuantity : plannedCost;

/** Of its own order one batch is planned. An order of another model is left, and what it was to cost with it. */
export function applyManufacturingBom(
  model: ManufacturingBom,
  order: PlannedOrder | undefined,
): Partial<OperationState> {
  const lines = plannedLines(model);
  const ofOrder =
    order?.bomId === model.id
      ? { plannedCost: plannedCostOf(order, lines.plannedOutputQuantity ?? 0) }
      : { productionOrderId: '', plannedCost: 0 };
  return { bomId: String(model.id), ...(order && ofOrder), ...lines };
}

/** What is left to produce; where nothing is left, the whole quantity once more. */
export function applyProductionOrder(
  order: PlannedOrder,
  model: ManufacturingBom | undefined,
): Partial<OperationState> {
  const target = remainingOf(order) || order.plannedQuantity;
  const warehouse = cleanText(order.warehouseName);
  return {
    productionOrderId: String(order.id),
    ...(warehouse && { outputWarehouseName: warehouse, inputWarehouseName: warehouse }),
    plannedCost: plannedCostOf(order, target),
    ...(model && { bomId: String(model.id), ...plannedLines(model, target) }),
  };
}
