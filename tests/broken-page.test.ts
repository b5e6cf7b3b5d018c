import { afterEach, expect, test } from 'vitest';
import { startProgram, type TestProgram } from './program.ts';

let program: TestProgram;
afterEach(() => program.close());

test('the window of a screen that fails is seen, says so, and closes or tries again', async () => {
  program = await startProgram({ settings: null });
  const { surface } = program;
  await program.window('provider');
  const code = '**/assets/quit-confirm-window*.js';
  await surface.route(code, (route) => route.abort());
  await program.ask('openQuitConfirmWindow');
  const broken = await program.window('quit-confirm');
  await broken.getByText('حدث خطأ في هذه النافذة').waitFor();

  await surface.unroute(code);
  await broken.getByRole('button', { name: 'إعادة المحاولة' }).click();
  const frame = surface.frameLocator('iframe[data-route="quit-confirm"]');
  await frame.getByText('هل تريد إغلاق مورفان').waitFor();

  await surface.route(code, (route) => route.abort());
  await frame.getByRole('button', { name: 'إلغاء' }).click();
  await surface.locator('iframe[data-route="quit-confirm"]').waitFor({ state: 'detached' });
  await program.ask('openQuitConfirmWindow');
  await frame.getByText('إغلاق', { exact: true }).click();
  await surface.locator('iframe[data-route="quit-confirm"]').waitFor({ state: 'detached' });
  expect(program.output()).not.toMatch(/error/i);
});
