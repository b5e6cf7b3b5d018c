/** What production has come to, beside what was planned: in each manufacturing operation, and in the orders that it works for. */
import type { ProductionOrderStatus } from '../../contract/production-records.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { together } from '../../data/together.ts';
import { calculateManufacturingCostVariance } from '../../inventory/manufacturing-cost-sync.ts';
import { compareRows, writeRows, writingsOf, type Row } from '../../schema/engine/differing-rows.ts';
import type { Table } from '../../schema/engine/form.ts';
import { listed } from '../../schema/engine/json-rows.ts';
import { manufacturingOperations, manufacturingOrders } from '../../schema/manufacturing.ts';
import { todayIsoDate, toIsoDate } from '../../shared/dates.ts';
import { idOrNull, storedNumber } from '../../shared/numbers.ts';
import { toBaseUnits } from '../../shared/stock/units.ts';
import { cleanText, round } from '../../shared/values.ts';
import { amountOf } from './typed-values.ts';

/**
 * Yields need more places than money: 1 made of 3 planned is kept as 33.333333.
 */
const PERCENT_DECIMALS = 6;

/** Rows that are gone are left so. */
async function writeChanges(
  client: SqlServerClient,
  table: Table,
  wanted: readonly Row[],
  stored: readonly Row[],
): Promise<void> {
  // The columns are taken from the first row, so all wanted rows must have the same keys, and
  // without a row there is nothing to write.
  if (!wanted[0]) return;
  const columns = Object.keys(wanted[0]).filter((column) => column !== 'id');
  // Rows are paired by id and compared column by column, so the stored rows must have been read
  // with every column that is wanted; only what differs is to be written.
  const differences = compareRows(wanted, stored, ['id'], columns);
  // Emptying the missing rows keeps an operation or order that has been deleted from coming back
  // as a row with just these few columns.
  await writeRows(
    client,
    writingsOf(table, ['id'], columns, { ...differences, missing: [] }, { isUnnoticed: true }),
  );
}

// ── operations ───────────────────────────────────────────────────────────────────────────────────────────────

export interface ManufacturingActual {
  operationId: number;
  /**
   * The two references come as the caller has them; what is no id is stored as null.
   */
  bomId: unknown;
  productionOrderId: unknown;
  /**
   * Negative quantities and costs are taken as 0 when the row is made.
   */
  plannedInputQuantity: number;
  plannedOutputQuantity: number;
  actualInputQuantity: number;
  actualOutputQuantity: number;
  plannedCost: number;
  actualCost: number;
  /**
   * Blank is stored as 'posted'.
   */
  postingStatus: string;
}

/**
 * Scrap never falls below zero: 100 in and 92 out leave 8, while 10 in and 12 out leave 0. The
 * quantities are subtracted as they come, with no regard to units.
 */
export const calculateManufacturingScrap = (actualInputQuantity: number, actualOutputQuantity: number) =>
  Math.max(actualInputQuantity - actualOutputQuantity, 0);

/** Of what was planned; of what went in where nothing was. */
export function calculateManufacturingYield(planned: number, input: number, output: number): number | null {
  // With 50 planned, 80 put in and 45 made, the yield is 45 of 50, or 90. With nothing planned it
  // is 45 of 80, or 56.25.
  const base = planned > 0 ? planned : input;
  // Null means that there is nothing to measure against; toOperationRow stores it as 0. More made
  // than planned gives over 100.
  return base > 0 ? (output / base) * 100 : null;
}

/**
 * The keys are column names of manufacturing_operations: recordManufacturingActuals selects by
 * them and writeChanges writes by them, so a key added here is read and stored as well.
 */
function toOperationRow(actual: ManufacturingActual) {
  // The names on the left follow the order of the list below them; both must change together, as
  // all six are plain numbers and a swap would pass the type check.
  const [plannedInput, plannedOutput, input, output, plannedCost, actualCost] = [
    actual.plannedInputQuantity,
    actual.plannedOutputQuantity,
    actual.actualInputQuantity,
    actual.actualOutputQuantity,
    actual.plannedCost,
    actual.actualCost,
  ].map((value) => Math.max(storedNumber(value), 0)) as [number, number, number, number, number, number];
  return {
    id: actual.operationId,
    bom_id: idOrNull(actual.bomId),
    production_order_id: idOrNull(actual.productionOrderId),
    planned_input_quantity: amountOf(plannedInput),
    planned_output_quantity: amountOf(plannedOutput),
    scrap_quantity: amountOf(calculateManufacturingScrap(input, output)),
    planned_cost: amountOf(plannedCost),
    actual_cost: amountOf(actualCost),
    variance_cost: round(calculateManufacturingCostVariance(plannedCost, actualCost)),
    yield_percent: round(calculateManufacturingYield(plannedOutput, input, output) ?? 0, PERCENT_DECIMALS),
    posting_status: cleanText(actual.postingStatus) || 'posted',
  };
}

/** In the caller's transaction, which holds the stock lock. The orders follow, also those that lose an operation. */
export async function recordManufacturingActuals(
  client: SqlServerClient,
  actuals: readonly ManufacturingActual[],
): Promise<{ operationId: number; varianceCost: number; yieldPercent: number }[]> {
  // An actual without a usable operation id is dropped before any figures are worked out.
  const wanted = actuals.filter(({ operationId }) => idOrNull(operationId)).map(toOperationRow);
  // The query below takes its column names from the first wanted row, so an empty list must stop
  // here.
  if (!wanted.length) return [];
  // Read before writing, not only for the comparison: the order that an operation is about to
  // leave is known from its stored row alone.
  const { rows: stored } = await client.query(
    `SELECT ${Object.keys(wanted[0]!).join(', ')} FROM manufacturing_operations WHERE id IN ${listed('$1')}`,
    [JSON.stringify(wanted.map(({ id }) => id))],
  );
  // Has to come before the orders are refreshed, because their sums are read back from this table.
  await writeChanges(client, manufacturingOperations, wanted, stored);
  // An operation moved from order 5 to order 8 changes both: 5 comes from the stored row and 8
  // from the wanted one. Repeats and nulls are sorted out by the refresh.
  const orderIds = [...stored, ...wanted].map((row) => row.production_order_id);
  await refreshManufacturingOrderActuals(client, orderIds);
  return wanted.map((row) => ({
    operationId: row.id,
    varianceCost: row.variance_cost,
    yieldPercent: row.yield_percent,
  }));
}

// ── orders ───────────────────────────────────────────────────────────────────────────────────────────────────

const ORDERS_WITH_SUMS = `SELECT o.id, o.planned_quantity, o.actual_quantity, o.scrap_quantity, o.actual_cost, o.status,
  o.completed_date, s.scrap, s.cost
FROM manufacturing_orders AS o
LEFT JOIN (
  SELECT production_order_id, SUM(scrap_quantity) AS scrap, SUM(actual_cost) AS cost
  FROM manufacturing_operations WHERE production_order_id IN ${listed('$1')} GROUP BY production_order_id
) AS s ON s.production_order_id = o.id
WHERE o.id IN ${listed('$1')}`;

/** An order counts the first product of its model, and everything where the model names none. By the unit of the lines. */
const PRODUCTS = `SELECT m.production_order_id, l.unit_name AS made_unit, b.output_unit_name AS planned_unit, SUM(l.quantity) AS quantity,
  c.unit_name, c.unit2_name, c.unit2_factor, c.unit3_name, c.unit3_factor
FROM manufacturing_operations AS m
INNER JOIN manufacturing_operation_materials AS l ON l.operation_id = m.id AND l.line_type = 'output'
INNER JOIN manufacturing_orders AS w ON w.id = m.production_order_id
LEFT JOIN manufacturing_boms AS b ON b.id = w.bom_id
LEFT JOIN materials AS c ON c.id = b.output_material_id
WHERE m.production_order_id IN ${listed('$1')}
  AND (b.output_material_id IS NULL OR l.material_id = b.output_material_id)
GROUP BY m.production_order_id, l.unit_name, b.output_unit_name,
  c.unit_name, c.unit2_name, c.unit2_factor, c.unit3_name, c.unit3_factor`;

/** What was made for orders, by their ids, in the unit in which each was planned: 500 kilograms are half a ton. */
export async function readMadeQuantities(
  client: SqlServerClient,
  orderIds: readonly number[],
): Promise<Map<string, number>> {
  // Keyed by the id as text. An order for which no product counts has no entry at all.
  const made = new Map<string, number>();
  const { rows } = await client.query(PRODUCTS, [JSON.stringify(orderIds)]);
  // The query groups by unit, so an order whose product was entered in cartons and in pieces comes
  // as two rows. What is left after the named columns is the material with its unit names and
  // factors.
  for (const { production_order_id, quantity, made_unit, planned_unit, ...material } of rows) {
    const id = String(production_order_id);
    // Both sides go through the base unit. With a carton of 12 pieces, 30 pieces made for an order
    // planned in cartons are 30 / 12 = 2.5.
    const planned =
      toBaseUnits(storedNumber(quantity), made_unit, material) / toBaseUnits(1, planned_unit, material);
    made.set(id, (made.get(id) ?? 0) + planned);
  }
  return made;
}

/**
 * The status follows from quantities alone: of 10 planned, 10 or 12 made is completed, 4 is in
 * progress and 0 is planned. An order can therefore go back when an operation is removed.
 */
function statusOf(actual: number, planned: number): ProductionOrderStatus {
  if (actual >= planned) return 'completed';
  return actual > 0 ? 'in_progress' : 'planned';
}

/** In the caller's transaction. What is no id is passed over. */
export async function refreshManufacturingOrderActuals(
  client: SqlServerClient,
  orderIds: readonly unknown[],
): Promise<void> {
  // Ids are converted before the set is built, so that repeats are found among converted values,
  // and the null that stands for no id is taken out last.
  const ids = [...new Set(orderIds.map(idOrNull))].filter((id) => id !== null);
  if (!ids.length) return;
  // Neither read needs the other's answer. Both must see the operations already written.
  const [{ rows: orders }, made] = await together([
    client.query(ORDERS_WITH_SUMS, [JSON.stringify(ids)]),
    readMadeQuantities(client, ids),
  ]);
  // The stored date is brought to the form that the wanted rows use, ISO text or null; otherwise
  // an unchanged date could look like a difference.
  const stored = orders.map((row) => ({ ...row, completed_date: toIsoDate(row.completed_date) || null }));
  // Sums are made anew from all operations of an order, never added to the old figures, so
  // refreshing twice gives the same result.
  const wanted = stored.map((row: Row) => {
    // The map gives undefined for an order without products, just as the left join gives null sums
    // for one without operations; amountOf takes them all.
    const quantity = amountOf(made.get(String(row.id)));
    const status = statusOf(quantity, storedNumber(row.planned_quantity));
    // An order that stays completed keeps its first date. One that falls back loses it, and gets
    // the day of the refresh when it is completed again.
    const completedDate = row.completed_date ?? todayIsoDate();
    return {
      id: row.id,
      actual_quantity: quantity,
      scrap_quantity: amountOf(row.scrap),
      actual_cost: amountOf(row.cost),
      status,
      completed_date: status === 'completed' ? completedDate : null,
    };
  });
  await writeChanges(client, manufacturingOrders, wanted, stored);
}
