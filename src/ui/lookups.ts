/** What screens with warehouses, pickers and directories follow for as long as they are shown. */

import { useEffect, useState } from 'react';
import type { LookupRoute } from '../contract/events.ts';
import type { WarehouseCard } from '../contract/records.ts';
import { cleanText } from '../shared/values.ts';
import { ask, useHostEvent } from './bridge.ts';
import { readSearchParam } from './window-params.ts';

/** What a picker or directory searches: at first its address says so, then whoever calls the open window again. */
export function useLookupSearch(
  windowName: LookupRoute,
): [search: string, setSearch: (search: string) => void] {
  const [search, setSearch] = useState(readSearchParam);
  useHostEvent('onLookupSearchRequested', (request) => {
    if (request.window === windowName) setSearch(String(request.search ?? ''));
  });
  return [search, setSearch];
}

/** The page's own list, so that every warehouse field finds cards by their number too. */
let activeWarehouseCardCache: readonly WarehouseCard[] = [];

export const activeWarehouseCards = (): readonly WarehouseCard[] => activeWarehouseCardCache;

function keepActiveCards(cards: readonly WarehouseCard[] | null | undefined): string[] {
  activeWarehouseCardCache = (cards ?? []).filter((card) => card.isActive !== false);
  const names = activeWarehouseCardCache.map((card) => cleanText(card.warehouseName));
  return [...new Set(names)].filter((name) => name !== '');
}

const RETRIES = 20;
const RETRY_DELAY = 250;

/** The names of the active warehouses. */
export function useWarehouseCards(): string[] {
  const [names, setNames] = useState<string[]>([]);
  useHostEvent('onWarehouseCardCacheChanged', ({ warehouses }) => setNames(keepActiveCards(warehouses)));

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isShown = true;
    const read = async (retriesLeft: number) => {
      const answer = await ask('listWarehouseCards');
      if (!isShown || !answer.ok) return;
      setNames(keepActiveCards(answer.warehouses));
      if (answer.loading && retriesLeft > 0)
        timer = setTimeout(() => void read(retriesLeft - 1), RETRY_DELAY);
    };
    void read(RETRIES);
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, []);
  return names;
}
