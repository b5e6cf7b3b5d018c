/** The quantities beside the materials of a picker, read for the rows that it draws. */

import { useEffect, useState } from 'react';
import type { MaterialCard } from '../../../contract/records.ts';
import type { StockPlace } from '../../../contract/stock-reports.ts';
import { ask } from '../../bridge.ts';

/** In base units, by the id of the material. */
type Quantities = ReadonlyMap<number, number>;

const nothing: Quantities = new Map();

/** Whoever scrolls past a row doesn't read it. */
const PAUSE_MS = 40;

/** With another place or list, be it of the same content, all that was read is read again. */
export function useMaterialQuantities(place: StockPlace, list: readonly MaterialCard[]) {
  const [drawn, setDrawn] = useState<readonly MaterialCard[]>([]);
  const [known, setKnown] = useState({ place, list, quantities: nothing });
  const quantities = known.place === place && known.list === list ? known.quantities : nothing;

  useEffect(() => {
    const materialIds = drawn.map(({ id }) => id).filter((id) => !quantities.has(id));
    if (materialIds.length === 0) return;
    let isLatest = true;
    const read = async () => {
      const answer = await ask('getMaterialQuantities', { materialIds, ...place });
      // What can't be read stays empty: a zero would say that there is nothing.
      if (!isLatest || !answer.ok) return;
      const read = answer.stock.map(({ materialId, quantity }) => [materialId, quantity] as const);
      setKnown({ place, list, quantities: new Map([...quantities, ...read]) });
    };
    const timer = setTimeout(() => void read(), PAUSE_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [drawn, quantities, place, list]);
  return { quantities, setDrawn };
}
