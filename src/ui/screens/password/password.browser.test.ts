import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';

const company = { name: 'فرع الساحل', file: 'x', database: 'MorDb007', provider: 'SQL Server Express' };

test('a forgotten password is replaced, and the new one signs in', async () => {
  let recoveryRefusal = 'رمز الاسترداد غير صحيح.';
  const { page, requests } = await openPage(
    'password',
    {
      getActiveDatabase: company,
      setPasswordRecoveryMode: true,
      recoverPassword: () => (recoveryRefusal ? { ok: false, error: recoveryRefusal } : { ok: true }),
      verifyPassword: ({ password }) =>
        password === 'open sesame'
          ? {
              ok: true,
              offline: false,
              user: { id: 1, username: 'سامي', displayName: 'سامي', isAdmin: true, isActive: true },
            }
          : { ok: false },
    },
    { width: 460, height: 440 },
  );
  const says = (text: string) => page.getByRole('status').getByText(text).waitFor();
  const asked = (wanted: string) => requests.filter(({ name }) => name === wanted);
  await page.getByText(company.name).waitFor();
  await page.getByRole('textbox', { name: 'اسم المستخدم' }).press('Enter');
  expect(asked('verifyPassword')).toEqual([]);
  await page.keyboard.type('guess');
  await page.keyboard.press('Enter');
  await says('اسم المستخدم أو كلمة المرور غير صحيحة');
  expect(await page.getByRole('textbox', { name: 'كلمة المرور' }).inputValue()).toBe('guess');
  await page.keyboard.type('another'); // in place of the first
  expect(await page.getByRole('textbox', { name: 'كلمة المرور' }).inputValue()).toBe('another');
  await page.keyboard.press('Tab');
  expect(await page.evaluate(() => document.activeElement!.textContent)).toBe('نسيت كلمة المرور؟');

  await page.getByRole('button', { name: 'نسيت كلمة المرور؟' }).click();
  await page.keyboard.press('Enter');
  await says('أدخل اسم المستخدم ورمز الاسترداد.');
  await page.keyboard.type('ABCD');
  await page.getByLabel('كلمة المرور الجديدة').fill('open sesame');
  await page.keyboard.press('Enter');
  await says('تأكيد كلمة المرور الجديدة غير مطابق.');
  expect(asked('recoverPassword')).toEqual([]);
  await page.getByLabel('تأكيد كلمة المرور').fill('open sesame');
  await page.keyboard.press('Enter');
  await says(recoveryRefusal);
  expect(await page.getByLabel('رمز الاسترداد').inputValue()).toBe('ABCD');
  expect(await findAccessibilityFaults(page)).toEqual([]);

  recoveryRefusal = '';
  await page.keyboard.press('Enter');
  await says('تم تعيين كلمة المرور. اضغط موافق لفتح الملف.');
  expect(asked('setPasswordRecoveryMode').map(({ argument }) => argument)).toEqual([false, true, false]);
  await page.keyboard.press('Enter');
  await expect.poll(() => asked('close').length).toBe(1);
  expect(asked('verifyPassword').at(-1)?.argument).toEqual({
    database: company,
    username: 'مدير',
    password: 'open sesame',
  });
  // In another company he has another name.
  await page.evaluate(() => localStorage.setItem('morvane.last-user-name', '"ليلى"'));
  await page.reload();
  await expect.poll(() => page.getByRole('textbox', { name: 'اسم المستخدم' }).inputValue()).toBe('سامي');
});
