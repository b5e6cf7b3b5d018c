import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { ManufacturingBom } from '../../../contract/manufacturing-records.ts';
import { productionModel } from '../../testing.ts';

const cost = { id: 1, lineNo: 1, accountId: 5, account: '512 - أجور', description: 'وردية', amount: 1250.5 };
const models = [
  productionModel(1, 'خلطة زعتر حلبي مع السمسم المحمص والفستق', { extraCosts: [cost], notes: 'على دفعتين' }),
  productionModel(2, 'دقة', {
    lines: [
      {
        id: 2,
        lineNo: 1,
        materialId: 3,
        itemName: 'كمون',
        unitName: 'كغ',
        plannedQuantity: 2,
        wastePercent: 0,
      },
    ],
  }),
];

const openDirectory = (boms: ManufacturingBom[]) =>
  openPage(
    'manufacturing-bom-directory',
    {
      listManufacturingBoms: () => ({ ok: true, boms: [...boms], loading: false }),
      deleteManufacturingBom: { ok: false, error: 'لا يمكن حذف نموذج تصنيع مستخدم في أوامر الإنتاج' },
    },
    { width: 900, height: 580 },
  );

test('the directory finds models by their materials, and shows what the chosen one holds', async () => {
  const listed = [...models];
  const { page, lastArgument, emit } = await openDirectory(listed);
  const tree = page.getByRole('tree', { name: 'شجرة نماذج التصنيع' });
  const rows = page.getByRole('tree', { name: 'محتوى نموذج التصنيع' }).getByRole('treeitem');
  await expect
    .poll(() => rows.allTextContents())
    .toEqual(['المواد المصنعة1', '100 كغ خلطة زعتر', '40 كغ سماق · هدر 5%', '1,250.50 · 512 - أجور · وردية']);
  expect(await findAccessibilityFaults(page)).toEqual([]);
  if (process.env.SHOTS) {
    await page.screenshot({ path: `${process.env.SHOTS}/bom-directory.png` });
    await page.setViewportSize({ width: 1366, height: 768 });
    await page.screenshot({ path: `${process.env.SHOTS}/bom-directory-large.png` });
  }

  await page.getByRole('textbox', { name: 'بحث' }).fill('كمون');
  await expect
    .poll(() => tree.getByRole('treeitem').allTextContents())
    .toEqual(['نماذج التصنيع2', 'BOM-2دقة']);
  expect(await rows.nth(2).textContent()).toContain('سماق'); // the chosen one stays
  await tree.getByRole('treeitem', { name: 'دقة' }).dblclick();
  await expect.poll(() => lastArgument('openManufacturingBomCardWindow')).toEqual({ bomId: '2' });
  expect(await rows.nth(2).textContent()).toBe('2 كغ كمون');

  await page.getByRole('button', { name: 'حذف' }).click();
  await page.getByRole('button', { name: 'تأكيد الحذف' }).click();
  await expect.poll(() => page.getByRole('alertdialog').textContent()).toContain('مستخدم في أوامر الإنتاج');
  await page.keyboard.press('Enter');
  listed.pop();
  const notice = { documentType: 'manufacturing-bom', database: '', action: 'delete' } as const;
  await emit('onAccountingDocumentsChanged', notice);
  await expect.poll(() => rows.nth(2).textContent()).toContain('سماق');
});

test('a company without models says so', async () => {
  const { page } = await openDirectory([]);
  await page.getByText('لا توجد نماذج تصنيع').waitFor();
  expect(await page.getByRole('treeitem').allTextContents()).toEqual(['نماذج التصنيع0']);
});
