/** Lines of documents by the materials that they hold, and what they come to in stock. */
import type { DocumentListOptions, MaterialName, StockSum } from '../contract/document-lists.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { POSTED } from '../inventory/stock-documents.ts';
import { findWarehouse } from '../masters/resolve-references.ts';
import { listed } from '../schema/engine/json-rows.ts';
import { normalizeKey } from '../shared/lookup.ts';
import { idOrNull, storedNumber, wholeNumber } from '../shared/numbers.ts';
import { normalizeUnitName } from '../shared/stock/units.ts';
import { cleanText } from '../shared/values.ts';

/** Lines of older files may name a material without its id. Apart, for only so does each find its index. */
export const heldLines = (lines: string, column: string): string =>
  `SELECT ${column} FROM dbo.${lines} WHERE material_id IN ${listed('$1')}
  UNION ALL SELECT ${column} FROM dbo.${lines} WHERE material_id IS NULL AND item_name IN ${listed('$2', 'NVARCHAR(255)')}`;

/** The two parameters of `heldLines`. */
export const materialLists = (materials: readonly MaterialName[]): string[] => [
  JSON.stringify(materials.map(({ id }) => wholeNumber(id)).filter((id) => id > 0)),
  JSON.stringify(materials.map(({ name }) => cleanText(name).slice(0, 255)).filter(Boolean)),
];

export interface StockLines {
  table: string;
  lines: string;
  owner: string;
  /** Whether these documents bring stock in or take it out. */
  sign: 1 | -1;
  /** What differs from invoices, of the line (l) and its document (d). */
  quantity?: string;
  warehouse?: string;
  isPosted?: string;
}

/** Of the posted documents that move stock, in one warehouse or in all. */
export async function readStockSums(
  client: SqlServerClient,
  { table, lines, owner, sign, ...more }: StockLines,
  { materials, warehouseName, exceptId }: NonNullable<DocumentListOptions['stock']>,
): Promise<StockSum[]> {
  const { quantity = 'l.stock_quantity', isPosted = POSTED } = more;
  const { warehouse: place = 'COALESCE(l.warehouse_id, d.warehouse_id)' } = more;
  const isEverywhere = !cleanText(warehouseName);
  const warehouse = isEverywhere ? null : await findWarehouse(client, warehouseName);
  if (!isEverywhere && !warehouse) return [];
  const { rows } = await client.query(
    `SELECT l.material_id, MAX(l.item_name) AS item_name, l.unit_name, SUM(${quantity}) AS quantity
FROM (${heldLines(lines, 'id')}) AS held
  INNER JOIN dbo.${lines} AS l ON l.id = held.id
  INNER JOIN dbo.${table} AS d ON d.id = l.${owner}
WHERE d.id <> $3 AND ${isPosted}${warehouse ? ` AND ${place} = $4` : ''}
GROUP BY l.material_id, CASE WHEN l.material_id IS NULL THEN l.item_name END, l.unit_name`,
    [...materialLists(materials), wholeNumber(exceptId), ...(warehouse ? [Number(warehouse.id)] : [])],
  );
  const sums = new Map<string, StockSum>();
  for (const row of rows) {
    const materialId = idOrNull(row.material_id);
    const itemName = cleanText(row.item_name);
    const unit = cleanText(row.unit_name);
    const key = `${materialId ?? normalizeKey(itemName)}::${normalizeUnitName(unit)}`;
    const sum = sums.get(key) ?? { materialId, itemName, unit, quantity: 0 };
    sums.set(key, { ...sum, quantity: sum.quantity + sign * storedNumber(row.quantity) });
  }
  return [...sums.values()];
}
