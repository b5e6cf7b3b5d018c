/** A backup is made and restored from the menu, and the user signs in to what it held. */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { newCompany } from './desktop.ts';
import { startProgram, type TestProgram } from './program.ts';

let program: TestProgram;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program.close());

const press = (button: string) =>
  program.surface.getByRole('alertdialog').getByRole('button', { name: button }).click();

/** Chosen in the menu "ملف"; Enter starts it, whatever has the focus. */
async function start(operation: string, dialog: 'save' | 'open', path: string) {
  const { surface } = program;
  const main = await program.window('main');
  await main.getByRole('button', { name: 'ملف', exact: true }).click();
  const menu = surface.locator('iframe[data-route="menu-overlay"]').contentFrame();
  await menu.getByRole('menuitem', { name: operation }).click();
  const window = surface.locator('iframe[data-route="backup-action"]:not([data-hidden])').contentFrame();
  await window.getByRole('button', { name: operation }).waitFor();
  await surface.keyboard.press('Enter');
  const question = surface.locator(`[data-dialog="${dialog}"]`);
  await question.locator('input[name=path]').fill(path);
  await question.getByRole('button', { name: dialog === 'save' ? 'حفظ' : 'فتح' }).click();
  return window;
}

test('what was saved after the backup is gone after the restore, and what was in it is back', async () => {
  const creating = program.ask('createCompany', newCompany());
  await press('فهمت');
  const { company } = (await creating) as { company: object };
  const signIn = async () => {
    const typed = { database: company, username: 'مدير', password: 'secret-1' };
    expect(await program.ask('verifyPassword', typed)).toMatchObject({ ok: true });
  };
  const add = (warehouseName: string) =>
    program.ask('saveWarehouseCard', { warehouseNumber: warehouseName, warehouseName });
  await signIn();
  await add('في النسخة');
  // The list of companies opens by itself at the first start.
  await (await program.window('open-database')).getByRole('button', { name: 'إلغاء' }).click();

  const path = join(program.userData, 'company.morvane-backup');
  const backup = await start('إنشاء نسخة احتياطية', 'save', path);
  await backup.getByText('تم إنشاء النسخة الاحتياطية بنجاح.').waitFor();
  await backup.locator('footer').getByRole('button', { name: 'إغلاق' }).click();
  await add('بعد النسخة');

  const restore = await start('استعادة نسخة احتياطية', 'open', path);
  await press('استعادة');
  await restore.getByText('تمت استعادة النسخة الاحتياطية بنجاح.').waitFor();
  expect(await program.ask('getActiveDatabase')).toBeNull();
  await signIn();
  expect(await program.ask('listWarehouseCards')).toMatchObject({
    warehouses: [{ warehouseName: 'في النسخة' }],
  });
}, 120_000);
