import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';

test('a new password must be new, typed twice, and accepted; a refusal loses nothing', async () => {
  let refusal = 'كلمة المرور الحالية غير صحيحة.';
  const { page, requests, lastArgument, timesAsked } = await openPage(
    'change-password',
    { changePassword: () => (refusal ? { ok: false, error: refusal } : { ok: true }) },
    { width: 560, height: 560 },
  );
  const says = (text: string) => page.getByRole('status').getByText(text).waitFor();
  await page.keyboard.press('Enter');
  await says('يجب أن تختلف كلمة المرور الجديدة عن كلمة المرور الحالية.');
  await page.getByLabel('كلمة المرور الجديدة', { exact: true }).fill('new one');
  await page.keyboard.press('Enter');
  await says('تأكيد كلمة المرور الجديدة غير مطابق.');
  expect(requests.some(({ name }) => name === 'changePassword')).toBe(false);
  await page.getByLabel('تأكيد كلمة المرور الجديدة').fill('new one');
  await page.keyboard.press('Enter');
  await says(refusal);
  refusal = '';
  await page.keyboard.press('Enter');
  await expect.poll(() => timesAsked('close')).toBe(1);
  expect(lastArgument('changePassword')).toEqual({
    oldPassword: '',
    newPassword: 'new one',
    newPasswordConfirmation: 'new one',
  });
});

const code = 'MORVANE-0A1B-2C3D-4E5F-6071-8293-A4B5';

test('a recovery code stays on the screen until the window closes', async () => {
  let isRight = true;
  const { page } = await openPage(
    'change-password',
    {
      rotatePasswordRecoveryCode: () =>
        isRight ? { ok: true, recoveryCode: code } : { ok: false, error: 'كلمة المرور الحالية غير صحيحة.' },
    },
    { width: 560, height: 560 },
  );
  const issue = page.getByRole('button', { name: 'إنشاء رمز استرداد جديد' });
  await issue.click();
  await page.getByText(code).waitFor();
  await page.getByRole('button', { name: 'نسخ' }).click();
  await page.getByText(/^(تم النسخ|تعذر النسخ)/).waitFor();
  isRight = false;
  await issue.click();
  await page.getByText('كلمة المرور الحالية غير صحيحة.').waitFor();
  expect(await page.getByText(code).count()).toBe(1);
  expect(await findAccessibilityFaults(page)).toEqual([]);
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/recovery-code.png` });
});
