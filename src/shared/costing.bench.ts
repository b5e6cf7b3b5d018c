/** One million stock movements, as a company of some years has them. */
import { replayMovingWeightedAverage } from './moving-average.ts';
import { STOCK_SOURCE_TYPES, type StockCostEvent, type StockCostSourceType } from './stock-events.ts';
import { measure } from './testing/measure.ts';
import { createRandom } from './testing/random.ts';

/** Kind after kind and each in the order of its days, as they are read from the tables. */
export function makeStockEvents(count: number): StockCostEvent[] {
  const random = createRandom(4);
  const kinds: StockCostSourceType[] = ['purchase', 'sale', 'sales_return', 'purchase_return'];
  // All lines of a material share the key that the catalog holds.
  const materialKeys = random.list(Math.ceil(count / 200), (index) => `id:${index + 1}`);
  return kinds.flatMap((sourceType, kind) => {
    const { direction, priority, subOrder, costKind } = STOCK_SOURCE_TYPES[sourceType];
    const ofKind = count / kinds.length;
    return random.list(ofKind, (index): StockCostEvent => {
      const id = kind * ofKind + index;
      const day = new Date(Date.UTC(2024, 0, 1 + Math.floor((index * 1000) / ofKind))).toISOString();
      return {
        movementKey: `${sourceType}:${id}`,
        sourceType,
        sourceId: id,
        documentId: id,
        sourceLineId: id,
        sourceNumber: '',
        postingDate: day.slice(0, 10),
        createdAt: day,
        sourcePriority: priority,
        subOrder,
        lineNo: 1,
        direction,
        materialId: 1,
        materialKey: random.pick(materialKeys),
        itemName: '',
        enteredUnitName: '',
        baseUnitName: '',
        conversionFactor: 1,
        enteredQuantity: 1,
        baseQuantity: random.between(1, 50),
        conversionSource: 'configured',
        warehouseId: 1,
        warehouseName: '',
        warehouseKey: `id:${random.whole(1, 5)}`,
        currencyName: 'USD',
        exchangeRate: 1,
        hasExplicitUnitCost: sourceType === 'purchase',
        explicitUnitCostBase: random.between(1, 90),
        explicitCostSource: 'purchase-cost',
        fallbackUnitCostBase: 0,
        sourceCostKey: `${costKind}:${id}`,
        originalCostKey: '',
        originalSourceLineId: null,
        sourceUnitPrice: 0,
        sourceLineTotal: 0,
        transferGroupKey: '',
        manufacturingGroupKey: '',
        allocationPercent: 0,
        extraCostBase: 0,
      };
    });
  });
}

/** A tenth of the size beside the full one: the cost must grow with the company, not faster. */
export default function bench(row: (name: string, value: string, budget?: string) => void): void {
  for (const [count, budget] of [
    [100_000, ''],
    [1_000_000, '600 ms'],
  ] as const) {
    const events = makeStockEvents(count);
    row(
      `Costing of ${count.toLocaleString('en')} movements`,
      measure(() => replayMovingWeightedAverage(events)),
      budget,
    );
  }
}
