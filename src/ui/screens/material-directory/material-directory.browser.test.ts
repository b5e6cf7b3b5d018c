import { expect, test } from 'vitest';
import { openPage } from '../../../../tests/open-page.ts';
import { materialCard } from '../../testing.ts';

const groups = [
  { id: 1, groupNumber: '1', groupName: 'غذائيات', parentGroupName: '', updatedAt: '' },
  { id: 2, groupNumber: '2', groupName: 'زيوت', parentGroupName: 'غذائيات', updatedAt: '' },
];
const materials = [
  materialCard(1, 'زيت زيتون', { groupName: 'زيوت' }),
  materialCard(2, 'أرز', { groupName: 'غذائيات' }),
  materialCard(3, 'مسمار', { groupName: '' }),
];

const openDirectory = (route: string) =>
  openPage(route, {
    listMaterialCards: { ok: true, count: 3, materials },
    listMaterialGroups: { ok: true, count: 2, groups },
    deleteMaterialGroup: { ok: false, error: 'لا يمكن حذف المجموعة لأنها مستخدمة بواسطة مادة.' },
  });

test('the directory opens folders, finds materials without one, and says why a group stays', async () => {
  const { page, lastArgument } = await openDirectory('material-directory');
  const content = page.getByRole('tree', { name: 'محتوى مجلد المواد' });
  await page.getByRole('treeitem', { name: 'غذائيات' }).click();
  expect(await content.getByRole('treeitem').allTextContents()).toEqual(['2زيوت', 'M-2أرز']);
  await page.getByRole('button', { name: 'حذف' }).click();
  await page.getByRole('button', { name: 'تأكيد الحذف' }).click();
  expect(await page.getByRole('alertdialog').textContent()).toContain('مستخدمة بواسطة مادة');
  await page.keyboard.press('Enter');

  await page.getByRole('tree', { name: 'مجلدات المواد' }).press('Escape');
  await page.getByRole('textbox', { name: 'بحث' }).fill('مسمار');
  await content.getByRole('treeitem', { name: 'مسمار' }).dblclick();
  await expect
    .poll(() => lastArgument('openMaterialCardWindow'))
    .toMatchObject({ materialId: 3, materialName: 'مسمار' });
});

test('the picker hands back the one material that is found, and offers a card for what is missing', async () => {
  const { page, requests } = await openDirectory('material-picker&search=الأرز');
  const search = page.getByRole('textbox', { name: 'بحث' });
  await page.getByRole('button', { name: 'إضافة مادة' }).click();
  const argumentOf = (asked: string) => requests.findLast(({ name }) => name === asked)?.argument;
  await expect.poll(() => argumentOf('openMaterialCardWindow')).toEqual({ materialName: 'الأرز' });
  await search.fill('ارز');
  await search.press('Enter');
  await expect
    .poll(() => argumentOf('selectMaterialCard'))
    .toMatchObject({ id: 2, materialName: 'أرز', unitName: 'قطعة', defaultUnit: '1' });
});
