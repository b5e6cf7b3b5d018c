import { afterEach, expect, test } from 'vitest';
import { startProgram, type TestProgram } from './program.ts';

let program: TestProgram;
afterEach(() => program.close());

test('a menu opens, is walked through and closes without the mouse, and with it', async () => {
  program = await startProgram({ settings: null });
  const { surface } = program;
  const main = await program.window('main');
  const menu = main.getByRole('button', { name: 'ملف', exact: true });
  const overlay = surface.locator('iframe[data-route="menu-overlay"]');
  const left = async () => (await overlay.boundingBox())!.x;

  // The main window takes the keyboard from whatever opened over it at the start.
  await menu.click();
  await menu.click();
  await expect.poll(left).toBeLessThan(0);
  await surface.keyboard.press('F10');
  await surface.keyboard.press('ArrowUp');
  await expect.poll(left).toBeGreaterThan(0);
  const rows = overlay.contentFrame();
  expect(await rows.locator('[data-marked]').textContent()).toBe('إنهاء البرنامج');
  await surface.keyboard.press('Escape');
  await expect.poll(left).toBeLessThan(0);

  await surface.keyboard.press('ArrowUp');
  await expect.poll(left).toBeGreaterThan(0);
  await surface.keyboard.press('Enter');
  const question = await program.window('quit-confirm');
  await expect.poll(left).toBeLessThan(0);
  await question.getByRole('button', { name: 'إلغاء' }).press('Enter');
  await surface.locator('iframe[data-route="quit-confirm"]').waitFor({ state: 'detached' });

  await menu.click();
  await rows.getByRole('menuitem', { name: 'إنهاء البرنامج' }).click();
  await program.window('quit-confirm');
  expect(await menu.getAttribute('aria-expanded')).toBe('false');
});

test('the workspace of the open company follows what is chosen for it', async () => {
  program = await startProgram();
  const { surface } = program;
  await program.window('open-database');
  const creation = program.ask('createCompany', {
    descriptiveName: 'شركة الندى',
    adminUser: 'مدير',
    adminPassword: 'sesame',
    adminPasswordCheck: 'sesame',
    currencyData: { currencyName: 'USD' },
  });
  await surface.getByRole('alertdialog').getByRole('button', { name: 'فهمت' }).click();
  const { company } = (await creation) as { company: object };
  void program.ask('openPasswordWindow', company);
  const signIn = await program.window('password');
  await signIn.locator('[type="password"]').fill('sesame');
  await surface.keyboard.press('Enter');

  const main = await program.window('main');
  await main.getByRole('main', { name: 'لوحة الشركة' }).waitFor();
  await surface.locator('iframe[data-route="password"]').waitFor({ state: 'detached' });
  const rows = () => surface.locator('iframe[data-route="menu-overlay"]').contentFrame();
  const choose = async (menu: string, item: string) => {
    await main.getByRole('button', { name: menu, exact: true }).click();
    await rows().getByRole('menuitem', { name: item, exact: true }).click();
  };
  await choose('إدارة', 'تخصيص سطح المكتب');
  const shortcuts = await program.window('desktop-shortcuts');
  await shortcuts.waitForFunction(() => document.activeElement?.matches('[role="combobox"]'));
  await surface.keyboard.press('Tab');
  for (const key of ['Enter', 'F3']) await surface.keyboard.press(key);
  await shortcuts.getByRole('button', { name: 'حفظ التخصيص' }).press('Enter');
  await main.getByRole('button', { name: 'فاتورة مبيعات F3' }).waitFor();

  // A document type of the firm stands in the menu until it is deleted.
  await choose('إدارة', 'أنماط الفواتير');
  const patterns = await program.window('document-patterns');
  await patterns.getByRole('option', { name: 'مبيعات', exact: true }).click();
  await patterns.getByRole('button', { name: 'جديد' }).click();
  await patterns.getByLabel('الاسم', { exact: true }).fill('مبيعات التصدير');
  await patterns.getByRole('button', { name: 'حفظ' }).click();
  await patterns.getByText('تم حفظ أنماط المستندات').waitFor();
  const invoices = main.getByRole('button', { name: 'فاتورة', exact: true });
  const entry = rows().getByRole('menuitem', { name: 'مبيعات التصدير' });
  await invoices.click();
  await entry.waitFor();
  await surface.keyboard.press('Escape');

  await patterns.getByRole('button', { name: 'حذف' }).click();
  const question = surface.getByRole('alertdialog');
  await question.getByRole('button', { name: 'حذف' }).click();
  await question.getByRole('button', { name: 'إغلاق' }).click();
  await patterns.getByText('تم حذف النمط').waitFor();
  await invoices.click();
  await entry.waitFor({ state: 'detached' });
  await surface.keyboard.press('Escape');
  await patterns.getByRole('button', { name: 'إغلاق' }).click();
  await surface.locator('iframe[data-route="document-patterns"]').waitFor({ state: 'detached' });

  await choose('ملف', 'إغلاق');
  await main.getByText('لا يوجد ملف شركة مفتوح').waitFor();
});
