/** What the warehouse lacks of the typed lines. The host checks again when it saves, whoever has sold meanwhile. */

import type { DocumentListOptions, MaterialName, StockSum } from '../../../contract/document-lists.ts';
import type { RequestName } from '../../../contract/bridge.ts';
import type { MaterialCard } from '../../../contract/records.ts';
import { isDateWithinRange } from '../../../shared/accounts/ledger-rows.ts';
import { movesStock } from '../../../shared/documents/posting-rules.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { defaultUnitName } from '../../../shared/stock/materials.ts';
import {
  replayInventoryCosts,
  stockBucketsOf,
  type StockDocuments,
} from '../../../shared/stock/stock-replay.ts';
import { normalizeUnitName } from '../../../shared/stock/units.ts';
import { ask } from '../../bridge.ts';
import { findMaterialOfLine } from '../../kits/stock-lines/line-materials.ts';
import type { GridLine, InvoiceState } from './invoice-form.ts';

export interface StockShortage {
  rowId: number;
  materialLabel: string;
  /** There before this line. */
  currentQuantity: number;
}

const TOLERANCE = 0.0001;

const unitKey = (material: string, unit: unknown) => `${material}::${normalizeUnitName(unit)}`;

/** A line without a unit is in the material's own. Documents may name their material by its name alone. */
function stockKeysOf(
  line: Pick<GridLine, 'item' | 'materialId' | 'unit'>,
  materials: readonly MaterialCard[],
) {
  const material = findMaterialOfLine(materials, line);
  const unit = line.unit || (material ? defaultUnitName(material) : '');
  const keys = [material && `id:${material.id}`, `name:${normalizeKey(line.item)}`]
    .filter((key) => key !== undefined)
    .map((key) => unitKey(key, unit));
  return { material, keys };
}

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
    const { material, keys } = stockKeysOf(line, materials);
    const key = keys.find((candidate) => held.has(candidate)) ?? keys[0]!;
    const currentQuantity = held.get(key) ?? 0;
    held.set(key, currentQuantity - quantity);
    if (currentQuantity - quantity >= -TOLERANCE) return [];
    const materialLabel = [material?.materialNumber, material?.materialName].filter(Boolean).join('-');
    return [{ rowId: line.id, materialLabel: materialLabel || line.item || '-', currentQuantity }];
  });
}

/** Every kind of document that moves stock. */
const stockLists = {
  purchases: 'getPurchaseInvoices',
  sales: 'getSalesInvoices',
  returnPurchases: 'getReturnPurchaseInvoices',
  returnSales: 'getReturnSalesInvoices',
  beginningInventory: 'getBeginningInventory',
  transfers: 'getTransferOperations',
  manufacturing: 'getManufacturingOperations',
} as const satisfies Partial<Record<keyof StockDocuments, RequestName>>;

type StockList = (typeof stockLists)[keyof typeof stockLists];

/** The shown invoice, which must not count in its own list. */
interface OwnInvoice {
  list: StockList;
  id: string | null;
}

function materialNamesOf(lines: readonly GridLine[], materials: readonly MaterialCard[]): MaterialName[] {
  const names = lines.map((line) => {
    const material = findMaterialOfLine(materials, line);
    return { id: material?.id ?? null, name: material?.materialName ?? line.item };
  });
  return [...new Map(names.map((name) => [normalizeKey(name.name), name])).values()];
}

export async function readStock(
  lines: readonly GridLine[],
  warehouseName: string,
  materials: readonly MaterialCard[],
  own: OwnInvoice,
): Promise<StockSum[]> {
  const options = (list: StockList): DocumentListOptions => ({
    stock: {
      materials: materialNamesOf(lines, materials),
      warehouseName,
      ...(list === own.list && own.id !== null && { exceptId: own.id }),
    },
  });
  const answers = await Promise.all(Object.values(stockLists).map((list) => ask(list, options(list))));
  return answers.flatMap((answer) => ('stock' in answer ? (answer.stock ?? []) : []));
}

/**
 * What the goods of a sale cost that leaves the stock as it is: at the average of its warehouse on its day. The costing
 * of the host knows all others.
 */
export async function addLineProfitFigures(
  lines: readonly GridLine[],
  { warehouseName, invoiceDate }: Pick<InvoiceState, 'warehouseName' | 'invoiceDate'>,
  materials: readonly MaterialCard[],
  own: OwnInvoice,
): Promise<GridLine[]> {
  const holding = materialNamesOf(lines, materials);
  const documents: StockDocuments = {};
  const kinds = Object.keys(stockLists) as (keyof typeof stockLists)[];
  await Promise.all(
    kinds.map(async (key) => {
      const list = stockLists[key];
      const answer = await ask(list, { holding });
      if (!answer.ok) return;
      const stored: readonly ({ id: number } & Parameters<typeof movesStock>[0])[] =
        'invoices' in answer ? answer.invoices : 'entries' in answer ? answer.entries : answer.operations;
      const others = stored.filter(
        (document) => movesStock(document) && !(list === own.list && String(document.id) === own.id),
      );
      Object.assign(documents, { [key]: others });
    }),
  );
  const stock = replayInventoryCosts(documents, (day) => isDateWithinRange(day, '', invoiceDate));
  const costs = new Map<string, number>();
  for (const { materialId, item, unit, quantity, value } of stockBucketsOf(stock, warehouseName)) {
    if (Math.abs(quantity) <= TOLERANCE) continue;
    costs.set(
      unitKey(materialId ? `id:${materialId}` : `name:${normalizeKey(item)}`, unit),
      value / quantity,
    );
  }
  return lines.map((line) => {
    const key = stockKeysOf(line, materials).keys.find((candidate) => costs.has(candidate));
    const unitCost = key === undefined ? (line.unitCost ?? 0) : costs.get(key)!;
    return { ...line, purchaseValue: cleanNumber(line.quantity) * unitCost };
  });
}
