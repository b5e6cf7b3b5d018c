/** What an administrator may do with users and sessions, and what is kept from happening. */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { withCompanyClient } from '../data/clients.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import type { IdentityContext } from './identity.ts';
import {
  closeSession,
  createSession,
  disconnectSession,
  listActiveSessions,
  touchSession,
} from './sessions.ts';
import { createUser, listUsers, mapUserRow, resetUserPassword, updateUser } from './users.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
});
afterAll(() => company.close());

const admin = { id: 1, username: 'admin', displayName: 'admin', isAdmin: true, isActive: true };
const context: IdentityContext = { activeUser: admin, activeSessionId: 0, computerName: 'OFFICE-1' };
const run = <Result>(work: (client: SqlServerClient) => Promise<Result>) =>
  withCompanyClient(company.databaseName, work);
const sara = { username: 'sara', displayName: ' ', password: 'secret', isAdmin: false };
const add = (fields: Partial<typeof sara> = {}) =>
  run((client) => createUser(client, { ...sara, ...fields }, context));
const rolesOf = (id: number) => company.query('SELECT role_id FROM user_roles WHERE user_id = $1', [id]);

beforeEach(async () => {
  await company.query('DELETE FROM audit_log');
  await company.query('DELETE FROM user_sessions');
  await company.query('DELETE FROM user_roles');
  await company.query('DELETE FROM app_users WHERE id > 1');
});

test('a row of a user never shows a secret', () => {
  const row = {
    id: '7',
    username: '  accountant ',
    display_name: ' محاسب الفرع ',
    is_admin: 0,
    is_active: 1,
    password_hash: 'x',
    active_session_count: '2',
  };
  expect(mapUserRow(row)).toEqual({
    id: 7,
    username: 'accountant',
    displayName: 'محاسب الفرع',
    isAdmin: false,
    isActive: true,
    createdAt: null,
    updatedAt: null,
    lastLoginAt: null,
    activeSessionCount: 2,
  });
});

test('a new user is listed and logged without his password', async () => {
  const user = await add({ isAdmin: true });
  expect(user).toMatchObject({ username: 'sara', displayName: 'sara', isAdmin: true, isActive: true });
  expect(await run(listUsers)).toMatchObject([
    { username: 'admin' },
    { username: 'sara', activeSessionCount: 0 },
  ]);
  expect(await rolesOf(user.id)).toHaveLength(1);
  const [entry] = await company.query('SELECT * FROM audit_log');
  expect(entry).toMatchObject({ action_name: 'user.create', user_id: '1', entity_id: String(user.id) });
  expect(JSON.stringify(entry)).not.toContain('secret');
});

test.each([
  { fields: { username: 'a b' }, error: 'ومن دون مسافات' },
  { fields: { username: 'a' }, error: 'بين حرفين و80 حرفاً' },
  { fields: { password: '12345' }, error: 'لا تقل عن 6 أحرف' },
  { fields: { password: 'x'.repeat(201) }, error: 'أطول من الحد المسموح' },
  { fields: { username: ' ADMIN ' }, error: 'مستخدم مسبقاً' },
])('refuses $fields', async ({ fields, error }) => {
  await expect(add(fields)).rejects.toThrow(error);
  expect(await run(listUsers)).toHaveLength(1);
});

test('only an active administrator administers', async () => {
  for (const activeUser of [
    null,
    { ...admin, isAdmin: false },
    { ...admin, isActive: false },
    { ...admin, id: null },
  ]) {
    const work = run((client) => createUser(client, sara, { ...context, activeUser }));
    await expect(work).rejects.toThrow('متاحة لمدير النظام فقط');
  }
});

test('changes of a user end the sessions that they concern', async () => {
  const user = await add();
  const form = { ...user, previousUsername: user.username };
  const open = () => run((client) => createSession(client, user, { computerName: 'OFFICE-2' }));
  const reasons = () => company.query('SELECT signed_out_reason AS reason FROM user_sessions ORDER BY id');
  const update = (fields: object) => run((client) => updateUser(client, { ...form, ...fields }, context));

  await open();
  await update({ displayName: 'سارة' });
  await update({ username: 'Sara' });
  await open();
  await update({ username: 'Sara', isAdmin: true });
  expect(await rolesOf(user.id)).toHaveLength(1);
  await open();
  await run((client) => resetUserPassword(client, { id: user.id, password: 'secret-2' }, context));
  await open();
  await update({ username: 'Sara', isActive: false });
  expect((await reasons()).map(({ reason }) => reason)).toEqual([
    'identity_changed',
    'identity_changed',
    'password_reset',
    'user_disabled',
  ]);
  expect(await rolesOf(user.id)).toHaveLength(0);
});

test('there is always an active administrator, and nobody locks himself out', async () => {
  const own = { ...admin, previousUsername: 'admin' };
  const update = (fields: object, by = context) =>
    run((client) => updateUser(client, { ...own, ...fields }, by));
  await expect(update({ isActive: false })).rejects.toThrow('لا يمكنك تعطيل حسابك');
  await expect(update({ isAdmin: false })).rejects.toThrow('لا يمكنك تغيير صفة المدير');
  const other = { ...context, activeUser: { ...admin, id: 99 } };
  await expect(update({ isAdmin: false }, other)).rejects.toThrow('آخر مدير نشط');
  await expect(update({ id: 98 }, other)).rejects.toThrow('تعذر العثور على المستخدم');
  await expect(update({ id: null }, other)).rejects.toThrow('المستخدم غير صالح');
});

test('an older window takes back nothing that another administrator has saved', async () => {
  const user = await run((client) => createUser(client, { ...sara, username: 'rami' }, context));
  await company.query("UPDATE app_users SET username = N'أبو أحمد' WHERE id = $1", [user.id]);
  const loaded = { username: 'أبو أحمد', displayName: 'rami', isAdmin: false, isActive: true };
  const form = { ...loaded, id: user.id, previousUsername: 'أبو أحمد', loaded };
  const update = (fields: object) => run((client) => updateUser(client, { ...form, ...fields }, context));
  expect(await update({ isActive: false })).toMatchObject({ isActive: false });
  expect(await update({ displayName: 'رامي' })).toMatchObject({
    ...{ username: 'أبو أحمد', displayName: 'رامي', isActive: false },
  });
  await expect(update({ displayName: 'رامي س' })).rejects.toThrow('غيّر مدير آخر بيانات هذا المستخدم');
  await expect(update({ username: 'أبو محمد' })).rejects.toThrow('من دون مسافات');
});

test('a session that was ended elsewhere can not be revived', async () => {
  const session = await run((client) => createSession(client, admin, { computerName: 'OFFICE-1' }));
  expect(await run((client) => touchSession(client, session))).toBe(true);
  expect(await run((client) => touchSession(client, { ...session, tokenHash: 'x' }))).toBe(false);
  const [listed] = await run((client) => listActiveSessions(client, session.id));
  expect(listed).toMatchObject({
    username: 'admin',
    computerName: 'OFFICE-1',
    isCurrent: true,
    signedOutAt: null,
  });
  expect(JSON.stringify(listed)).not.toContain(session.tokenHash);

  const disconnect = (id: unknown) => run((client) => disconnectSession(client, id, context));
  await expect(disconnect('x')).rejects.toThrow('الجلسة غير صالحة');
  expect(await disconnect(session.id)).toEqual({ id: session.id, isCurrent: false });
  await expect(disconnect(session.id)).rejects.toThrow('الجلسة منتهية مسبقاً');
  expect(await run((client) => touchSession(client, session))).toBe(false);
  expect(await run((client) => closeSession(client, session))).toBe(false);
});
