import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';

const getActiveDatabase = { name: 'شركة', file: '', database: 'MorDb001', provider: 'sqlserver' };

test('what is chosen by keyboard is stored, and told to the workspace', async () => {
  const { page, lastArgument, timesAsked } = await openPage('desktop-shortcuts', { getActiveDatabase });
  const slot = (number: number) => page.getByRole('group', { name: `الموقع ${number}` });
  const key = (number: number) => slot(number).getByRole('button', { name: 'تسجيل اختصار' });
  expect(await findAccessibilityFaults(page)).toEqual([]);

  await key(2).press('Enter');
  await page.keyboard.press('Control+0');
  await page.getByText('استخدم F1–F4').waitFor();
  await page.keyboard.press('Control+4'); // that of the fourth slot: they swap
  await page.getByText('استخدم F1–F4').waitFor({ state: 'detached' });
  await key(1).press('Enter');
  await page.keyboard.press('Escape');

  await slot(1).getByRole('combobox').click();
  await page.getByRole('option', { name: 'شجرة الحسابات' }).click(); // the third slot's
  await page.getByRole('button', { name: 'حفظ التخصيص' }).click();
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(lastArgument('notifyDesktopShortcutsChanged')).toEqual({
    database: 'MorDb001',
    quickActionIds: ['accountDirectory', 'receiptVoucher', 'salesInvoice', 'materialCard'],
    keyboardShortcuts: ['Ctrl+1', 'Ctrl+4', 'Ctrl+3', 'Ctrl+2'],
  });
  expect(await page.evaluate(() => Object.keys(localStorage).length)).toBe(2);
});

test('without a company nothing can be saved', async () => {
  const { page } = await openPage('desktop-shortcuts', { getActiveDatabase: null });
  await page.getByRole('button', { name: 'استعادة الافتراضي' }).click();
  expect(await page.getByRole('button', { name: 'حفظ التخصيص' }).isDisabled()).toBe(true);
});
