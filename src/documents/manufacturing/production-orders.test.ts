import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import type { ManufacturingOrderForm } from '../../contract/production-records.ts';
import { withActiveCompanyClient, withCompanyTransaction } from '../../data/clients.ts';
import { saveSqlServerDocument } from '../../data/saving/save-path.ts';
import { todayIsoDate } from '../../shared/dates.ts';
import { prepareInvoices } from '../testing/invoices.ts';
import {
  recordManufacturingActuals,
  refreshManufacturingOrderActuals,
  type ManufacturingActual,
} from './production-actuals.ts';
import { listManufacturingOrders } from './production-orders.ts';

let company: TestCompany;
let bomId: number;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  const outputs = [
    { itemName: 'شاي', quantity: 1 },
    { itemName: 'سكر', quantity: 1 },
  ];
  const lines = [{ itemName: 'سكر', plannedQuantity: 2 }];
  const model = { bomNumber: '7', bomName: 'خلطة', outputs, lines };
  bomId = (await saveSqlServerDocument('manufacturing-bom', model)).bom.id;
});
afterAll(() => company.close());
beforeEach(async () => {
  await company.query('DELETE FROM manufacturing_operations');
  await company.query('DELETE FROM manufacturing_orders');
});

const save = async (form: Partial<ManufacturingOrderForm> = {}) =>
  (await saveSqlServerDocument('manufacturing-order', { bomId, plannedQuantity: 100, ...form })).order;
const list = () => withActiveCompanyClient(listManufacturingOrders);

test.each([
  ['without a model', { bomId: null }, 'اختر نموذج تصنيع لخطة الإنتاج'],
  ['of an unknown model', { bomId: 999_999 }, 'نموذج التصنيع غير موجود'],
  ['of nothing', { plannedQuantity: '-5' }, 'الكمية المخططة مطلوبة'],
  ['of less than a column holds', { plannedQuantity: 0.00001 }, 'الكمية المخططة مطلوبة'],
  ['for no real day', { plannedStartDate: '2026-02-30' }, 'التاريخ غير صالح'],
  ['that is gone', { id: 999_999 }, 'The manufacturing order was deleted or changed by another user'],
])('an order %s is refused', async (_name, form, refusal) => {
  await expect(save(form)).rejects.toThrow(refusal);
  expect(await list()).toEqual([]);
});

test('an order comes back as it was typed, with what is missing and what it costs beyond the plan', async () => {
  const { id, orderNumber } = await save({
    ...{ plannedQuantity: '1,000', actualQuantity: 400, scrapQuantity: 50, plannedCost: 0, actualCost: 70 },
    ...{ warehouseName: ' الرئيسي ', plannedStartDate: '2026-05-14', notes: 'وردية' },
  });
  expect(await list()).toEqual([
    {
      ...{ id, orderNumber, bomId, bomNumber: '7', bomName: 'خلطة', outputItemName: 'شاي' },
      ...{ warehouseId: null, warehouseName: 'الرئيسي', status: 'planned', notes: 'وردية' },
      ...{ plannedQuantity: 1000, actualQuantity: 400, quantityVariance: 400 - 1000 },
      ...{ scrapQuantity: 50, yieldPercent: ((400 - 50) / 1000) * 100 },
      ...{ plannedCost: 0, actualCost: 70, costVariance: 70 },
      ...{ plannedStartDate: '2026-05-14', completedDate: null },
      updatedAt: expect.any(String) as string,
    },
  ]);
});

test('an order keeps its number when it is edited without one, and new ones pass over those that are taken', async () => {
  const first = await save({ orderNumber: 'typed by hand' });
  expect(first.orderNumber).toMatch(/^MO-\d{5}$/);
  const number = (steps: number) =>
    `MO-${String(Number(first.orderNumber.slice(3)) + steps).padStart(5, '0')}`;
  const { id, orderNumber } = first;
  expect(await save({ id, plannedQuantity: 5 })).toMatchObject({ id, orderNumber });
  expect(await save({ id: first.id, orderNumber: number(1) })).toMatchObject({ orderNumber: number(1) });
  const second = await save();
  expect(second.orderNumber).toBe(number(2));
  const refusal = `رقم أمر الإنتاج ${number(1)} مستخدم بالفعل`;
  await expect(save({ id: second.id, orderNumber: number(1) })).rejects.toThrow(refusal);
  expect((await save()).orderNumber).toBe(number(3));
});

// ── what operations have produced ────────────────────────────────────────────────────────────────────────────

const inTransaction = <Result>(work: Parameters<typeof withCompanyTransaction<Result>>[1]) =>
  withCompanyTransaction(company.databaseName, work);

let last = 0;
/** Answers the id of an operation that made so much tea, and sugar beside it. */
async function produce(productionOrderId: number, tea: number, sugar = 0): Promise<number> {
  const [operation] = await company.query(
    `INSERT INTO manufacturing_operations (operation_number, operation_date, production_order_id)
     VALUES ($1, '2026-05-14', $2) RETURNING id`,
    [`MF-${(last += 1)}`, productionOrderId],
  );
  await company.query(
    `INSERT INTO manufacturing_operation_materials (operation_id, line_type, line_no, material_id, quantity)
     SELECT $1, 'output', 1, id, CASE material_name WHEN N'شاي' THEN $2 ELSE $3 END FROM materials`,
    [operation!.id, tea, sugar],
  );
  return Number(operation!.id);
}
const record = (operationId: number, change: Partial<ManufacturingActual>) =>
  inTransaction((client) =>
    recordManufacturingActuals(client, [
      {
        ...{ operationId, bomId, productionOrderId: null, postingStatus: '' },
        ...{ plannedInputQuantity: 0, plannedOutputQuantity: 0, plannedCost: 0 },
        ...{ actualInputQuantity: 0, actualOutputQuantity: 0, actualCost: 0 },
        ...change,
      },
    ]),
  );

test('an order is completed on the day on which its operations have made enough, and open again without one of them', async () => {
  const { id } = await save();
  const refresh = async () => {
    await inTransaction((client) => refreshManufacturingOrderActuals(client, [id, null, String(id), 'x']));
    return (await list())[0];
  };
  await produce(id, 40, 1000);
  await produce(id, 30);
  expect(await refresh()).toMatchObject({ status: 'in_progress', actualQuantity: 40 + 30 });
  const third = await produce(id, 30);
  expect(await refresh()).toMatchObject({ status: 'completed', completedDate: todayIsoDate() });
  await company.query(`UPDATE manufacturing_orders SET completed_date = '2026-05-20'`);
  expect(await refresh()).toMatchObject({ completedDate: '2026-05-20' });
  await company.query(`DELETE FROM manufacturing_operations WHERE id = ${third}`);
  expect(await refresh()).toMatchObject({ status: 'in_progress', completedDate: null });

  // What is left is filled in from this, and uses up what is there.
  await company.query(
    `UPDATE manufacturing_operation_materials SET quantity = 33.333333 WHERE quantity = 30`,
  );
  expect(await refresh()).toMatchObject({ actualQuantity: 73.333333 });
  await company.query(
    `UPDATE manufacturing_operation_materials SET quantity = 30 WHERE quantity = 33.333333`,
  );

  // 30 pieces and 5 cartons of 12: the model plans pieces.
  await company.query(
    `UPDATE manufacturing_operation_materials SET quantity = 5, unit_name = N'كرتونة' WHERE quantity = 40`,
  );
  expect(await refresh()).toMatchObject({ status: 'in_progress', actualQuantity: 30 + 5 * 12 });
  await company.query(
    `UPDATE manufacturing_operation_materials SET quantity = 40, unit_name = NULL WHERE quantity = 5`,
  );

  // A window that has read it long ago knows nothing of what was produced since.
  await save({ id, plannedQuantity: 70, actualQuantity: 0, status: 'planned' });
  expect((await list())[0]).toMatchObject({ status: 'completed', actualQuantity: 40 + 30 });
});

test.each([
  {
    name: 'more than went in is no scrap',
    actual: { actualInputQuantity: 10, actualOutputQuantity: 12 },
    stored: { scrap_quantity: 0, yield_percent: (12 / 10) * 100 },
  },
  {
    name: 'without a plan the yield is of what went in, and no cost is too high',
    actual: { actualInputQuantity: 8, actualOutputQuantity: 6, actualCost: 90 },
    stored: { scrap_quantity: 8 - 6, yield_percent: (6 / 8) * 100, actual_cost: 90, variance_cost: 0 },
  },
  {
    name: 'with a plan both are compared with it',
    actual: { plannedOutputQuantity: 20, actualInputQuantity: 8, actualOutputQuantity: 6, plannedCost: 2500 },
    stored: { yield_percent: (6 / 20) * 100, planned_cost: 2500, variance_cost: -2500 },
  },
])('$name', async ({ actual, stored }) => {
  const operationId = await produce((await save()).id, 1);
  await record(operationId, actual);
  const [row] = await company.query('SELECT * FROM manufacturing_operations');
  expect(row).toMatchObject({ ...stored, posting_status: 'posted' });
});

test('an operation that changes its order is counted in the new one and no longer in the old one', async () => {
  const [from, to] = [await save(), await save()];
  const operationId = await produce(from.id, 10);
  await record(operationId, { productionOrderId: from.id, actualCost: 5 });
  expect(await list()).toMatchObject([{ actualQuantity: 10, actualCost: 5 }, { actualQuantity: 0 }]);
  await record(operationId, { productionOrderId: to.id, actualCost: 6 });
  expect(await list()).toMatchObject([
    { actualQuantity: 0, actualCost: 0 },
    { actualQuantity: 10, actualCost: 6 },
  ]);
  expect(await record(999_999, { productionOrderId: to.id })).toHaveLength(1);
  expect(await company.query('SELECT id FROM manufacturing_operations')).toHaveLength(1);
});
