/** The open company file is maintained from the menu, by the keyboard alone once the window stands. */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { TestProgram } from './program.ts';
import { startWithCards } from './typing.ts';

/**
 * Opens the maintenance window from the menu, chooses an operation by keys and meets its question
 * twice: once it is left with a plain Enter, once the operation is really run. The busy state of
 * the start button tells when the window can take the next operation.
 */
let program: TestProgram;
beforeEach(async () => {
  program = await startWithCards([]);
}, 60_000);
afterEach(() => program.close());

test('an operation runs after consent, and the window is ready for the next one when its end was read', async () => {
  const { surface } = program;
  const { keyboard } = surface;
  const dialog = surface.getByRole('alertdialog');
  await (await program.window('open-database')).getByRole('button', { name: 'إلغاء' }).click();
  const main = await program.window('main');
  await main.getByRole('button', { name: 'إدارة', exact: true }).click();
  const menu = surface.locator('iframe[data-route="menu-overlay"]').contentFrame();
  await menu.getByRole('menuitem', { name: 'صيانة الملفات' }).click();
  const window = await program.window('file-maintenance');
  await window.getByRole('option', { name: 'إعادة فهرسة الملفات', selected: true }).waitFor();

  // Three steps down lead from re-indexing, selected at first, to the database update, and two
  // Tabs to its start button.
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowDown', 'Tab', 'Tab']) await keyboard.press(key);
  const start = window.getByRole('button', { name: 'تشغيل تحديث قاعدة البيانات', exact: true });
  const isRunning = () => start.getAttribute('aria-busy');
  /** A key that comes at once was meant for what stood there before. */
  const read = () => surface.waitForTimeout(400);
  await keyboard.press('Enter');
  await dialog.getByText('تأكيد تشغيل الصيانة').waitFor();
  // The button is busy from the question on, not only while the operation runs.
  expect(await isRunning()).toBe('true');
  await read();
  // Enter alone declines: the dialog goes away and no message of success follows.
  await keyboard.press('Enter');
  await expect.poll(isRunning).toBe(null);
  expect(await dialog.count()).toBe(0);

  // The focus is back on the start button, so no Tab is needed.
  await keyboard.press('Enter');
  await dialog.getByText('تأكيد تشغيل الصيانة').waitFor();
  await read();
  await dialog.getByRole('button', { name: 'تشغيل العملية' }).press('Enter');
  await dialog.getByText('اكتملت عملية الصيانة «تحديث قاعدة البيانات» بنجاح.').waitFor();
  await read();
  await keyboard.press('Enter');
  await expect.poll(isRunning).toBe(null);
  await keyboard.press('Control+F4');
  await surface.locator('iframe[data-route="file-maintenance"]').waitFor({ state: 'detached' });
});
