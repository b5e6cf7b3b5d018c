import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { AccountCard, MaterialCard } from '../../../contract/records.ts';

const material = (id: number, materialNumber: string, materialName: string, unitName: string) =>
  ({ id, materialNumber, materialName, unitName, unit2Name: 'كرتونة', unit3Name: '' }) as MaterialCard;
const materials = [material(1, 'M1', 'شاي', 'كغ'), material(2, 'M2', 'شاي أخضر', 'kg')];
const answers = {
  listMaterialCards: { ok: true as const, count: 2, materials },
  listAccountCards: { ok: true as const, count: 0, accounts: [] as AccountCard[] },
  listWarehouseCards: { ok: true as const, count: 0, warehouses: [] },
  listCurrencies: { ok: true as const, loading: false as const, currencies: [] },
  getActiveDatabase: { name: '', file: '', database: 'x', provider: '', currencyName: 'SYP' },
};
const size = { width: 820, height: 440 };

test('A part of a name and Enter find the material, and Enter again shows its statement', async () => {
  const { page, lastArgument, timesAsked } = await openPage('material-statement-selector', answers, size);
  await page.keyboard.type('أخضر');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.getByRole('textbox', { name: 'المادة' }).inputValue()).toBe('M2 - شاي أخضر');
  await page.getByLabel('إظهار عمود الوحدة').check();
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/statement-selector.png` });
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.getByRole('textbox', { name: 'المادة' }).press('Enter');
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(lastArgument('openMaterialStatementPreviewWindow')).toMatchObject({
    ...{ materialId: 2, materialNumber: 'M2', accountId: '', warehouseName: '', unitName: '' },
    ...{ currencyName: 'SYP', showUnit: true, showWarehouse: false, reportTitle: 'كشف مادة' },
  });
});

test('What several materials hold asks the picker; an account that nobody has stops the statement', async () => {
  const address =
    'material-statement-selector&reportTitle=حركة المادة&materialId=1&materialNumber=M1&materialName=شاي';
  const { page, lastArgument } = await openPage(address, answers, size);
  const field = page.getByRole('textbox', { name: 'المادة' });
  expect(await field.inputValue()).toBe('M1 - شاي');
  await page.getByRole('textbox', { name: 'الحساب' }).fill('لا أحد');
  await page.getByRole('button', { name: 'استعراض' }).click();
  await page.getByRole('alert').getByText('لا يوجد حساب مطابق').waitFor();
  await field.fill('شا');
  await field.press('Enter');
  await page.getByRole('alert').getByText('يوجد أكثر من مادة مطابقة').waitFor();
  await expect.poll(() => lastArgument('openMaterialPickerWindow')).toEqual({ search: 'شا' });
  // A full name means its material, whatever longer names begin with it.
  await field.fill('شاي');
  await field.press('Enter');
  await expect.poll(() => field.inputValue()).toBe('M1 - شاي');
});
