/** What stood in the warehouses on a day, and what it was worth there: read from the stored balances and movements. */
import type {
  InventoryCostMovement,
  InventoryValuation,
  InventoryValuationFilters,
  InventoryValuationRow,
} from '../contract/engine-reports.ts';
import type { SqlRow, SqlServerClient } from '../data/server/client.ts';
import { listed } from '../schema/engine/json-rows.ts';
import { toIsoDate } from '../shared/dates.ts';
import { cardKey } from '../shared/meant-cards.ts';
import { storedNumber, wholeNumber } from '../shared/numbers.ts';
import { cleanText, round } from '../shared/values.ts';
import { COSTING_EPSILON as EPSILON, roundNumber } from './stock-events.ts';

/**
 * Reading needs no more than query, so whatever offers that method will do as a client.
 */
type ReadingClient = Pick<SqlServerClient, 'query'>;
type Id = string | null;

/** For whoever names no day. */
export const LAST_DAY = '9999-12-31';

// ── balances ─────────────────────────────────────────────────────────────────────────────────────────────────

const identity = (row: string): string =>
  [
    'warehouse_key',
    'material_key',
    'warehouse_id',
    'material_id',
    'warehouse_name',
    'item_name',
    'base_unit_name',
  ]
    .map((name) => `${row}.${name}`)
    .join(', ');

/**
 * A null second parameter lifts the filter; otherwise it holds the ids as JSON text. The alias b
 * must name the balances in each query that uses this.
 */
const ofMaterials = `($2 IS NULL OR b.material_id IN ${listed('$2')})`;

/** Each movement holds what it left behind, so the last one before the day tells all. */
const earlierBalances = (materialId: string): string => `SELECT ${identity('p')}, p.balance_quantity,
  p.balance_value_base, p.base_currency_name, p.posting_date
FROM dbo.inventory_cost_balances AS b CROSS APPLY (
  SELECT TOP (1) * FROM dbo.inventory_cost_movements AS m
  WHERE m.material_id ${materialId} AND m.material_key = b.material_key AND m.warehouse_key = b.warehouse_key
    AND m.posting_date <= $1
  ORDER BY m.posting_date DESC, m.sequence_key DESC
) AS p
WHERE b.as_of_date > $1 AND ${ofMaterials}`;

/** Most have not moved since a late day, and stand ready. */
const BALANCES = `SELECT ${identity('b')}, b.quantity, b.inventory_value_base AS value, b.base_currency_name, b.as_of_date
FROM dbo.inventory_cost_balances AS b WHERE b.as_of_date <= $1 AND ${ofMaterials}
UNION ALL ${earlierBalances('= b.material_id')} AND b.material_id IS NOT NULL
UNION ALL ${earlierBalances('IS NULL')} AND b.material_id IS NULL
ORDER BY item_name, warehouse_name`;

/**
 * The average is worked out here from quantity and value: 4 units worth 30 give 7.5. With a
 * quantity within EPSILON of zero it is 0, which avoids dividing by next to nothing, though a
 * value may still stand beside it.
 */
const toBalance = (row: SqlRow): InventoryValuationRow => {
  const quantity = storedNumber(row.quantity);
  const value = storedNumber(row.value);
  return {
    warehouseKey: cleanText(row.warehouse_key),
    warehouseId: row.warehouse_id as Id,
    warehouseName: cleanText(row.warehouse_name),
    materialKey: cleanText(row.material_key),
    materialId: row.material_id as Id,
    itemName: cleanText(row.item_name),
    baseUnitName: cleanText(row.base_unit_name),
    quantity,
    inventoryValueBase: value,
    averageCostBase: Math.abs(quantity) > EPSILON ? roundNumber(value / quantity) : 0,
    baseCurrencyName: cleanText(row.base_currency_name),
    asOfDate: toIsoDate(row.as_of_date),
  };
};

/** Of every warehouse and material that had moved by then, also of those that are empty; or of these materials alone. */
export async function readBalancesAt(
  client: ReadingClient,
  toDate: string,
  materialIds?: readonly number[],
): Promise<InventoryValuationRow[]> {
  // An empty day reads up to LAST_DAY. An empty list of materials is still a filter, since it
  // becomes JSON and not null; leaving the list out asks for all materials.
  const { rows } = await client.query(BALANCES, [
    toDate || LAST_DAY,
    materialIds ? JSON.stringify(materialIds) : null,
  ]);
  return rows.map(toBalance);
}

/** Of one material in several warehouses, for a base unit; null where nothing is left. */
export function getAverageCost(balances: readonly InventoryValuationRow[]): number | null {
  // Adds up first and divides once, so each warehouse weighs by its quantity: 10 units worth 20
  // and 30 units worth 120 give 140 / 40 = 3.5, not 3, the mean of the averages 2 and 4. Stocks of
  // 5 and -5 cancel out and give null, as does an empty list.
  const quantity = balances.reduce((sum, balance) => sum + balance.quantity, 0);
  const value = balances.reduce((sum, balance) => sum + balance.inventoryValueBase, 0);
  return Math.abs(quantity) > 0.0001 ? value / quantity : null;
}

// ── movements ────────────────────────────────────────────────────────────────────────────────────────────────

const MOVEMENTS = `SELECT source_type, source_id, source_number, posting_date, sequence_key, material_id, material_key,
  item_name, warehouse_id, warehouse_key, warehouse_name, entered_unit_name, base_unit_name, entered_quantity,
  base_quantity, quantity_delta, unit_cost_base, balance_quantity, balance_value_base, average_cost_base, base_currency_name
FROM dbo.inventory_cost_movements WHERE posting_date <= $1`;

/**
 * Balance and average are taken as stored with the movement; nothing is recalculated here. The ids
 * pass through unchanged, so a material without a card keeps its null.
 */
const toMovement = (row: SqlRow): InventoryCostMovement => ({
  sourceType: cleanText(row.source_type),
  sourceId: row.source_id as Id,
  sourceNumber: cleanText(row.source_number),
  postingDate: toIsoDate(row.posting_date),
  sequenceKey: cleanText(row.sequence_key),
  materialId: row.material_id as Id,
  materialKey: cleanText(row.material_key),
  itemName: cleanText(row.item_name),
  warehouseId: row.warehouse_id as Id,
  warehouseKey: cleanText(row.warehouse_key),
  warehouseName: cleanText(row.warehouse_name),
  enteredUnitName: cleanText(row.entered_unit_name),
  baseUnitName: cleanText(row.base_unit_name),
  enteredQuantity: storedNumber(row.entered_quantity),
  baseQuantity: storedNumber(row.base_quantity),
  quantityDelta: storedNumber(row.quantity_delta),
  unitCostBase: storedNumber(row.unit_cost_base),
  balanceQuantity: storedNumber(row.balance_quantity),
  balanceValueBase: storedNumber(row.balance_value_base),
  averageCostBase: storedNumber(row.average_cost_base),
  baseCurrencyName: cleanText(row.base_currency_name),
});

/**
 * A materialId of 0 means all materials. The second placeholder and its parameter are added
 * together, so the query and its list of values keep matching. The order by sequence_key puts the
 * last movement at the end.
 */
async function readMovements(
  client: ReadingClient,
  toDate: string,
  materialId: number,
): Promise<InventoryCostMovement[]> {
  const { rows } = await client.query(
    `${MOVEMENTS}${materialId ? ' AND material_id = $2' : ''} ORDER BY sequence_key`,
    materialId ? [toDate || LAST_DAY, materialId] : [toDate || LAST_DAY],
  );
  return rows.map(toMovement);
}

// ── the valuation ────────────────────────────────────────────────────────────────────────────────────────────

const isLeft = ({ quantity, inventoryValueBase }: InventoryValuationRow): boolean =>
  Math.abs(quantity) > EPSILON || Math.abs(inventoryValueBase) > EPSILON;

/**
 * Reads the balances of the day, drops those that are empty or in another warehouse, and totals
 * the rest. Movements are read in a query of their own and just when asked for; day and material
 * narrow them, while the warehouse narrows the rows and with them the total.
 */
export async function getInventoryValuation(
  client: ReadingClient,
  filters: InventoryValuationFilters = {},
): Promise<InventoryValuation> {
  // Empty when no day is given: the reading functions then take LAST_DAY, while the answer says
  // null.
  const toDate = toIsoDate(filters.toDate);
  // A negative number becomes 0, which stands for no filter by material.
  const materialId = Math.max(wholeNumber(filters.materialId), 0);
  // With movementsOnly the balances aren't queried at all, so the rows are empty and the total is
  // 0.
  const balances = filters.movementsOnly
    ? []
    : await readBalancesAt(client, toDate, materialId ? [materialId] : undefined);
  // Names are compared by their card keys, here and not in SQL, so that spelling differences such
  // as capitals and spaces don't matter. An empty key lets every warehouse through.
  const warehouse = cardKey(filters.warehouseName);
  // Stock at zero quantity that still carries a value counts as left, as otherwise the total would
  // miss that value.
  const isWanted = (row: InventoryValuationRow) =>
    isLeft(row) && (!warehouse || cardKey(row.warehouseName) === warehouse);
  const rows = balances.filter(isWanted);
  const movements = filters.includeMovements ? await readMovements(client, toDate, materialId) : [];
  // The total is rounded once, after adding, so that no rounding differences of single rows pile
  // up. The currency comes from the first row, or else the first movement, and is empty when there
  // is neither.
  return {
    toDate: toDate || null,
    baseCurrencyName: (rows[0] ?? movements[0])?.baseCurrencyName ?? '',
    totalInventoryValue: round(rows.reduce((total, row) => total + row.inventoryValueBase, 0)),
    rows,
    movements,
  };
}
