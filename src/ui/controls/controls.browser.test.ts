import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../tests/open-page.ts';

const sheet = () => openPage('controls-sheet', {}, { width: 1100, height: 820 });

test('nothing keeps people from using a control, whatever is open', async () => {
  const { page } = await sheet();
  const faults: string[] = [];
  const check = async () => faults.push(...(await findAccessibilityFaults(page)));
  await check();
  await page.getByRole('combobox', { name: 'العملة' }).press('Enter');
  await check();
  await page.keyboard.press('Escape');
  await page.getByRole('combobox', { name: 'التاريخ', exact: true }).press('ArrowDown');
  await check();
  await page.keyboard.press('Escape');
  await page.getByRole('tab', { name: 'القوائم' }).click();
  await check();
  await page.getByRole('button', { name: 'حذف' }).click();
  await check();
  expect(faults).toEqual([]);
});
