/** What the warehouse lacks of the typed lines. The host checks again when it saves, whoever has sold meanwhile. */

import type { DocumentListOptions, StockSum } from '../../../contract/document-lists.ts';
import type { MaterialCard } from '../../../contract/records.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { defaultUnitName } from '../../../shared/stock/materials.ts';
import { normalizeUnitName } from '../../../shared/stock/units.ts';
import { ask } from '../../bridge.ts';
import type { GridLine } from './invoice-form.ts';
import { findMaterialOfLine } from './invoice-lines.ts';

export interface StockShortage {
  rowId: number;
  materialLabel: string;
  /** There before this line. */
  currentQuantity: number;
}

const TOLERANCE = 0.0001;

const unitKey = (material: string, unit: unknown) => `${material}::${normalizeUnitName(unit)}`;

/** Lines of one material take from the same stock, one after the other. */
export function findStockShortages(
  lines: readonly GridLine[],
  stock: readonly StockSum[],
  materials: readonly MaterialCard[],
): StockShortage[] {
  const held = new Map<string, number>();
  const add = (key: string, quantity: number) => held.set(key, (held.get(key) ?? 0) + quantity);
  for (const { materialId, itemName, unit, quantity } of stock) {
    add(unitKey(materialId === null ? `name:${normalizeKey(itemName)}` : `id:${materialId}`, unit), quantity);
  }
  return lines.flatMap((line) => {
    const quantity = cleanNumber(line.quantity);
    if (!(quantity > 0) || line.item.trim() === '') return [];
    const material = findMaterialOfLine(materials, line);
    const unit = line.unit || (material ? defaultUnitName(material) : '');
    const keys = [material && `id:${material.id}`, `name:${normalizeKey(line.item)}`]
      .filter((key) => key !== undefined)
      .map((key) => unitKey(key, unit));
    const key = keys.find((candidate) => held.has(candidate)) ?? keys[0]!;
    const currentQuantity = held.get(key) ?? 0;
    held.set(key, currentQuantity - quantity);
    if (currentQuantity - quantity >= -TOLERANCE) return [];
    const materialLabel = [material?.materialNumber, material?.materialName].filter(Boolean).join('-');
    return [{ rowId: line.id, materialLabel: materialLabel || line.item || '-', currentQuantity }];
  });
}

/** Every kind of document that moves stock. */
const stockLists = [
  'getPurchaseInvoices',
  'getSalesInvoices',
  'getReturnPurchaseInvoices',
  'getReturnSalesInvoices',
] as const;

/** `own`: the list in which the shown invoice must not count. */
export async function readStock(
  lines: readonly GridLine[],
  warehouseName: string,
  materials: readonly MaterialCard[],
  own: { list: (typeof stockLists)[number]; id: string | null },
): Promise<StockSum[]> {
  const wanted = new Map(
    lines.map((line) => {
      const material = findMaterialOfLine(materials, line);
      const name = material?.materialName ?? line.item;
      return [normalizeKey(name), { id: material?.id ?? null, name }];
    }),
  );
  const options = (list: (typeof stockLists)[number]): DocumentListOptions => ({
    stock: {
      materials: [...wanted.values()],
      warehouseName,
      ...(list === own.list && own.id !== null && { exceptId: own.id }),
    },
  });
  const answers = await Promise.all(stockLists.map((list) => ask(list, options(list))));
  return answers.flatMap((answer) => ('stock' in answer ? (answer.stock ?? []) : []));
}
