import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import type { MaterialCard } from '../contract/records.ts';
import { findRenamedUnits } from '../shared/stock/units.ts';
import { deleteMaterialGroup, readMaterialGroupsFromDatabase, saveMaterialGroup } from './material-groups.ts';
import { deleteMaterialCard, readMaterialCardsFromDatabase } from './materials.ts';
import { saveMaterial, unstamped } from './testing/cards.ts';

let company: TestCompany;
let oil: MaterialCard;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  oil = await saveMaterial({
    materialNumber: ' M-1 ',
    materialName: 'زيت',
    groupName: 'زيوت',
    unit2Name: 'كرتون',
    unit2Factor: '12',
    defaultUnit: '7',
  });
});
afterAll(() => company.close());

const readAll = async () =>
  (await readMaterialCardsFromDatabase(company.databaseName)).materials.map(unstamped);

test('a card comes back with its barcodes, the primary one first', async () => {
  await company.query(
    `INSERT INTO material_barcodes (material_id, barcode, is_primary) VALUES ($1, N'111', 0), ($1, N' ', 0), ($1, N'222', 1)`,
    [oil.id],
  );
  expect(await readAll()).toEqual([
    { ...oil, materialNumber: 'M-1', defaultUnit: '1', barcodes: ['222', '111'] },
  ]);
});

test.each([
  { name: 'no number', card: { materialName: 'أرز' }, message: 'رقم المادة مطلوب' },
  { name: 'no name', card: { materialNumber: '2' }, message: 'اسم المادة مطلوب' },
  {
    name: 'no group',
    card: { materialNumber: '2', materialName: 'أرز', groupName: ' ' },
    message: 'المجموعة مطلوبة',
  },
  {
    name: 'a number in use',
    card: { materialNumber: 'm-1', materialName: 'أرز' },
    message: /رقم المادة مستخدم/,
  },
  {
    name: 'a name in use',
    card: { materialNumber: '2', materialName: ' زيت ' },
    message: /اسم المادة مستخدم/,
  },
  {
    name: 'a unit twice, which would count by two factors',
    card: { materialNumber: '2', materialName: 'أرز', unitName: 'كغ', unit2Name: 'KG', unit2Factor: '12' },
    message: 'الوحدة "KG" مكررة في بطاقة المادة',
  },
  {
    name: 'a card that is gone',
    card: { id: 99, materialNumber: '2', materialName: 'أرز' },
    message: /deleted or changed by another user/,
  },
])('refused: $name', async ({ card, message }) => {
  await expect(saveMaterial(card)).rejects.toThrow(message);
  expect(await readAll()).toHaveLength(1);
});

test('another name of a material or of its unit reaches its lines, and no others', async () => {
  const soap = await saveMaterial({ materialNumber: '5', materialName: 'صابون', unitName: 'كرتون' });
  await company.query(
    `INSERT INTO transfer_operations (operation_number, from_warehouse_name, to_warehouse_name, operation_date)
     VALUES (N'TR-1', N'أ', N'ب', '2026-01-01');
     INSERT INTO transfer_operation_lines (operation_id, line_no, item_name, material_id, unit_name, quantity)
     SELECT MAX(id), 1, N'زيت', $1, N'كرتون', 2 FROM transfer_operations;
     INSERT INTO transfer_operation_lines (operation_id, line_no, item_name, material_id, unit_name, quantity)
     SELECT MAX(id), 2, N'M-1', NULL, N'قطعة', 2 FROM transfer_operations;
     INSERT INTO transfer_operation_lines (operation_id, line_no, item_name, material_id, unit_name, quantity)
     SELECT MAX(id), 3, N'صابون', $2, N'كرتون', 2 FROM transfer_operations;`,
    [oil.id, soap.id],
  );
  await saveMaterial({ ...oil, materialName: 'زيت زيتون', unit2Name: 'صندوق' });
  expect(
    await company.query('SELECT item_name, unit_name FROM transfer_operation_lines ORDER BY line_no'),
  ).toEqual([
    { item_name: 'زيت زيتون', unit_name: 'صندوق' },
    { item_name: 'زيت زيتون', unit_name: 'قطعة' },
    { item_name: 'صابون', unit_name: 'كرتون' },
  ]);
  await expect(deleteMaterialCard(oil.id)).rejects.toThrow(
    'المادة مستخدمة في عمليات المناقلة، لذلك لا يمكن حذفها.',
  );
});

const card = (...units: [name: string, factor?: string][]): MaterialCard => ({
  ...oil,
  unitName: units[0]?.[0] ?? '',
  unit2Name: units[1]?.[0] ?? '',
  unit2Factor: units[1]?.[1] ?? '',
  unit3Name: units[2]?.[0] ?? '',
  unit3Factor: units[2]?.[1] ?? '',
});

test.each([
  {
    name: 'a new name, the same factor',
    from: card(['kg'], ['كيس', '25']),
    to: card(['kg'], ['شوال', '25.0']),
    renamed: { كيس: 'شوال' },
  },
  {
    name: 'another factor: another unit',
    from: card(['kg'], ['كيس', '25']),
    to: card(['kg'], ['شوال', '50']),
    renamed: {},
  },
  {
    name: 'two units that changed places',
    from: card(['أ'], ['ب', '1']),
    to: card(['ب'], ['أ', '1']),
    renamed: {},
  },
  { name: 'the same unit written otherwise', from: card(['كغ']), to: card(['KG']), renamed: {} },
  {
    name: 'the first unit of a material without one',
    from: card(),
    to: card(['قطعة']),
    renamed: { '': 'قطعة' },
  },
  { name: 'a unit more', from: card(['قطعة']), to: card(['قطعة'], ['صندوق', '1']), renamed: {} },
  { name: 'a unit that is gone', from: card(['أ'], ['ب', '2']), to: card(['أ']), renamed: {} },
])('units of lines: $name', ({ from, to, renamed }) => {
  expect(Object.fromEntries(findRenamedUnits(from, to))).toEqual(renamed);
});

test('a group is renamed with its materials and subgroups, and stays while something names it', async () => {
  const oils = await saveMaterialGroup({ groupNumber: '1', groupName: 'زيوت', parentGroupName: '' });
  const fine = await saveMaterialGroup({
    groupNumber: '2',
    groupName: 'زيوت فاخرة',
    parentGroupName: 'زيوت',
  });
  await expect(saveMaterialGroup({ ...fine, id: null })).rejects.toThrow(
    'يوجد بالفعل مجموعة أخرى تحمل الاسم نفسه.',
  );
  await expect(saveMaterialGroup({ ...fine, parentGroupName: fine.groupName })).rejects.toThrow(
    'تابعة لنفسها',
  );
  await expect(saveMaterialGroup({ ...oils, parentGroupName: 'زيوت فاخرة' })).rejects.toThrow(
    'لا يمكن إنشاء حلقة داخل دليل المواد',
  );
  await saveMaterialGroup({ ...oils, groupName: 'دهون' });

  expect((await readAll()).map(({ groupName }) => groupName)).toEqual(['دهون', 'عام']);
  const { groups } = await readMaterialGroupsFromDatabase(company.databaseName);
  expect(groups.map(unstamped)).toContainEqual({
    ...fine,
    parentGroupName: 'دهون',
  });
  await expect(deleteMaterialGroup(oils.id)).rejects.toThrow('مستخدمة بواسطة مادة');
  expect(await deleteMaterialGroup(fine.id)).toEqual({ groupNumber: '2' });
  await expect.poll(() => company.events.map(({ name }) => name)).toContain('onMaterialCardCacheChanged');
});
