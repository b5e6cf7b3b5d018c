/** Cost centres in the order of their tree, as lists and selects show them. */

import type { CostCenterType } from '../../../contract/records.ts';
import type { CostCenterWithBalances } from '../../../contract/master-data.ts';
import { foldText } from '../../../shared/lookup.ts';

export const COST_CENTER_KIND_LABELS: Record<CostCenterType, string> = {
  main: 'رئيسي',
  child: 'فرعي',
  distribution: 'توزيعي',
  aggregate: 'تجميعي',
};

export const centerLabel = ({ centerCode, centerName }: { centerCode: string; centerName: string }): string =>
  `${centerCode} - ${centerName}`;

export interface PlacedCenter {
  center: CostCenterWithBalances;
  /** 0 at the top. */
  depth: number;
}

/** 2 stands before 10. */
const { compare: compareCodes } = new Intl.Collator('ar', { numeric: true });

export const compareCenterCodes = (left: { centerCode: string }, right: { centerCode: string }): number =>
  compareCodes(left.centerCode, right.centerCode);

/** Centres whose parent is gone, or whose parents name each other in a circle, come last and stand at the top. */
export function inTreeOrder(centers: readonly CostCenterWithBalances[]): PlacedCenter[] {
  const below = new Map<number | '', CostCenterWithBalances[]>();
  for (const center of [...centers].sort(compareCenterCodes)) {
    const siblings = below.get(center.parentId);
    if (siblings) siblings.push(center);
    else below.set(center.parentId, [center]);
  }
  const placed = new Map<number, PlacedCenter>();
  const place = (parentId: number | '', depth: number) => {
    for (const center of below.get(parentId) ?? []) {
      if (placed.has(center.id)) continue;
      placed.set(center.id, { center, depth });
      place(center.id, depth + 1);
    }
  };
  place('', 0);
  const lost = centers.filter(({ id }) => !placed.has(id)).map((center) => ({ center, depth: 0 }));
  return [...placed.values(), ...lost];
}

export function findCenters(centers: readonly PlacedCenter[], search: string): readonly PlacedCenter[] {
  const wanted = foldText(search);
  return wanted === ''
    ? centers
    : centers.filter(({ center }) =>
        [center.centerCode, center.centerName, center.parentName, COST_CENTER_KIND_LABELS[center.centerType]]
          .map(foldText)
          .some((text) => text.includes(wanted)),
      );
}
