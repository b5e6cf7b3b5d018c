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
