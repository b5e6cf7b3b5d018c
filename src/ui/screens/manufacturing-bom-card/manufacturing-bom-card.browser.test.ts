import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { ManufacturingBomForm } from '../../../contract/manufacturing-records.ts';
import { accountCard, materialCard, productionModel } from '../../testing.ts';

const materials = [
  materialCard(1, 'خلطة زعتر حلبي مع السمسم المحمص والفستق', { materialNumber: '10', unitName: 'كغ' }),
  materialCard(2, 'سماق', { materialNumber: '20', unitName: 'كغ' }),
  materialCard(3, 'سمسم محمص', { materialNumber: '30', unitName: 'كغ' }),
];
const rich = productionModel(8, 'خلطة الربيع بالفستق الحلبي المحمص على دفعتين', {
  notes: 'الفرق في الوزن من رطوبة الزعتر',
  outputs: [
    {
      id: 1,
      lineNo: 1,
      materialId: 1,
      itemName: materials[0]!.materialName,
      unitName: 'كغ',
      quantity: 1250000.1255,
      allocationPercent: 78.3333,
    },
    {
      id: 2,
      lineNo: 2,
      materialId: 3,
      itemName: 'سمسم محمص',
      unitName: 'كغ',
      quantity: 48,
      allocationPercent: 21.6667,
    },
  ],
  extraCosts: [
    {
      id: 1,
      lineNo: 1,
      accountId: 5,
      account: '512 - أجور عمال الإنتاج',
      description: 'وردية الأربعاء والخميس',
      amount: 125000000.25,
    },
  ],
});

async function openCard(address = '', size = { width: 920, height: 520 }) {
  const models = [productionModel(7, 'خلطة'), rich];
  const opened = await openPage(
    `manufacturing-bom-card${address}`,
    {
      listMaterialCards: { ok: true, count: materials.length, materials },
      listAccountCards: { ok: true, count: 1, accounts: [accountCard(5, '512', 'أجور الإنتاج')] },
      listManufacturingBoms: () => ({ ok: true, boms: [...models], loading: false }),
      saveManufacturingBom: ({ id, bomNumber }) => {
        if (!id) models.push(productionModel(9, 'جديد', { bomNumber }));
        const counts = { outputCount: 1, lineCount: 1, extraCostCount: 0 };
        return {
          ok: true,
          bom: { id: Number(id) || 9, bomNumber, updatedAt: '', ...counts },
          queued: false,
          offline: false,
        };
      },
      deleteManufacturingBom: (wanted) => {
        const shown = models.findIndex(({ id }) => typeof wanted === 'object' && id === Number(wanted.id));
        const [bom] = models.splice(shown, 1);
        return { ok: true, bom: bom!, queued: false, offline: false };
      },
    },
    size,
  );
  const saved = () =>
    opened.requests.findLast(({ name }) => name === 'saveManufacturingBom')?.argument as ManufacturingBomForm;
  return { ...opened, saved };
}

const cell = (page: Page, grid: string, name: string, row = 0) =>
  page.getByRole('region', { name: grid }).getByRole('textbox', { name, exact: true }).nth(row);
const status = (page: Page) => page.getByRole('status').first();
const position = (page: Page) => page.getByRole('textbox', { name: 'رقم السجل أو نموذج التصنيع' });
const save = (page: Page) => page.getByRole('button', { name: 'حفظ', exact: true }).click();

test('a model is typed by keyboard, and stays in its card', async () => {
  const { page, saved, lastArgument, emit } = await openCard();
  await expect.poll(() => position(page).inputValue()).toBe('3');
  await save(page);
  await expect.poll(() => status(page).textContent()).toBe('رقم النموذج واسمه مطلوبان');
  for (const text of ['BOM-9', 'خلطة جديدة']) {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  }
  await save(page);
  await expect.poll(() => status(page).textContent()).toContain('أضف مادة مصنعة واحدة على الأقل');
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.getAttribute('data-column')))
    .toBe('item');
  for (const text of ['10', '3', '70', '20', '1']) {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  }
  await page.keyboard.type('20');
  await cell(page, 'المواد الأولية', 'المادة').click();
  for (const text of ['30', '2', '5']) {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  }
  await save(page);
  await expect.poll(() => status(page).textContent()).toContain('يجب أن يساوي 100%');
  await page.keyboard.type('80');
  await cell(page, 'التكاليف الإضافية', 'البيان').fill('وردية');
  await save(page);
  await expect.poll(() => status(page).textContent()).toContain('اختر الحساب');
  await page.keyboard.press('Enter'); // an empty cell asks for its account
  await expect.poll(() => lastArgument('openAccountPickerWindow')).toEqual({ search: '' });
  await emit('onLookupPickerCanceled', { pickerType: 'account-picker' });
  for (const text of ['512', '', '30']) {
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  }
  await save(page);
  await page.getByRole('button', { name: 'تأكيد الحفظ' }).click();
  await expect.poll(() => status(page).textContent()).toBe('تم الحفظ BOM-9');
  expect(await position(page).inputValue()).toBe('3');
  expect(saved()).toMatchObject({
    ...{ bomNumber: 'BOM-9', version: 1, status: 'active', outputMaterialId: 1, outputQuantity: 3 },
    outputs: [
      { materialId: 1, unitName: 'كغ', quantity: 3, allocationPercent: 80 },
      { materialId: 2, quantity: 1, allocationPercent: 20 },
    ],
    lines: [{ materialId: 3, itemName: 'سمسم محمص', plannedQuantity: 2, wastePercent: 5 }],
    extraCosts: [{ account: '512 - أجور الإنتاج', accountId: 5, description: 'وردية', amount: 30 }],
  });
});

test('the card finds models by number, name and product, and deletes the shown one', async () => {
  const { page, timesAsked, emit } = await openCard('&bomId=8');
  const title = page.getByRole('heading', { level: 1 });
  await expect.poll(() => title.textContent()).toContain('BOM-8');
  if (process.env.SHOTS) {
    await page.screenshot({ path: `${process.env.SHOTS}/bom-card.png` });
    await page.setViewportSize({ width: 1366, height: 768 });
    await page.screenshot({ path: `${process.env.SHOTS}/bom-card-large.png` });
  }
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await position(page).fill('زعتر');
  await position(page).press('Enter');
  await expect.poll(() => timesAsked('openManufacturingBomDirectoryWindow')).toBe(1);
  await position(page).fill('bom-7');
  await position(page).press('Enter');
  await expect.poll(() => position(page).inputValue()).toBe('1');
  // A model of an older file names its product in the header alone.
  expect(await cell(page, 'المواد المصنعة', 'المادة').inputValue()).toBe('خلطة زعتر');
  await page.getByRole('button', { name: 'حذف', exact: true }).click();
  await page.getByRole('button', { name: 'تأكيد الحذف' }).click();
  await expect.poll(() => status(page).textContent()).toBe('تم حذف BOM-7');
  expect(await page.getByRole('textbox', { name: 'رقم النموذج' }).inputValue()).toBe('BOM-8');
  await emit('onManufacturingBomCardRequested', { action: 'new', bomId: '' });
  await expect.poll(() => position(page).inputValue()).toBe('2');
});
