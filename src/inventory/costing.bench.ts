/** One million stock movements, as a company of some years has them. */
import { replayMovingWeightedAverage } from './moving-average.ts';
import type { StockCostEvent, StockCostSourceType } from './stock-events.ts';
import { measure } from '../shared/testing/measure.ts';
import { createRandom } from '../shared/testing/random.ts';
import { makeStockEvent } from './testing/stock-event.ts';

const WAREHOUSES = 5;

/**
 * Kind after kind and each in the order of its days, as they are read from the tables. The first purchases fill each warehouse: no
 * sale of more than there is was ever saved.
 */
function makeStockEvents(count: number): StockCostEvent[] {
  const random = createRandom(4);
  const kinds: StockCostSourceType[] = ['purchase', 'sale', 'sales_return', 'purchase_return'];
  // All lines of a material share the key that the catalog holds.
  const materialKeys = random.list(Math.ceil(count / 200), (index) => `id:${index + 1}`);
  const ofKind = count / kinds.length;
  const fillings = materialKeys.length * WAREHOUSES;
  return kinds.flatMap((sourceType, kind) =>
    random.list(ofKind, (index) => {
      const isFilling = sourceType === 'purchase' && index < fillings;
      const passed = isFilling ? 0 : Math.ceil((index * 1000) / ofKind);
      const day = new Date(Date.UTC(2024, 0, 1 + passed)).toISOString();
      return makeStockEvent(sourceType, kind * ofKind + index, isFilling ? 5000 : random.between(1, 50), {
        postingDate: day.slice(0, 10),
        createdAt: day,
        materialKey: isFilling ? materialKeys[index % materialKeys.length]! : random.pick(materialKeys),
        warehouseKey: `id:${isFilling ? 1 + Math.floor(index / materialKeys.length) : random.whole(1, WAREHOUSES + 1)}`,
        cost: sourceType === 'purchase' ? random.between(1, 90) : undefined,
      });
    }),
  );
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
