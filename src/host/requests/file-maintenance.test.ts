/** The maintenance of the open company as its window asks for it, and the copy that it can make. */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  newCompany,
  startTestDesktop as connect,
  type TestDesktop as Connection,
} from '../../../tests/desktop.ts';
import { backupPathBeside } from '../../company/clean-copy.ts';
import type { RequestName } from '../../contract/bridge.ts';
import type { CompanyFile } from '../../contract/records.ts';
import { withCompanyClient } from '../../data/clients.ts';
import { session } from '../../data/session.ts';
import { breakIndex } from '../../maintenance/testing/damage.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { answerRequest } from './index.ts';

let connection: Connection;
let host: TestDesktop;
let company: CompanyFile;

const ask = (name: RequestName, argument?: unknown) =>
  answerRequest(host.main, name, argument) as Promise<Record<string, unknown>>;
const run = (id: string) => ask('runFileMaintenance', id);
const query = (databaseName: string, statement: string) =>
  withCompanyClient(databaseName, async (client) => (await client.query(statement)).rows);

const signIn = async (database: CompanyFile) =>
  expect(await ask('verifyPassword', { database, username: 'مدير', password: 'secret-1' })).toMatchObject({
    ok: true,
  });

beforeAll(async () => {
  connection = await connect();
  host = startTestDesktop();
  expect(await run('reindex-files')).toMatchObject({ ok: false, error: 'لا يوجد ملف شركة مفتوح' });
  ({ company } = (await ask('createCompany', newCompany())) as { company: CompanyFile });
  await signIn(company);
});
afterAll(async () => {
  host.main.close();
  await connection.close();
});
beforeEach(() => {
  host.questions.length = 0;
  host.choices.length = 0;
});

const titles = () => host.questions.map(({ kind, title }) => [kind, title]);
const completed = ['info', 'اكتمال الصيانة'];

test('one operation at a time, and only with consent', async () => {
  expect(await run('all-at-once')).toEqual({
    ok: false,
    unavailable: true,
    error: 'عملية صيانة غير معروفة',
  });
  const answers = await Promise.all([run('renumber-invoices'), run('audit-file-structure')]);
  expect(answers).toEqual([
    { ok: false, canceled: true },
    { ok: false, busy: true, error: 'هناك عملية صيانة قيد التنفيذ حالياً' },
  ]);
  expect(titles()).toEqual([['question', 'تأكيد تشغيل الصيانة']]);
});

test('a clean end is told, one with notes is left to the window', async () => {
  host.choices.push(1);
  expect(await run('remove-automatic-postings')).toMatchObject({ ok: true, clearedTableCount: 7 });
  expect(titles()).toEqual([['warning', 'تأكيد تشغيل الصيانة'], completed]);
  expect(host.questions[1]!.detail).toMatch(/^لم تجد العملية ما تغيّره\.\n\nالسجلات المحذوفة: 0\n/);

  host.questions.length = 0;
  expect(await run('audit-file-structure')).toMatchObject({ ok: true, healthy: true });
  expect(titles()).toEqual([completed]);

  host.questions.length = 0;
  await query(company.database, 'DROP VIEW morvane_journal_lines_v');
  expect(await run('audit-file-structure')).toMatchObject({ ok: true, healthy: false, issueCount: 1 });
  expect(titles()).toEqual([]);
});

test.each([
  ['renumber-journal-vouchers', 'السجلات المحدّثة: 2\nالجداول المشمولة: 2'],
  ['generate-postings', 'سندات القيد الآلية: 0\nأسطر سندات القيد الآلية: 0\n'],
  ['audit-previous-year-item-prices', 'ملف السنة السابقة: لا يوجد\nالمواد التي تغيّرت كلفتها: 0\n'],
])('the answer of %s tells its figures', async (id, figures) => {
  await query(
    company.database,
    `DELETE FROM journal_entries;
INSERT INTO journal_entries (entry_number, entry_date) VALUES (N'7', '2026-03-15'), (N'9', '2026-03-16')`,
  );
  host.choices.push(1);
  expect(await run(id)).toMatchObject({ ok: true });
  expect(host.questions[1]!.detail).toContain(`\n\n${figures}`);
});

const listCompanies = () =>
  connection.catalog(
    'SELECT database_name, descriptive_name, file_location FROM morvane_companies ORDER BY id',
  );
const listBackups = () => readdirSync(connection.server.folder).filter((name) => name.endsWith('.bak'));

test('a copy is a company file of its own, with the users of the open one', async () => {
  // What a killed copy has left.
  writeFileSync(backupPathBeside(join(connection.server.folder, 'data'), company.database), 'cut off');
  host.choices.push(1);
  const answer = await run('create-clean-file');
  const databaseName = String(answer.databaseName);
  expect(host.questions[1]!.detail).toContain(`الملف الجديد: شركة النور - نسخة مصانة (${databaseName})\n`);
  expect(answer).toMatchObject({
    ok: true,
    sourceDatabaseName: company.database,
    copiedTableCount: expect.any(Number),
  });
  expect(session.activeDatabase).toMatchObject({ database: company.database });
  const descriptiveName = 'شركة النور - نسخة مصانة';
  expect((await listCompanies()).at(-1)).toEqual({
    database_name: databaseName,
    descriptive_name: descriptiveName,
    file_location: 'محلي',
  });
  expect(await query(databaseName, 'SELECT database_name, descriptive_name FROM company_profile')).toEqual([
    { database_name: databaseName, descriptive_name: descriptiveName },
  ]);
  expect(await query(databaseName, 'SELECT id FROM user_sessions')).toEqual([]);
  expect(listBackups()).toEqual([]);

  for (const database of [databaseName, company.database]) {
    await ask('closeActiveDatabase');
    await signIn({ ...company, database });
  }
});

test('a copy of damaged data is thrown away', async () => {
  const before = await listCompanies();
  breakIndex(connection.server.folder, company.database);
  host.choices.push(1);
  expect(await run('create-clean-file')).toMatchObject({
    ok: false,
    error: expect.stringContaining('فحص السلامة'),
  });
  expect(await listCompanies()).toEqual(before);
  expect(
    await connection.catalog(`SELECT COUNT(*) AS count FROM sys.databases WHERE name LIKE N'MorDb%'`),
  ).toEqual([{ count: before.length }]);
  expect(listBackups()).toEqual([]);
});
