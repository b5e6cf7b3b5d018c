/** The company's materials for as long as a document's window is shown. */

import { useRef, useState } from 'react';
import type { MaterialCard } from '../../../contract/records.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { findUnit, unitNames } from '../../../shared/stock/units.ts';
import { cleanText } from '../../../shared/values.ts';
import { ask, useHostEvent } from '../../bridge.ts';
import { describeFailure } from '../../failures.ts';
import { windowIsShown } from '../../page-start.ts';
import { tellRenamed } from '../../renamed-cards.ts';
import { UNKNOWN_MATERIAL, WRONG_UNIT } from '../../refusals.ts';
import { useFollowedRead } from '../followed-read.ts';
import type { MaterialLine } from './stock-line.ts';

/** Empty until they are there, and when they can't be read. */
export function useMaterials(onFailure: (message: string) => void): readonly MaterialCard[] {
  const [materials, setMaterials] = useState<readonly MaterialCard[]>([]);
  const known = useRef(materials);
  const take = (cards: readonly MaterialCard[]) => {
    tellRenamed('material', known.current, cards);
    known.current = cards;
    setMaterials(cards);
  };
  useHostEvent('onMaterialCardCacheChanged', (notice) => take(notice.materials));
  useFollowedRead(['material-card'], async () => {
    await windowIsShown;
    const answer = await ask('listMaterialCards');
    if (answer.ok) take(answer.materials);
    else onFailure(describeFailure(answer.error, 'تعذر قراءة المواد'));
  });
  return materials;
}

export interface MaterialFault<Line> {
  line: Line;
  columnId: 'item' | 'unit';
  message: string;
}

/** The first line whose material no card knows, or whose unit that material hasn't. */
export function findMaterialFault<Line extends MaterialLine>(
  lines: readonly Line[],
  materials: readonly MaterialCard[],
): MaterialFault<Line> | undefined {
  const known = new Map<string, MaterialCard>();
  // What comes last wins: the id, then the name, the number and the barcodes.
  for (const material of materials) {
    for (const barcode of material.barcodes) known.set(normalizeKey(barcode), material);
  }
  for (const material of materials) known.set(normalizeKey(material.materialNumber), material);
  for (const material of materials) known.set(normalizeKey(material.materialName), material);
  const byId = new Map(materials.map((material) => [String(material.id), material]));
  for (const line of lines) {
    const item = line.item.trim();
    const material = byId.get(line.materialId) ?? known.get(normalizeKey(item));
    if (!material) return { line, columnId: 'item', message: `${UNKNOWN_MATERIAL}: ${item}` };
    if (findUnit(material, line.unit) !== undefined) continue;
    const label = cleanText(material.materialName) || cleanText(material.materialNumber) || item;
    const message = `${WRONG_UNIT} ${label}: ${unitNames(material).join('، ') || '-'}`;
    return { line, columnId: 'unit', message };
  }
  return undefined;
}
