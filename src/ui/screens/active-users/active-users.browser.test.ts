import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { UserSession } from '../../../contract/company.ts';

const session = (id: number, displayName: string, isCurrent = false): UserSession => ({
  id,
  userId: id,
  username: `user${id}`,
  displayName,
  computerName: '',
  ipAddress: '',
  signedInAt: new Date(2026, 7, 5, 9, 3).toISOString(),
  lastSeenAt: null,
  signedOutAt: null,
  signedOutReason: '',
  isCurrent,
});

test('ending a session of another desktop updates the list, ending the own one closes the window', async () => {
  let sessions = [session(1, 'سارة', true), session(2, 'سامر')];
  const { page, timesAsked } = await openPage('active-users', {
    listActiveUserSessions: () => ({ ok: true, sessions }),
    disconnectUserSession: (id) => {
      sessions = sessions.filter((listed) => listed.id !== id);
      return { ok: true, id, isCurrent: id === 1 };
    },
  });
  const row = page.getByRole('row', { name: 'سامر' });
  await row.waitFor();
  expect(await row.getByRole('cell').allTextContents()).toEqual(
    expect.arrayContaining(['جهاز غير معروف', '05/08/2026, 09:03', '—']),
  );
  expect(await findAccessibilityFaults(page)).toEqual([]);
  await row.getByRole('button').click();
  await row.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'تسجيل الخروج' }).click();
  await expect.poll(() => timesAsked('close')).toBe(1);
});
