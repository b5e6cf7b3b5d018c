import { expect, test } from 'vitest';
import { openPage } from '../../../../tests/open-page.ts';
import type { CostCenterForm, CostCenterWithBalances } from '../../../contract/master-data.ts';

test('centres typed in a row are stored each, and a change names both', async () => {
  const centers: CostCenterWithBalances[] = [];
  const { page, requests } = await openPage('cost-center-directory', {
    listCostCenters: () => ({ ok: true, count: centers.length, costCenters: [...centers] }),
    saveCostCenter: (form) => {
      const { id, ...rest } = form as CostCenterForm;
      const saved = { ...rest, id: Number(id ?? centers.length + 1), parentName: '', updatedAt: '' };
      const costCenter = { ...saved, debitBalance: 0, creditBalance: 0 } as CostCenterWithBalances;
      centers[costCenter.id - 1] = costCenter;
      return { ok: true, costCenter };
    },
  });
  const code = page.getByLabel('رقم المركز');
  const name = page.getByLabel('اسم المركز');
  for (const [number, text] of [
    ['1', 'دمشق'],
    ['2', 'حلب'],
  ] as const) {
    await code.and(page.locator(':focus')).waitFor();
    await page.keyboard.type(number);
    await page.keyboard.press('Control+s');
    await name.and(page.locator(':focus')).waitFor();
    await code.focus();
    await page.keyboard.press('Enter');
    await page.keyboard.type(text);
    await page.keyboard.press('Control+s');
    await page.getByText(`تم حفظ مركز الكلفة ${number} - ${text}`).waitFor();
  }
  expect(centers.map(({ centerName }) => centerName)).toEqual(['دمشق', 'حلب']);

  await page.getByRole('option', { name: 'دمشق' }).click();
  await name.fill('حمص');
  await page.keyboard.press('Control+s');
  const question = page.getByRole('alertdialog');
  await question.waitFor();
  expect(await question.innerText()).toContain('«دمشق» ← «حمص»');
  await page.getByRole('button', { name: 'إلغاء' }).click();
  expect(requests.filter((request) => request.name === 'saveCostCenter')).toHaveLength(2);

  // Neither another centre nor the X takes what is typed.
  for (const leave of [
    page.getByRole('option', { name: 'حلب' }),
    page.getByRole('button', { name: 'إغلاق' }),
  ]) {
    await leave.click();
    await page.getByRole('button', { name: 'متابعة التحرير' }).click();
    expect(await name.inputValue()).toBe('حمص');
  }
  await page.getByRole('option', { name: 'حلب' }).click();
  await page.getByRole('button', { name: 'المتابعة بدون حفظ' }).click();
  await expect.poll(() => name.inputValue()).toBe('حلب');
  await page.getByRole('button', { name: 'إغلاق' }).click();
  await expect.poll(() => requests.some((request) => request.name === 'close')).toBe(true);
});
