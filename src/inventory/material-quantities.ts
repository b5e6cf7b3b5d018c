/** What there is of some materials, in each unit in which they were moved. */
import type { StockSum } from '../contract/document-lists.ts';
import type { MaterialQuantitiesRequest } from '../contract/stock-reports.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { listed } from '../schema/engine/json-rows.ts';
import { storedNumber } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';

/**
 * From the movements that costing has stored, so that it is the stock of all other reports. These give it in base units; who
 * picks a material wants to read the pieces or cartons that he is about to type.
 */
const QUANTITIES = `SELECT m.material_id, m.entered_unit_name, MAX(m.item_name) AS item_name,
  SUM(CASE WHEN m.quantity_delta < 0 THEN -m.entered_quantity ELSE m.entered_quantity END) AS quantity
FROM dbo.inventory_cost_movements AS m
WHERE m.material_id IN ${listed('$1')} AND ($2 = N'' OR LTRIM(m.warehouse_name) = $2)
GROUP BY m.material_id, m.entered_unit_name`;

export async function readMaterialQuantities(
  client: Pick<SqlServerClient, 'query'>,
  { materialIds, warehouseName }: MaterialQuantitiesRequest,
): Promise<StockSum[]> {
  const { rows } = await client.query(QUANTITIES, [JSON.stringify(materialIds), cleanText(warehouseName)]);
  return rows.map((row) => ({
    materialId: Number(row.material_id),
    itemName: cleanText(row.item_name),
    unit: cleanText(row.entered_unit_name),
    quantity: storedNumber(row.quantity),
  }));
}
