/** Who gets into a company file: with a password, with a recovery code, and without the server. */
import { readFileSync, readdirSync, renameSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { CompanyFile } from '../contract/records.ts';
import { withCatalogClient, withCompanyClient } from '../data/clients.ts';
import * as runtime from '../data/server/runtime.ts';
import { session } from '../data/session.ts';
import { closeCompany, openCompany } from './active-company.ts';
import { createCompanyFile } from './creation.ts';
import { clearActiveIdentity } from './identity.ts';
import { confirmOfflineSignIn } from './offline-confirmation.ts';
import { createPasswordHash, normalizeRecoveryCode, verifyPasswordHash } from './passwords.ts';
import { changeActiveCompanyPassword, recoverCompanyPassword, rotateActiveRecoveryCode } from './recovery.ts';
import {
  createSafetyBackupForDatabase,
  getBackupEncryptionPassword,
  getBackupKeyPath,
} from './safety-backups.ts';
import { checkSignIn } from './sign-in.ts';
import { newCompany, startTestDesktop, type TestDesktop } from '../../tests/desktop.ts';

vi.mock(import('../data/server/runtime.ts'), { spy: true });

const DAY = 24 * 60 * 60 * 1000;
const REFUSED = 'اسم المستخدم أو كلمة المرور غير صحيحة';

let desktop: TestDesktop;
let company: CompanyFile;
let code: string;
beforeAll(async () => {
  desktop = await startTestDesktop();
  ({ company, recoveryCode: code } = await createCompanyFile(newCompany()));
});
afterAll(() => desktop.close());

const query = (statement: string, values?: unknown[]) =>
  withCompanyClient(company.database, async (client) => (await client.query(statement, values)).rows);

const signIn = (password: string, username = 'مدير', database = company) =>
  checkSignIn(database, { username, password });

async function withoutServer<Result>(work: () => Promise<Result>): Promise<Result> {
  const lost = () => {
    throw Object.assign(new Error('Failed to connect'), { code: 'ECONNREFUSED' });
  };
  const pools = [vi.mocked(runtime.getDatabasePool), vi.mocked(runtime.getCompanyPool)];
  for (const pool of pools) pool.mockImplementation(lost);
  try {
    return await work();
  } finally {
    for (const pool of pools) pool.mockReset();
  }
}

test('the stored hash is the one that other versions check', async () => {
  const salt = '00112233445566778899aabbccddeeff';
  const { pbkdf2Sync } = await import('node:crypto');
  const hash = pbkdf2Sync('سر', Buffer.from(salt, 'ascii'), 120_000, 32, 'sha256').toString('hex');
  expect(await verifyPasswordHash('سر', salt, hash)).toBe(true);
  expect(await verifyPasswordHash('سر ', salt, hash)).toBe(false);
  expect(await createPasswordHash('')).toEqual({ passwordSalt: null, passwordHash: null });
  expect(await verifyPasswordHash('', null, null)).toBe(true);
  expect(await verifyPasswordHash('x', null, null)).toBe(false);
});

test('a server whose companies nobody has listed since its first version lets people in', async () => {
  await withCatalogClient((client) =>
    client.query(`EXEC sp_rename N'dbo.morvane_companies', N'kavrent_companies'`),
  );
  expect(await signIn('secret-1')).toMatchObject({ company, offline: false });
});

test('only the right password of an active user of a listed company is taken', async () => {
  expect(await signIn('secret-1', ' مدير ')).toMatchObject({
    company,
    user: { id: 1, username: 'مدير', isAdmin: true },
    offline: false,
    recoveryCode: '',
  });
  await expect(signIn('')).rejects.toThrow(REFUSED);
  await expect(signIn('secret-2')).rejects.toThrow(REFUSED);
  await expect(signIn('secret-1', 'nobody')).rejects.toThrow(REFUSED);
  await expect(signIn('secret-1', '')).rejects.toThrow(REFUSED);

  await desktop.server.newDatabase('MorDb077');
  for (const database of ['master', "MorDb001'; DROP", 'MorDb077']) {
    vi.mocked(runtime.getCompanyPool).mockClear();
    await expect(signIn('secret-1', 'مدير', { ...company, database })).rejects.toThrow();
    await expect(
      recoverCompanyPassword(database, {
        username: 'مدير',
        recoveryCode: code,
        newPassword: '',
        newPasswordConfirmation: '',
      }),
    ).rejects.toThrow();
    expect(runtime.getCompanyPool).not.toHaveBeenCalled();
  }
});

test('without the server, who signed in within 30 days gets in with the same password', async () => {
  const { user } = await signIn('secret-1');
  const found = await withoutServer(() => signIn('secret-1'));
  expect(found).toMatchObject({ offline: true, recoveryCode: '', user: { id: user.id, isAdmin: true } });
  await withoutServer(() => expect(signIn('secret-2')).rejects.toThrow('Failed to connect'));

  const signedInAt = desktop.now;
  desktop.now = new Date(signedInAt.getTime() + 30 * DAY);
  await withoutServer(() => signIn('secret-1'));
  desktop.now = new Date(signedInAt.getTime() + 30 * DAY + 1);
  await withoutServer(() => expect(signIn('secret-1')).rejects.toThrow('Failed to connect'));
  desktop.now = signedInAt;
  // What the server refuses once, this desktop refuses from then on.
  await query('UPDATE app_users SET is_active = 0 WHERE id = 1');
  await expect(signIn('secret-1')).rejects.toThrow(REFUSED);
  await query('UPDATE app_users SET is_active = 1 WHERE id = 1');
  await withoutServer(() => expect(signIn('secret-1')).rejects.toThrow('Failed to connect'));
});

test('who signed in without the server is checked when it answers again', async () => {
  await signIn('secret-1');
  const typed = { username: 'مدير', password: 'secret-1' };
  const workOffline = async () => {
    const { user } = await withoutServer(() => signIn('secret-1'));
    await openCompany(company, user, typed);
  };
  await workOffline();
  await withoutServer(() => expect(confirmOfflineSignIn()).rejects.toThrow('Failed to connect'));
  expect(session.localReadOnlyMode).toBe(true);
  await query('UPDATE app_users SET is_active = 0 WHERE id = 1');
  expect(await confirmOfflineSignIn()).toBe(false);
  await query('UPDATE app_users SET is_active = 1 WHERE id = 1');
  expect(await confirmOfflineSignIn()).toBe(true);
  expect(session).toMatchObject({ activeUserName: 'مدير', localReadOnlyMode: false });
  expect(await query('SELECT user_id FROM user_sessions WHERE signed_out_at IS NULL')).toHaveLength(1);
  // Once he is signed out, what he typed lets nobody in.
  await workOffline();
  clearActiveIdentity();
  expect(await confirmOfflineSignIn()).toBe(false);
  expect(session.activeUser).toBeNull();
  await closeCompany();
  await query('DELETE FROM audit_log; DELETE FROM user_sessions');
});

test('a session follows its user from one company to the next, and nothing changes when it can not start', async () => {
  const checked = await signIn('secret-1');
  await openCompany(company, checked.user);
  expect(session).toMatchObject({
    activeDatabase: company,
    activeUserName: 'مدير',
    localReadOnlyMode: false,
  });
  const before = { ...session };
  await expect(openCompany({ ...company, database: 'MorDb078' }, checked.user)).rejects.toThrow();
  expect(session).toEqual(before);

  await openCompany(company, checked.user);
  await closeCompany();
  expect(await query('SELECT signed_out_reason FROM user_sessions ORDER BY id')).toEqual([
    { signed_out_reason: 'company_switched' },
    { signed_out_reason: 'company_closed' },
  ]);
  expect(await query('SELECT action_name FROM audit_log ORDER BY id')).toEqual(
    ['session.login', 'session.login', 'session.logout', 'session.logout'].map((action_name) => ({
      action_name,
    })),
  );
  expect(session).toMatchObject({ activeDatabase: null, lastOpenedDatabase: company, activeUser: null });
});

test('a recovery code sets a new password, however it is typed, and again later', async () => {
  const recover = (recoveryCode: string, newPassword = 'secret-3', username = 'مدير') =>
    recoverCompanyPassword(company.database, {
      username,
      recoveryCode,
      newPassword,
      newPasswordConfirmation: newPassword,
    });
  expect(normalizeRecoveryCode(code)).toMatch(/^MORVANE[0-9A-F]{24}$/);
  await expect(recover('')).rejects.toThrow('أدخل اسم المستخدم ورمز الاسترداد.');
  await expect(recover(code, 'x', 'nobody')).rejects.toThrow('لم يتم إنشاء رمز استرداد');
  await expect(recover(code.replace('MORVANE-', ''))).rejects.toThrow('رمز الاسترداد غير صحيح.');
  await recover(code.toLowerCase().replaceAll('-', ' '));
  await expect(signIn('secret-1')).rejects.toThrow(REFUSED);
  await signIn('secret-3');

  await query('UPDATE app_users SET is_active = 0 WHERE id = 1');
  await recover(code, 'secret-4');
  await withoutServer(() => expect(signIn('secret-4')).rejects.toThrow('Failed to connect'));
  await expect(signIn('secret-4')).rejects.toThrow(REFUSED);
  await query('UPDATE app_users SET is_active = 1 WHERE id = 1');
});

test('the signed-in user changes his password and his recovery code', async () => {
  const change = (oldPassword: string, newPassword: string, newPasswordConfirmation = newPassword) =>
    changeActiveCompanyPassword({ oldPassword, newPassword, newPasswordConfirmation });
  await expect(change('secret-4', 'secret-5')).rejects.toThrow('تعذر تحديد المستخدم الحالي.');
  const { user } = await signIn('secret-4');
  await openCompany(company, user, { username: 'مدير', password: 'secret-4' });
  await expect(change('secret-4', 'secret-5')).rejects.toThrow('دون اتصال');
  await expect(rotateActiveRecoveryCode('secret-4')).rejects.toThrow('دون اتصال');
  await openCompany(company, user);
  await expect(change('secret-4', 'secret-4', 'x')).rejects.toThrow('يجب أن تختلف');
  await expect(change('secret-4', 'secret-5', 'x')).rejects.toThrow('غير مطابق');
  await expect(change('secret-1', 'secret-5')).rejects.toThrow('كلمة المرور الحالية غير صحيحة.');
  await change('secret-4', 'secret-5');
  await withoutServer(() => signIn('secret-5'));
  await withoutServer(() => expect(signIn('secret-4')).rejects.toThrow());

  await expect(rotateActiveRecoveryCode('x')).rejects.toThrow('كلمة المرور الحالية غير صحيحة.');
  const next = await rotateActiveRecoveryCode('secret-5');
  const recovery = { username: 'مدير', newPassword: 'secret-6', newPasswordConfirmation: 'secret-6' };
  await expect(
    recoverCompanyPassword(company.database, { ...recovery, recoveryCode: code }),
  ).rejects.toThrow();
  await recoverCompanyPassword(company.database, { ...recovery, recoveryCode: next });

  await query('UPDATE app_users SET recovery_hash = NULL WHERE id = 1');
  expect((await signIn('secret-6')).recoveryCode).toMatch(/^MORVANE(-[0-9A-F]{4}){6}$/);
  expect((await signIn('secret-6')).recoveryCode).toBe('');
});

test('safety backups are encrypted with a key of this user, and the newest seven stay', async () => {
  for (let count = 0; count < 8; count += 1) await createSafetyBackupForDatabase(company.database);
  const folder = join(desktop.userDataFolder, 'automatic-backups');
  const files = readdirSync(folder);
  expect(files).toHaveLength(7);
  expect(readFileSync(join(folder, files[0]!), 'utf8')).not.toContain('app_users');
  for (const name of files) renameSync(join(folder, name), join(folder, name.replace(/-\d{4}-/, '-9999-')));
  const { targetPath } = (await createSafetyBackupForDatabase(company.database))!;
  expect(readdirSync(folder)).toHaveLength(7);
  expect(readdirSync(folder)).toContain(basename(targetPath));
  expect(getBackupEncryptionPassword()).toMatch(/^[\w-]{43}$/);
  expect(getBackupEncryptionPassword()).toBe(getBackupEncryptionPassword());
});

test('a key that can be opened no more is put aside for a new one, and a storage that refuses keeps its own', () => {
  const [path, key] = [getBackupKeyPath(), getBackupEncryptionPassword()];
  const stored = readFileSync(path, 'utf8');
  desktop.protection.available = false;
  expect(() => getBackupEncryptionPassword()).toThrow('Windows secure storage is unavailable');
  desktop.protection.available = true;
  expect(readFileSync(path, 'utf8')).toBe(stored);

  writeFileSync(path, Buffer.from('lost').toString('base64'));
  const next = getBackupEncryptionPassword();
  expect(next).toMatch(/^[\w-]{43}$/);
  expect(next).not.toBe(key);
  expect(getBackupEncryptionPassword()).toBe(next);
  expect(readdirSync(desktop.userDataFolder).filter((name) => name.includes('.lost-'))).toHaveLength(1);
});
