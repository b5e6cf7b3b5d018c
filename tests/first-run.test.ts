import type { Frame } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import { sharedTestServer } from '../platform/sqlserver/testing.ts';
import { startProgram, type TestProgram } from './program.ts';

let program: TestProgram;
afterEach(() => program.close());

/** A window that takes the keys, and its control that they go to. */
async function focusedIn(route: string, control: string): Promise<Frame> {
  const frame = await program.window(route);
  await frame.waitForFunction(
    (wanted) => document.hasFocus() && document.activeElement?.matches(wanted),
    control,
  );
  return frame;
}

test('from an empty folder to the main window by keyboard alone: connect, create, sign in', async () => {
  program = await startProgram({ settings: null });
  const { keyboard } = program.surface;
  const { port } = await sharedTestServer();

  await focusedIn('provider', 'input');
  await keyboard.type(`127.0.0.1,${port}`);
  await keyboard.press('Enter');
  await focusedIn('provider', 'button:has(.icon--check)');
  await keyboard.press('Enter');

  // Without any company the keys wait on the button that makes one.
  await focusedIn('open-database', '.window__footer .btn');
  await keyboard.press('Enter');

  const wizard = await program.window('create-files');
  await wizard.waitForFunction(() => document.hasFocus());
  await keyboard.press('Enter');
  await focusedIn('create-files', '[type="checkbox"]');
  await keyboard.press('Space');
  await keyboard.press('Enter');
  await focusedIn('create-files', '[maxlength="100"]');
  await keyboard.type('شركة الندى');
  await keyboard.press('Enter');
  await focusedIn('create-files', '[type="password"]');
  await keyboard.type('sesame');
  await keyboard.press('Tab');
  await keyboard.type('sesame');
  await keyboard.press('Enter');
  await focusedIn('create-files', '[role="combobox"]');
  await keyboard.press('Enter');
  await wizard.getByText('اضغط ابدأ').waitFor();
  await keyboard.press('Enter');

  // Enter closes the recovery code once there was time to read it, and makes no second company during the pause after it.
  const code = program.surface.getByText('احتفظ برمز الاسترداد');
  await code.waitFor({ timeout: 30_000 });
  await keyboard.press('Enter');
  expect(await code.isVisible()).toBe(true);
  await program.surface.waitForTimeout(3100);
  await keyboard.press('Enter');
  await wizard.getByText('تم إنشاء قاعدة البيانات MorDb').waitFor();
  await keyboard.press('Enter');

  const signIn = await focusedIn('password', '[type="password"]');
  await signIn.getByText('شركة الندى').waitFor();
  await keyboard.type('wrong');
  await keyboard.press('Enter');
  await signIn.getByText('اسم المستخدم أو كلمة المرور غير صحيحة').waitFor();
  await program.surface.waitForTimeout(400); // what is typed on without a look at it is no password
  await keyboard.press('Control+A');
  await keyboard.type('sesame');
  await keyboard.press('Enter');

  const main = await program.window('main');
  await main.getByText('شركة الندى').first().waitFor();
  await main.waitForFunction(() => document.hasFocus());
  expect(await program.ask('getActiveUser')).toMatchObject({ ok: true, user: { username: 'مدير' } });
  const { companies } = (await program.ask('listCompanies')) as { companies: { name: string }[] };
  expect(companies.map(({ name }) => name)).toEqual(['شركة الندى']);

  // Signing out closes the company, and the window that was prepared before the company existed lists it.
  await program.ask('openActiveUsersWindow');
  const sessions = await program.window('active-users');
  await sessions.getByRole('button', { name: 'تسجيل الخروج' }).press('Enter');
  await expect.poll(() => program.ask('hasActiveDatabase')).toBe(false);
  await program.ask('openDatabaseWindow');
  const chooser = await focusedIn('open-database', '[role="option"]');
  expect(await chooser.getByRole('option').allTextContents()).toEqual([
    expect.stringContaining('شركة الندى'),
  ]);

  // Whoever knows the way types on without a look at the screen.
  await keyboard.press('Enter');
  await keyboard.type('sesame');
  await keyboard.press('Enter');
  await keyboard.press('Control+1');
  await keyboard.type('12');
  const customer = '[data-field="supplier"] input';
  const sale = await focusedIn('sales-invoice', customer);
  await expect.poll(() => sale.locator(customer).inputValue()).toBe('12');
}, 90_000);
