import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { SqlServerStatus } from '../../../contract/sql-server.ts';

const unconfigured: SqlServerStatus = {
  ok: false,
  state: 'unconfigured',
  server: '',
  instance: '',
  database: 'MorConfig',
  authMode: 'windows',
  user: '',
  encrypt: false,
  trustServerCertificate: true,
  hasStoredPassword: false,
  login: '',
  error: '',
};

test('settings that are refused stay as typed, and a connection leads on', async () => {
  const { page, lastArgument, timesAsked } = await openPage(
    'provider',
    {
      getLocalSqlServerStatus: unconfigured,
      initializeLocalSqlServer: (settings) => {
        if (settings?.user?.includes(';')) throw new Error('SQL Server user is invalid');
        return { ...unconfigured, ...settings, ok: true, state: 'ready' };
      },
    },
    { width: 620, height: 520 },
  );
  await expect.poll(() => page.getByRole('button', { name: 'إغلاق' }).count()).toBe(1); // not in the title bar
  expect(await page.getByRole('button', { name: 'إغلاق' }).isDisabled()).toBe(true);

  await page.getByLabel('اسم الخادم').fill('SRV,1433');
  await page.getByLabel('المصادقة').click();
  await page.getByRole('option', { name: 'مصادقة SQL Server' }).click();
  await page.getByLabel('اسم المستخدم').fill('sa;');
  await page.getByLabel('كلمة المرور', { exact: true }).fill('secret');
  await page.keyboard.press('Enter');
  await page.getByText('SQL Server user is invalid').waitFor();
  expect(await page.getByRole('status').innerText()).toBe(
    'تعذر الاتصال بـ SQL Server Express\nSQL Server user is invalid',
  );
  expect(await page.getByLabel('اسم المستخدم').inputValue()).toBe('sa;');
  expect(await page.getByLabel('كلمة المرور', { exact: true }).inputValue()).toBe('secret');
  expect(await findAccessibilityFaults(page)).toEqual([]);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/connection.png` });

  await page.getByLabel('اسم المستخدم').fill('sa');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'متابعة' }).waitFor();
  await expect
    .poll(() => lastArgument('initializeLocalSqlServer'))
    .toMatchObject({ server: 'SRV,1433', database: 'MorConfig', user: 'sa' });
  expect(await page.getByLabel('كلمة المرور', { exact: true }).inputValue()).toBe('');
  await page.keyboard.press('Enter');
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(timesAsked('openDatabaseWindow')).toBe(1);
});
