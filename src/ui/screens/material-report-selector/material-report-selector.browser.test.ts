import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { AccountCard, MaterialCard } from '../../../contract/records.ts';

const account = (id: number, accountName: string, partyType: string) =>
  ({ id, accountNumber: `12${id}`, accountName, partyType, parentAccountName: '' }) as AccountCard;
const answers = {
  listAccountCards: {
    ...{ ok: true as const, count: 2 },
    accounts: [account(1, 'الصندوق', ''), account(2, 'شركة الصندوق الذهبي', 'supplier')],
  },
  listMaterialGroups: {
    ...{ ok: true as const, count: 1 },
    groups: [{ id: 4, groupNumber: 'G1', groupName: 'زيوت', parentGroupName: '', updatedAt: '' }],
  },
  listMaterialCards: {
    ...{ ok: true as const, count: 1 },
    materials: [{ id: 1, materialNumber: 'M1', materialName: 'زيت زيتون' } as MaterialCard],
  },
};

test('profits are asked for by a customer or supplier, whom a part of the name finds', async () => {
  const address = 'material-report-selector&reportType=report-invoice-profit';
  const { page, lastArgument, timesAsked, emit } = await openPage(address, answers, {
    width: 720,
    height: 270,
  });
  await page.keyboard.press('ArrowDown');
  await expect
    .poll(() => lastArgument('openAccountPickerWindow'))
    .toEqual({ search: '', partyType: 'party-card' });
  await emit('onAccountSelected', account(1, 'الصندوق', ''));
  await page.getByRole('alert').getByText('اختر حساب زبون/مورد فقط').waitFor();
  await page.keyboard.type('صندوق');
  await page.getByRole('button', { name: 'استعراض' }).click();
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(lastArgument('openMaterialReportWindow')).toMatchObject({
    reportType: 'report-invoice-profit',
    customerId: 2,
    customerNumber: '122',
    materialId: '',
  });
});

test('Enter goes from field to field, and only on the button does it open the report', async () => {
  const address = 'material-report-selector&reportType=report-invoice-profit';
  const { page, requests, timesAsked } = await openPage(address, answers, { width: 720, height: 270 });
  const party = page.getByRole('textbox', { name: 'حساب الزبون/المورد' });
  await party.fill('صندوق');
  await party.press('Enter');
  await expect.poll(() => party.inputValue()).toContain('شركة الصندوق الذهبي');
  await party.press('Enter');
  expect(await party.evaluate((field) => field === document.activeElement)).toBe(false);
  expect(requests.some(({ name }) => name === 'openMaterialReportWindow')).toBe(false);
  await page.getByRole('button', { name: 'استعراض' }).press('Enter');
  await expect.poll(() => timesAsked('close')).toBe(1);
});

test('the inventory is asked for by a group and a material', async () => {
  const address = 'material-report-selector&reportType=report-materials-inventory';
  const { page, lastArgument, timesAsked } = await openPage(address, answers, { width: 760, height: 330 });
  await page.keyboard.type('زيو');
  await page.getByRole('textbox', { name: 'المادة' }).fill('لا شيء');
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/report-selector.png` });
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await page.getByRole('button', { name: 'استعراض' }).click();
  await page.getByRole('alert').getByText('لا توجد مادة مطابقة').waitFor();
  await page.getByRole('textbox', { name: 'المادة' }).fill('');
  await page.getByRole('button', { name: 'استعراض' }).click();
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(lastArgument('openMaterialReportWindow')).toMatchObject({
    groupId: 4,
    groupName: 'زيوت',
    materialName: '',
  });
});
