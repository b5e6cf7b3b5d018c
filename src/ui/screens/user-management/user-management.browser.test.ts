import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { AppUser } from '../../../contract/company.ts';

const user = (id: number, username: string, isAdmin = false): AppUser => ({
  id,
  username,
  displayName: username,
  isAdmin,
  isActive: true,
  createdAt: null,
  updatedAt: null,
  lastLoginAt: null,
  activeSessionCount: 0,
});

test('an administrator adds a user and gives him a new password', async () => {
  const users = [user(1, 'admin', true)];
  const { page, requests } = await openPage(
    'user-management',
    {
      listUsers: () => ({ ok: true, users: [...users], activeUserId: 1 }),
      createUser: ({ username }) => {
        users.push(user(2, username.trim()));
        return { ok: true, user: users[1]! };
      },
      resetUserPassword: { ok: true },
    },
    { width: 1060, height: 700 },
  );
  const says = (text: string) => page.getByRole('status').getByText(text).waitFor();
  const button = (name: string) => page.getByRole('button', { name });
  const field = (name: string) => page.getByLabel(name, { exact: true });
  await page.getByRole('option').click();
  expect(await field('مدير نظام').isDisabled()).toBe(true);
  await button('إعادة تعيين كلمة المرور').click();

  await button('مستخدم جديد').click();
  for (const [name, value, message] of [
    ['اسم المستخدم', ' ', 'أدخل اسم المستخدم'],
    ['اسم المستخدم', 'sara ', 'كلمة المرور يجب ألا تقل عن 6 أحرف'],
    ['كلمة المرور', 'sesame', 'تأكيد كلمة المرور غير مطابق'],
    ['التأكيد', 'sesame', 'تم إنشاء المستخدم بنجاح'],
  ] as const) {
    await field(name).fill(value);
    await page.keyboard.press('Enter');
    await says(message);
  }
  expect(requests.filter(({ name }) => name === 'createUser')).toHaveLength(1);
  await page.getByRole('option', { name: 'sara', selected: true }).waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);

  await button('إعادة تعيين كلمة المرور').click();
  await field('اسم المستخدم').fill('another'); // not saved: the password is for the user as listed
  await field('كلمة المرور').fill('secret');
  await page.keyboard.press('Enter');
  await says('تأكيد كلمة المرور غير مطابق');
  await field('التأكيد').fill('secret');
  await page.keyboard.press('Enter');
  await says('تم تعيين كلمة المرور وإنهاء الجلسات الأخرى');
  expect(requests.findLast(({ name }) => name === 'resetUserPassword')?.argument).toEqual({
    id: 2,
    username: 'sara',
    password: 'secret',
  });
});

test('a change of a user names both, so that nobody types a new one over him', async () => {
  const { page, requests } = await openPage('user-management', {
    listUsers: { ok: true, users: [user(1, 'admin', true), user(2, 'سامر')], activeUserId: 1 },
    updateUser: { ok: true, user: user(2, 'ليلى') },
  });
  await page.getByRole('option', { name: 'سامر' }).click();
  await page.getByLabel('الاسم الظاهر').fill('ليلى');
  await page.keyboard.press('Enter');
  const question = page.getByRole('alertdialog');
  await question.getByText('«سامر» ← «ليلى»').waitFor();
  expect(requests.some(({ name }) => name === 'updateUser')).toBe(false);
  await question.getByRole('button', { name: 'تأكيد التعديل' }).click();
  await expect.poll(() => requests.some(({ name }) => name === 'updateUser')).toBe(true);
});
