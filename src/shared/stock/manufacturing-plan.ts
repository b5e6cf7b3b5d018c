/** A production model scaled to a wanted quantity, and how productive operations were. */
import { cleanNumber } from '../numbers.ts';
import { round } from '../values.ts';

const QUANTITY_DECIMALS = 6;
const roundQuantity = (value: number) => round(value, QUANTITY_DECIMALS);
const positive = (value: unknown) => Math.max(cleanNumber(value), 0);

export interface ModelOutput {
  itemName?: unknown;
  materialId?: unknown;
  unitName?: unknown;
  quantity?: unknown;
  outputQuantity?: unknown;
  allocationPercent?: unknown;
}

export interface ModelLine {
  plannedQuantity?: unknown;
  wastePercent?: unknown;
}

export interface ProductionModel<Line extends ModelLine = ModelLine> {
  outputs?: readonly ModelOutput[] | null;
  outputItemName?: unknown;
  outputMaterialId?: unknown;
  outputUnitName?: unknown;
  outputQuantity?: unknown;
  lines?: readonly Line[] | null;
}

export function scaleManufacturingPlan<Line extends ModelLine>(
  model: ProductionModel<Line>,
  targetOutputQuantity?: unknown,
) {
  const outputs: readonly ModelOutput[] = model.outputs?.length
    ? model.outputs
    : [
        {
          itemName: model.outputItemName,
          materialId: model.outputMaterialId,
          unitName: model.outputUnitName,
          quantity: model.outputQuantity,
          allocationPercent: 100,
        },
      ];
  const base = positive(cleanNumber(model.outputQuantity) || outputs[0]?.quantity);
  const target = positive(cleanNumber(targetOutputQuantity) || base);
  const scaleFactor = base > 0 ? target / base : 1;
  const inputs = (model.lines ?? []).map((line) => {
    const netQuantity = roundQuantity(positive(line.plannedQuantity) * scaleFactor);
    const wasteQuantity = roundQuantity((netQuantity * positive(line.wastePercent)) / 100);
    return { ...line, netQuantity, wasteQuantity, quantity: roundQuantity(netQuantity + wasteQuantity) };
  });
  return {
    scaleFactor,
    targetPrimaryOutputQuantity: roundQuantity(target),
    plannedInputQuantity: roundQuantity(inputs.reduce((sum, line) => sum + line.quantity, 0)),
    inputs,
    outputs: outputs.map((output) => ({
      ...output,
      quantity: roundQuantity(
        (cleanNumber(output.quantity) || cleanNumber(output.outputQuantity)) * scaleFactor,
      ),
      allocationPercent: positive(output.allocationPercent) || (outputs.length === 1 ? 100 : 0),
    })),
  };
}

export interface ManufacturingSummary {
  quantitiesComparable?: unknown;
  operationCount?: unknown;
  actualInputQuantity?: unknown;
  actualOutputQuantity?: unknown;
  scrapQuantity?: unknown;
  actualCost?: unknown;
}

/** Figures of materials in different units can't be compared: they are null. */
export function computeProductivityMetrics<Summary extends ManufacturingSummary>(summary: Summary) {
  const quantitiesComparable = summary.quantitiesComparable === true;
  const quantity = (value: unknown) => (quantitiesComparable ? cleanNumber(value) : null);
  const ratio = (part: number | null, whole: number | null) => (part !== null && whole ? part / whole : null);
  const percent = (share: number | null) => (share === null ? null : share * 100);
  const input = quantity(summary.actualInputQuantity);
  const output = quantity(summary.actualOutputQuantity);
  const scrap = quantity(summary.scrapQuantity);
  const actualCost = cleanNumber(summary.actualCost);
  const positiveInput = input !== null && input > 0 ? input : null;
  const positiveOutput = output !== null && output > 0 ? output : null;
  return {
    ...summary,
    quantitiesComparable,
    operationCount: cleanNumber(summary.operationCount),
    actualInputQuantity: input,
    actualOutputQuantity: output,
    scrapQuantity: scrap,
    actualCost,
    productivityPercent: percent(ratio(output, positiveInput)),
    wastePercent: percent(ratio(scrap, positiveInput)),
    costPerOutputUnit: ratio(actualCost, positiveOutput),
  };
}
