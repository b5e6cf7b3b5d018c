/** Production orders: so much of a model's first product is to be made. Operations work for them. */
import type {
  ManufacturingOrder,
  ManufacturingOrderForm,
  ProductionOrderStatus,
  SavedManufacturingOrder,
} from '../../contract/production-records.ts';
import { withCompanyTransaction } from '../../data/clients.ts';
import { stampColumn, stampIn } from '../../data/saving/record-stamps.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { isDuplicateKeyError } from '../../data/server/failures.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { DOCUMENT_NUMBERS } from '../../schema/document-numbers.ts';
import { getNextDocumentNumber } from '../../settings/document-numbers.ts';
import { formatDatabaseDate, getDocumentDateValue } from '../../shared/dates.ts';
import { idOrNull, storedNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';
import { readMadeQuantities, refreshManufacturingOrderActuals } from './production-actuals.ts';
import { amountOf, textOrNull } from './typed-values.ts';

/** In the order in which they were created. */
export async function listManufacturingOrders(client: SqlServerClient): Promise<ManufacturingOrder[]> {
  const { rows } = await client.query(
    `SELECT o.*, ${stampColumn('o')}, b.bom_number, b.bom_name, b.output_item_name
     FROM manufacturing_orders AS o INNER JOIN manufacturing_boms AS b ON b.id = o.bom_id ORDER BY o.id`,
  );
  // Orders keep four decimals of it: filled in from these, the last part of a batch would want more than is there.
  const begun = rows.filter(({ status }) => status === 'in_progress').map(({ id }) => Number(id));
  const made = await readMadeQuantities(client, begun);
  return rows.map((row) => {
    const [plannedQuantity, actualQuantity, scrapQuantity, plannedCost, actualCost] = [
      row.planned_quantity,
      made.get(String(row.id)) ?? row.actual_quantity,
      row.scrap_quantity,
      row.planned_cost,
      row.actual_cost,
    ].map(storedNumber) as [number, number, number, number, number];
    return {
      id: Number(row.id),
      orderNumber: cleanText(row.order_number),
      bomId: Number(row.bom_id),
      bomNumber: cleanText(row.bom_number),
      bomName: cleanText(row.bom_name),
      outputItemName: cleanText(row.output_item_name),
      warehouseId: idOrNull(row.warehouse_id),
      warehouseName: textOrNull(row.warehouse_name),
      ...{ plannedQuantity, actualQuantity, scrapQuantity, plannedCost, actualCost },
      quantityVariance: round(actualQuantity - plannedQuantity),
      costVariance: round(actualCost - plannedCost),
      yieldPercent: plannedQuantity > 0 ? ((actualQuantity - scrapQuantity) / plannedQuantity) * 100 : 0,
      status: cleanText(row.status) as ProductionOrderStatus,
      plannedStartDate: formatDatabaseDate(row.planned_start_date) || null,
      completedDate: formatDatabaseDate(row.completed_date) || null,
      notes: textOrNull(row.notes),
      ...stampIn(row),
    };
  });
}

const dayOrNull = (value: unknown): string | null => (cleanText(value) ? getDocumentDateValue(value) : null);

async function prepareOrder(client: SqlServerClient, form: ManufacturingOrderForm) {
  const bomId = idOrNull(form.bomId);
  if (!bomId) throw new Error('اختر نموذج تصنيع لخطة الإنتاج');
  const models = await client.query('SELECT id FROM manufacturing_boms WHERE id = $1', [bomId]);
  if (!models.rows.length) throw new Error('نموذج التصنيع غير موجود');
  const plannedQuantity = amountOf(form.plannedQuantity);
  if (!plannedQuantity) throw new Error('الكمية المخططة مطلوبة');
  return {
    bom_id: bomId,
    warehouse_id: idOrNull(form.warehouseId),
    warehouse_name: textOrNull(form.warehouseName),
    planned_quantity: plannedQuantity,
    actual_quantity: amountOf(form.actualQuantity),
    scrap_quantity: amountOf(form.scrapQuantity),
    planned_cost: amountOf(form.plannedCost),
    actual_cost: amountOf(form.actualCost),
    status: cleanText(form.status) || 'planned',
    planned_start_date: dayOrNull(form.plannedStartDate),
    completed_date: dayOrNull(form.completedDate),
    notes: textOrNull(form.notes),
  };
}

async function writeOrder(
  client: SqlServerClient,
  id: number | null,
  row: Record<string, unknown>,
): Promise<SavedManufacturingOrder | undefined> {
  const names = Object.keys(row);
  const { rows } = id
    ? await client.query(
        `UPDATE manufacturing_orders SET ${names.map((name, index) => `${name} = $${index + 2}`).join(', ')}, updated_at = SYSUTCDATETIME()
         WHERE id = $1 RETURNING id, order_number`,
        [id, ...Object.values(row)],
      )
    : await client.query(
        `INSERT INTO manufacturing_orders (${names.join(', ')})
         VALUES (${names.map((_, index) => `$${index + 1}`).join(', ')}) RETURNING id, order_number`,
        Object.values(row),
      );
  return rows[0] && { id: Number(rows[0].id), orderNumber: cleanText(rows[0].order_number) };
}

/** What operations have produced for a stored order, they say themselves: a window may have read it long ago. */
async function keepActuals(client: SqlServerClient, id: number): Promise<void> {
  const { rows } = await client.query(
    'SELECT TOP (1) id FROM manufacturing_operations WHERE production_order_id = $1',
    [id],
  );
  if (rows.length) await refreshManufacturingOrderActuals(client, [id]);
}

export async function saveManufacturingOrder(form: ManufacturingOrderForm): Promise<SavedManufacturingOrder> {
  const databaseName = requireActiveDatabaseName();
  return withCompanyTransaction(databaseName, async (client) => {
    const id = idOrNull(form.id);
    const order = await prepareOrder(client, form);
    const number =
      cleanText(form.orderNumber) ||
      (id ? '' : await getNextDocumentNumber(client, databaseName, DOCUMENT_NUMBERS['manufacturing-order']));
    const row = { ...(number && { order_number: number }), ...order };
    const saved = await writeOrder(client, id, row).catch((error: unknown) => {
      if (!isDuplicateKeyError(error)) throw error;
      throw new Error(`رقم أمر الإنتاج ${number} مستخدم بالفعل`, { cause: error });
    });
    if (!saved) throw new Error('The manufacturing order was deleted or changed by another user');
    if (id) await keepActuals(client, id);
    return saved;
  });
}
