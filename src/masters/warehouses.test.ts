import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import type { WarehouseCard } from '../contract/records.ts';
import type { SaveForm } from '../contract/saved-documents.ts';
import { deleteWarehouseCard, readWarehouseCardsFromDatabase } from './warehouses.ts';
import { saveWarehouse, unstamped } from './testing/cards.ts';

let company: TestCompany;
let main: WarehouseCard;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  main = await saveWarehouse({ warehouseNumber: ' 1 ', warehouseName: ' Main ', keeperName: 'سامر' });
});
afterAll(() => company.close());

const readAll = async () =>
  (await readWarehouseCardsFromDatabase(company.databaseName)).warehouses.map(unstamped);

test('a saved warehouse comes back as the list has it', async () => {
  expect(main).toEqual({
    id: 1,
    warehouseNumber: '1',
    warehouseName: 'Main',
    keeperName: 'سامر',
    phone: '',
    address: '',
    notes: '',
    isActive: true,
    updatedAt: '',
  });
  expect(await readAll()).toEqual([main]);
  expect(await saveWarehouse({ ...main, isActive: false })).toEqual({ ...main, isActive: false });
});

const refusals: { name: string; form: Partial<SaveForm<'warehouse-card'>>; message: string }[] = [
  { name: 'no number', form: { warehouseNumber: ' ' }, message: 'رقم المستودع مطلوب' },
  { name: 'no name', form: { warehouseName: '' }, message: 'اسم المستودع مطلوب' },
  {
    name: 'a name in use, in other letters',
    form: { warehouseName: ' MAIN ' },
    message: 'Warehouse name is already in use',
  },
  {
    name: 'a number in use',
    form: { warehouseNumber: '1' },
    message: 'رقم المستودع أو اسمه مستخدم بالفعل',
  },
  {
    name: 'a warehouse that is gone',
    form: { id: 99 },
    message: 'The warehouse was deleted or changed by another user',
  },
];

test.each(refusals)('refused, and nothing saved: $name', async ({ form, message }) => {
  const before = await readAll();
  await expect(saveWarehouse({ warehouseNumber: '2', warehouseName: 'Second', ...form })).rejects.toThrow(
    message,
  );
  expect(await readAll()).toEqual(before);
});

test('two users who save the same number or name at once: one has it', async () => {
  const forms = [
    { warehouseNumber: '5', warehouseName: 'East' },
    { warehouseNumber: '5', warehouseName: 'West' },
    { warehouseNumber: '6', warehouseName: 'North' },
    { warehouseNumber: '7', warehouseName: 'North' },
  ];
  const results = await Promise.allSettled(forms.map(saveWarehouse));
  expect(results.filter((result) => result.status === 'fulfilled')).toHaveLength(2);
  const saved = (await readAll()).slice(1).map((warehouse) => warehouse.warehouseNumber);
  expect(saved.filter((number) => number === '5')).toHaveLength(1);
  expect(saved).toHaveLength(2);
});

test('only a saved warehouse can be deleted, once', async () => {
  const { id } = await saveWarehouse({ warehouseNumber: '9', warehouseName: 'Old' });
  expect(await deleteWarehouseCard(String(id))).toEqual({ warehouseNumber: '9' });
  await expect(deleteWarehouseCard(id)).rejects.toThrow('Warehouse was not found');
  await expect(deleteWarehouseCard('new')).rejects.toThrow('No saved warehouse to delete');
});

test('two users who delete the same warehouse at once: one has done it', async () => {
  const { id } = await saveWarehouse({ warehouseNumber: '10', warehouseName: 'Older' });
  const results = await Promise.allSettled([id, id].map(deleteWarehouseCard));
  expect(results.map((result) => result.status).sort()).toEqual(['fulfilled', 'rejected']);
});
