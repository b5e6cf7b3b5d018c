/*
 * Runs production models through the general save and delete paths against a test company's
 * database and reads them back with the list. One company serves all tests and is closed at the
 * end, while the models are emptied before each test, so no test may count on another's. The small
 * builders make forms that are valid by default, and each test overrides only what it is about.
 * Materials and units, such as a carton of 12 pieces, have to be there from the setup.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import type { ManufacturingBomForm } from '../../contract/manufacturing-records.ts';
import { withActiveCompanyClient } from '../../data/clients.ts';
import { deleteSqlServerDocument, saveSqlServerDocument } from '../../data/saving/save-path.ts';
import { prepareInvoices } from '../testing/invoices.ts';
import { listManufacturingBoms } from './production-models.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  // Gets no company passed in, so one must be open by then.
  await prepareInvoices();
});
afterAll(() => company.close());
// Lets every test, and each case of the table below, save number 1 in version 1 again without
// meeting a duplicate.
beforeEach(() => company.query('DELETE FROM manufacturing_boms'));

/**
 * The blank default share means that none was typed, which leaves the division of cost to the
 * quantities.
 */
const made = (itemName: string, quantity: number | string, allocationPercent: number | string = '') => ({
  itemName,
  unitName: 'قطعة',
  quantity,
  allocationPercent,
});
const used = (itemName: string, plannedQuantity: number | string, wastePercent: number | string = 0) => ({
  itemName,
  unitName: 'قطعة',
  plannedQuantity,
  wastePercent,
});
/**
 * Fields given replace the defaults whole: a list of outputs is not merged with the tea. Without
 * an id a new model is created.
 */
const save = async (form: Partial<ManufacturingBomForm> = {}) => {
  const model = { bomNumber: '1', bomName: 'خلطة', outputs: [made('شاي', 1)], lines: [used('سكر', 2)] };
  return (await saveSqlServerDocument('manufacturing-bom', { ...model, ...form })).bom;
};
/**
 * Reads from the database, so the tests see what was stored and not what the save answered.
 */
const list = () => withActiveCompanyClient(listManufacturingBoms);

/**
 * Rejections are matched by part of the message, so these texts must stay in step with what saving
 * throws.
 */
const noProduct = 'رقم النموذج واسمه والمادة الناتجة مطلوبة';
const badShares = 'مجموع نسب توزيع تكلفة المنتجات الناتجة يجب أن يساوي 100%';

// A list is the shares expected after saving, a text the refusal. Quantities 3 and 1 give 75 and
// 25, and a share of -5 counts as none typed. A carton and 4 pieces weigh 12 to 4. Typed shares of
// 60 and 40.005 miss 100 by 0.005 and pass; 60 and 39.98 miss it by 0.02 and fail.
test.each([
  ['one product bears all', [made('شاي', 2, 0)], [100]],
  ['one product keeps its share', [made('شاي', 2, 50)], [50]],
  ['without shares the quantities decide', [made('شاي', 3), made('سكر', 1, -5)], [75, 25]],
  ['a carton and 4 pieces are 16', [{ ...made('شاي', 1), unitName: 'كرتونة' }, made('سكر', 4)], [75, 25]],
  ['shares may miss the whole by a hundredth', [made('شاي', 3, 60), made('سكر', 1, 40.005)], [60, 40.005]],
  ['but not by more', [made('شاي', 3, 60), made('سكر', 1, 39.98)], badShares],
  ['a product without a quantity is none', [made('شاي', 0.00001, 100)], noProduct],
  ['nor is an unknown one', [made('قهوة', 1)], noProduct],
])('cost shares: %s', async (_name, outputs, expected) => {
  if (typeof expected === 'string') return expect(save({ outputs })).rejects.toThrow(expected);
  await save({ outputs });
  expect((await list())[0]!.outputs.map((output) => output.allocationPercent)).toEqual(expected);
});

test('a model comes back as it was typed, and each save replaces its rows', async () => {
  const [account] = await company.query('SELECT TOP 1 id, account_name FROM account_cards ORDER BY id');
  const wages = {
    accountId: Number(account!.id),
    account: '51 - أجور',
    description: ' وردية ',
    amount: '1,200.5',
  };
  const { id } = await save({
    bomNumber: ' BOM-7 ',
    outputs: [],
    ...{ outputItemName: 'm1', outputUnitName: 'كرتونة', outputQuantity: '1,000' },
    lines: [used('سكر', '2.5', 5), used('قهوة', 1), used('M2', 3, -1)],
    extraCosts: [{ account: '', amount: 5 }, wages, { account: 'كهرباء', amount: 0 }],
    effectiveFrom: '2026-05-14',
  });
  const [model] = await list();
  // Lists must match in length here, so a row that should have been dropped fails the test.
  expect(model).toMatchObject({
    ...{ id, bomNumber: 'BOM-7', version: 1, status: 'active', effectiveFrom: '2026-05-14', notes: null },
    ...{ outputItemName: 'شاي', outputUnitName: 'كرتونة', outputQuantity: 1000 },
    outputs: [{ lineNo: 1, itemName: 'شاي', quantity: 1000, allocationPercent: 100 }],
    lines: [
      { lineNo: 1, itemName: 'سكر', plannedQuantity: 2.5, wastePercent: 5 },
      { lineNo: 3, itemName: 'سكر', plannedQuantity: 3, wastePercent: 0 },
    ],
    extraCosts: [{ lineNo: 2, account: '51 - أجور', description: 'وردية', amount: 1200.5 }],
  });
  // The default form has one product, one line and no costs; these counts, and the list after
  // them, show that the earlier rows were replaced and not added to.
  expect(await save({ id, bomName: 'أخرى' })).toMatchObject({
    id,
    outputCount: 1,
    lineCount: 1,
    extraCostCount: 0,
  });
  expect(await list()).toMatchObject([{ id, bomName: 'أخرى', lines: [{ itemName: 'سكر' }], extraCosts: [] }]);
});

test('a number stands once in each version, and a refused save changes nothing', async () => {
  const { id } = await save();
  await expect(save()).rejects.toThrow('رقم النموذج 1 مستخدم بالفعل في الإصدار 1');
  await save({ version: 2 });
  // Its only line names an unknown material, so no line is left.
  await expect(save({ id, lines: [used('قهوة', 1)] })).rejects.toThrow('أضف مادة أولية واحدة على الأقل');
  // An id that is not there is refused and does not become a new model.
  await expect(save({ id: 999_999 })).rejects.toThrow('deleted or changed by another user');
  expect(await list()).toMatchObject([
    { id, version: 1, lines: [{ itemName: 'سكر' }] },
    { version: 2, lines: [{ itemName: 'سكر' }] },
  ]);
});

test('a model that an order uses stays; an operation only loses it', async () => {
  const { id } = await save();
  await company.query(`INSERT INTO manufacturing_orders (order_number, bom_id) VALUES ('MO-00001', ${id})`);
  await expect(deleteSqlServerDocument('manufacturing-bom', id)).rejects.toThrow('مستخدم في أوامر الإنتاج');
  await company.query('DELETE FROM manufacturing_orders');
  await company.query(
    `INSERT INTO manufacturing_operations (operation_number, operation_date, bom_id) VALUES ('MF-1', '2026-05-14', ${id})`,
  );
  expect((await deleteSqlServerDocument('manufacturing-bom', id)).bom).toMatchObject({
    id,
    bomNumber: '1',
    bomName: 'خلطة',
  });
  // The operation itself must survive with its reference emptied.
  expect(await company.query('SELECT bom_id FROM manufacturing_operations')).toEqual([{ bom_id: null }]);
  await expect(deleteSqlServerDocument('manufacturing-bom', id)).rejects.toThrow('نموذج التصنيع غير موجود');
});
