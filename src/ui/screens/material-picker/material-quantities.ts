/** The quantities beside the materials of a picker, read for the rows that it draws. */

import { useEffect, useState } from 'react';
import type { StockSum } from '../../../contract/document-lists.ts';
import type { MaterialCard } from '../../../contract/records.ts';
import { materialKeyOf } from '../../../shared/stock/materials.ts';
import {
  computeMaterialQuantities,
  getStockBucket,
  type WarehouseStockMap,
} from '../../../shared/stock/stock-replay.ts';
import { ask } from '../../bridge.ts';

/** Each in its default unit, and only where nothing was ever moved in that one, whatever there is in the others. */
export function quantitiesOf(
  materials: readonly MaterialCard[],
  sums: readonly StockSum[],
): Map<string, number> {
  const stock: WarehouseStockMap = new Map();
  for (const { materialId, itemName, unit, quantity } of sums) {
    const bucket = getStockBucket(stock, '', { materialId, item: itemName || '-', unit });
    if (bucket) bucket.quantity += quantity;
  }
  return computeMaterialQuantities(materials, stock);
}

const nothing: ReadonlyMap<string, number> = new Map();

/** Whoever scrolls past a row doesn't read it. */
const PAUSE_MS = 40;

/** With another place or list, be it of the same content, all that was read is read again. */
export function useMaterialQuantities(place: { warehouseName: string }, list: readonly MaterialCard[]) {
  const [drawn, setDrawn] = useState<readonly MaterialCard[]>([]);
  const [known, setKnown] = useState({ place, list, quantities: nothing });
  const quantities = known.place === place && known.list === list ? known.quantities : nothing;

  useEffect(() => {
    const wanted = drawn.filter((material) => !quantities.has(materialKeyOf(material)));
    if (wanted.length === 0) return;
    let isLatest = true;
    const read = async () => {
      const materialIds = wanted.map(({ id }) => id);
      const answer = await ask('getMaterialQuantities', { materialIds, warehouseName: place.warehouseName });
      // What can't be read stays empty: a zero would say that there is nothing.
      if (!isLatest || !answer.ok) return;
      setKnown({ place, list, quantities: new Map([...quantities, ...quantitiesOf(wanted, answer.stock)]) });
    };
    const timer = setTimeout(() => void read(), PAUSE_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [drawn, quantities, place, list]);
  return { quantities, setDrawn };
}
