/** What manufacturing operations cost in the end, read back from their stock movements. */
import { roundNumber, toNumber } from './stock-events.ts';
import { wholeNumber } from '../shared/numbers.ts';
import { readField } from '../shared/values.ts';

type ManufacturingSourceType = 'manufacturing_input' | 'manufacturing_output';

export interface ManufacturingCostSync {
  lines: {
    operationId: number;
    lineId: number;
    sourceType: ManufacturingSourceType;
    enteredQuantity: number;
    lineTotal: number;
    unitCost: number;
  }[];
  operations: { operationId: number; consumedTotal: number; producedTotal: number }[];
}

const isManufacturing = (value: unknown): value is ManufacturingSourceType =>
  value === 'manufacturing_input' || value === 'manufacturing_output';

export function buildManufacturingCostSync(movements: readonly object[]): ManufacturingCostSync {
  const lines: ManufacturingCostSync['lines'] = [];
  const operations = new Map<number, ManufacturingCostSync['operations'][number]>();
  for (const movement of movements) {
    const whole = (column: string) => wholeNumber(readField(movement, column));
    const operationId = whole('source_id');
    const lineId = whole('source_line_id');
    const sourceType = readField(movement, 'source_type');
    if (!operationId || !lineId || !isManufacturing(sourceType)) continue;

    const enteredQuantity = Math.abs(toNumber(readField(movement, 'entered_quantity')));
    const valueDelta = toNumber(readField(movement, 'value_delta_base'));
    // Below zero where the last stock of a material was worth less than nothing.
    const lineTotal = sourceType === 'manufacturing_input' ? 0 - valueDelta : valueDelta;
    const unitCost = enteredQuantity > 0 ? roundNumber(lineTotal / enteredQuantity) : 0;
    lines.push({ operationId, lineId, sourceType, enteredQuantity, lineTotal, unitCost });

    const operation = operations.get(operationId) ?? { operationId, consumedTotal: 0, producedTotal: 0 };
    const total = sourceType === 'manufacturing_input' ? 'consumedTotal' : 'producedTotal';
    operation[total] = roundNumber(operation[total] + lineTotal);
    operations.set(operationId, operation);
  }
  return { lines, operations: [...operations.values()] };
}

/** Without a planned cost there is no variance. */
export function calculateManufacturingCostVariance(plannedCost: unknown, actualCost: unknown): number {
  const planned = Math.max(toNumber(plannedCost), 0);
  return planned > 0 ? roundNumber(Math.max(toNumber(actualCost), 0) - planned) : 0;
}
