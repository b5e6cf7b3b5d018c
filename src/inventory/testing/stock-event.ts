/** Stock events for tests and measurements. */
import {
  makeSourceCostKey,
  STOCK_SOURCE_TYPES,
  type StockCostEvent,
  type StockCostSourceType,
} from '../stock-events.ts';

/** A movement of material 1 in warehouse 1; with a `cost` the document itself says what a unit cost. */
export function makeStockEvent(
  sourceType: StockCostSourceType,
  id: number,
  baseQuantity: number,
  { cost, ...more }: Partial<StockCostEvent> & { cost?: number },
): StockCostEvent {
  const { direction, priority, subOrder, costKind } = STOCK_SOURCE_TYPES[sourceType];
  return {
    movementKey: `${sourceType}:${id}`,
    sourceType,
    sourceId: id,
    documentId: id,
    sourceLineId: id,
    sourceNumber: '',
    postingDate: '',
    createdAt: '',
    sourcePriority: priority,
    subOrder,
    lineNo: 1,
    direction,
    materialId: 1,
    materialKey: 'id:1',
    itemName: '',
    enteredUnitName: '',
    baseUnitName: '',
    conversionFactor: 1,
    enteredQuantity: baseQuantity,
    baseQuantity,
    conversionSource: 'configured',
    warehouseId: 1,
    warehouseName: '',
    warehouseKey: 'id:1',
    currencyName: 'USD',
    exchangeRate: 1,
    hasExplicitUnitCost: cost !== undefined,
    explicitUnitCostBase: cost ?? 0,
    explicitCostSource: cost === undefined ? '' : `${sourceType}-cost`,
    fallbackUnitCostBase: 0,
    sourceCostKey: costKind ? makeSourceCostKey(costKind, id) : '',
    originalCostKey: '',
    originalSourceLineId: null,
    sourceUnitPrice: 0,
    sourceLineTotal: 0,
    transferGroupKey: '',
    manufacturingGroupKey: '',
    allocationPercent: 0,
    extraCostBase: 0,
    ...more,
  };
}
