/** The life of a company file: created and deleted, and what is left when either fails. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startSecondDesktop } from '../../tests/second-desktop.ts';
import type { CompanyFile } from '../contract/records.ts';
import { withCatalogClient, withCompanyClient } from '../data/clients.ts';
import { SqlServerClient } from '../data/server/client.ts';
import { resetDatabasePools } from '../data/server/runtime.ts';
import { session } from '../data/session.ts';
import * as audit from '../schema/structure-audit.ts';
import { openCompany } from './active-company.ts';
import { ensureAppSchema, readCompaniesFromDatabase } from './catalog.ts';
import { createCompanyFile } from './creation.ts';
import { getNextCompanyDatabaseName, moveDatabaseFirst } from './database-names.ts';
import { deleteCompanyFile } from './deletion.ts';
import { newCompany, startTestDesktop, type TestDesktop } from '../../tests/desktop.ts';

// With spy the module keeps its real functions, yet a test can make one of them fail once.
vi.mock(import('../schema/structure-audit.ts'), { spy: true });

/**
 * One server and one catalog serve the whole file, so the tests run in order against shared state
 * that beforeEach clears.
 */
let desktop: TestDesktop;
beforeAll(async () => {
  desktop = await startTestDesktop();
});
afterAll(() => desktop.close());

/**
 * Asks the server rather than the catalog, so a database that no list mentions is still seen.
 * Names outside the MorDb pattern stay out of sight.
 */
const listDatabases = async () => {
  const found = await desktop.catalog(
    "SELECT name FROM sys.databases WHERE name LIKE N'MorDb%' ORDER BY name",
  );
  return found.map(({ name }) => name);
};
/**
 * Reading the list has a side effect that several tests rely on: databases of abandoned creations
 * are cleared away with it.
 */
const listCompanies = async () => (await readCompaniesFromDatabase()).map(({ database }) => database);

/** As a second process of the program. */
const startOther = () =>
  startSecondDesktop(
    { server: desktop.server, databaseName: '' } as Parameters<typeof startSecondDesktop>[0],
    join(import.meta.dirname, '../../tests/creating-desktop.ts'),
  );

// The schema is ensured before the DELETE because some tests drop catalog tables. The deleted
// companies must go too: their numbers count as taken, and the tests expect numbering to start at
// MorDb001 again.
beforeEach(async () => {
  for (const name of await listDatabases()) await desktop.server.dropDatabase(String(name));
  await withCatalogClient(ensureAppSchema);
  await desktop.catalog('DELETE FROM morvane_companies; DELETE FROM morvane_deleted_companies');
  session.activeDatabase = null;
});

test('windows that list the companies of a new server together all get their answer', async () => {
  // Without these tables the three calls below all meet an unprepared catalog at the same moment.
  // Promise.all rejects as soon as one of them fails.
  await desktop.catalog(
    'DROP TABLE morvane_users, morvane_currencies, morvane_unfinished_companies, morvane_companies',
  );
  expect(await Promise.all([listCompanies(), listCompanies(), listCompanies()])).toEqual([[], [], []]);
});

test('a new company has its first rows', async () => {
  // CPU time is counted in microseconds, so the limit below is four seconds of user time in this
  // process. What the database server spends is not included.
  const start = process.cpuUsage();
  const { company, recoveryCode } = await createCompanyFile(newCompany());
  // On a busy machine the clock says nothing.
  expect(process.cpuUsage(start).user).toBeLessThan(4_000_000);
  expect(company).toEqual({
    name: 'شركة النور',
    file: 'السحابة',
    database: 'MorDb001',
    provider: 'SQL Server Express',
    currencyName: 'SYP',
  });
  expect(await listCompanies()).toEqual(['MorDb001']);

  await withCompanyClient(company.database, async (client) => {
    const read = async (statement: string) => (await client.query(statement)).rows;
    const [user] = await read('SELECT * FROM app_users');
    expect(user).toMatchObject({ username: 'مدير', display_name: 'مدير', is_admin: true, is_active: true });
    // Searches the whole user row as text, so neither the password nor the recovery code may stand
    // readable in any column, including one added later.
    expect(JSON.stringify(user)).not.toMatch(new RegExp(`secret|${recoveryCode}`));
    expect(await read('SELECT COUNT(*) AS count FROM account_cards')).toEqual([{ count: 40 }]);
    expect(
      await read(
        'SELECT currency_name, latin_name, symbol, parts_name, parts_precision, rate, is_base FROM currencies',
      ),
    ).toEqual([
      {
        currency_name: 'SYP',
        latin_name: 'US Dollar',
        symbol: '$',
        parts_name: 'Cent',
        parts_precision: 100,
        rate: 1,
        is_base: true,
      },
    ]);
  });
});

// Each case spoils one field of an otherwise valid form. A single space counts as empty.
test.each([
  { name: 'without a name', form: { descriptiveName: ' ' }, error: 'Company name is required' },
  { name: 'without a user', form: { adminUser: ' ' }, error: 'User name is required' },
  { name: 'two passwords', form: { adminPasswordCheck: 'secret-2' }, error: 'Passwords do not match' },
])('creates nothing $name', async ({ form, error }) => {
  await expect(createCompanyFile(newCompany(form))).rejects.toThrow(error);
  expect(await listDatabases()).toEqual([]);
});

// Case and outer spaces make no difference to whether a name is taken. The message shows the typed
// name trimmed, and the refused attempt leaves no second database.
test('a name that another firm has is refused', async () => {
  await createCompanyFile(newCompany({ descriptiveName: 'Firm' }));
  await expect(createCompanyFile(newCompany({ descriptiveName: ' firm ' }))).rejects.toThrow('باسم «firm»');
  expect(await listDatabases()).toEqual(['MorDb001']);
});

test('a creation that fails leaves nothing behind', async () => {
  // Only the next call of the audit fails. After that the real one runs again, so later tests are
  // not affected.
  vi.mocked(audit.assertSqlServerClientStructure).mockRejectedValueOnce(new Error('ناقصة'));
  await expect(createCompanyFile(newCompany())).rejects.toThrow('ناقصة');
  expect(await listDatabases()).toEqual([]);
  expect(await listCompanies()).toEqual([]);
  expect(await desktop.catalog('SELECT * FROM morvane_unfinished_companies')).toEqual([]);
  // The data file matters as much as the rows: if it stayed on disk, the server would refuse to
  // create MorDb001 and the next creation would have to skip that number.
  expect(existsSync(join(desktop.server.folder, 'MorDb001.mdf'))).toBe(false);
});

test('desktops that create at once get different names; what a killed one leaves is cleared away', async () => {
  const other = await startOther();
  const own = createCompanyFile(newCompany());
  // Both creations are already running when the first await begins. Either may get the naming lock
  // first, hence the sorting before the comparison.
  const names = [await other.ask(newCompany()), (await own).company.database];
  expect(names.sort()).toEqual(['MorDb001', 'MorDb002']);

  // Not awaited, because the process is killed before it can answer.
  void other.ask(newCompany());
  // The database is visible on the server before its creation is finished. The short interval is
  // there to catch it in that state.
  await vi.waitUntil(async () => (await listDatabases()).includes('MorDb003'), { interval: 5 });
  // A creation that still runs is left alone.
  expect(await listCompanies()).toHaveLength(2);
  // The other process still holds the making lock, and the clearing asks for it with a timeout of
  // 0, so it gives up at once and leaves the database alone.
  expect(await listDatabases()).toContain('MorDb003');
  // The death of the process ends its connection, and with it the transaction that holds the
  // making lock. The row in morvane_unfinished_companies remains, since createNoted writes it
  // through another client than the lock holder's, and so the leftover can be found.
  await other.kill();
  await expect.poll(listCompanies).toHaveLength(2);
  await expect.poll(listDatabases).toEqual(['MorDb001', 'MorDb002']);
});

test('a name that the server has is never seeded, whatever the lists say', async () => {
  await desktop.server.newDatabase('MorDb001');
  // The note alone would let the database be dropped. The session added below is later than the
  // note, so isInUse takes it for a real sign-in and the file is kept. The new company gets 002
  // because getNextDatabaseName also reads sys.databases.
  await desktop.catalog("INSERT INTO morvane_unfinished_companies (database_name) VALUES ('MorDb001')");
  await withCompanyClient('MorDb001', async (client) => {
    await client.query('CREATE TABLE user_sessions (id INT, signed_in_at DATETIMEOFFSET)');
    await client.query('INSERT INTO user_sessions VALUES (1, SYSUTCDATETIME())');
  });
  expect((await createCompanyFile(newCompany())).company.database).toBe('MorDb002');
  expect(await listDatabases()).toEqual(['MorDb001', 'MorDb002']);
});

test('the copy of a company that a killed desktop has left is cleared away, with the sessions of the other', async () => {
  await desktop.server.newDatabase('MorDb001');
  await withCompanyClient('MorDb001', async (client) => {
    await client.query('CREATE TABLE user_sessions (id INT, signed_in_at DATETIMEOFFSET)');
    // One day older than the note that follows, so this session came along with the copied data.
    // It does not count as use of the copy, which may therefore be dropped.
    await client.query('INSERT INTO user_sessions VALUES (1, DATEADD(DAY, -1, SYSUTCDATETIME()))');
  });
  await listCompanies();
  await desktop.catalog("INSERT INTO morvane_unfinished_companies (database_name) VALUES ('MorDb001')");
  await listCompanies();
  expect(await listDatabases()).toEqual([]);
});

const remove = (name: string, password = 'secret-1') => deleteCompanyFile(name, { password });

test('deleting backs up first, and refuses what the catalog does not list', async () => {
  const { company } = await createCompanyFile(newCompany());
  // The company is opened first so that the check of the session further down has something to see
  // cleared.
  await openCompany(company, { id: 1, username: 'مدير', displayName: '', isAdmin: true, isActive: true });
  // None of these is in the catalog: a system database, a near miss of the real name and the next
  // number.
  for (const name of ['master', 'MorDb01', 'MorDb002']) {
    await expect(remove(name)).rejects.toThrow();
  }
  await expect(remove('MorDb001', 'secret-2')).rejects.toThrow('كلمة المرور غير صحيحة');
  desktop.protection.available = false;
  await expect(remove('MorDb001')).rejects.toThrow('Windows secure storage is unavailable');
  // Set back for the deletion below and for later tests, which share this desktop.
  desktop.protection.available = true;
  expect(await listCompanies()).toEqual(['MorDb001']);

  const query = (statement: string) => withCompanyClient('MorDb001', (client) => client.query(statement));
  // Stands for a colleague at another computer who was seen just now, which blocks the deletion.
  // The user id is read from app_users instead of being assumed.
  await query(`INSERT INTO user_sessions (user_id, session_token_hash, computer_name, signed_in_at, last_seen_at)
    SELECT MIN(id), N'other', N'PC-2', SYSUTCDATETIME(), SYSUTCDATETIME() FROM app_users`);
  await expect(remove('MorDb001')).rejects.toThrow('يعمل في هذا الملف الآن: مدير على PC-2.');
  // The session is still there but was last seen 121 seconds ago, and that no longer blocks the
  // deletion.
  await query(`UPDATE user_sessions SET last_seen_at = DATEADD(SECOND, -121, SYSUTCDATETIME())
    WHERE session_token_hash = N'other'`);

  expect(await remove('MorDb001')).toEqual({ companies: [], leavesData: false });
  expect(await listDatabases()).toEqual([]);
  expect(session).toMatchObject({ activeDatabase: null, lastOpenedDatabase: null, activeUser: null });
  // Exactly one backup: the refused attempts above have left none. This also depends on no earlier
  // test in this file deleting a company.
  expect(readdirSync(join(desktop.userDataFolder, 'before-delete-backups'))).toEqual([
    expect.stringMatching(/^MorDb001-.*\.morvane-backup$/),
  ]);
  // Another desktop may still have the deleted company open, and would save into the next one of that name.
  expect((await createCompanyFile(newCompany())).company.database).toBe('MorDb002');
});

test('a damaged company leaves the list without a password, and its data stay', async () => {
  await createCompanyFile(newCompany());
  // Taken before the spy replaces it, so that the other statements can still reach the real
  // method.
  const { executeQuery } = SqlServerClient.prototype;
  // Placed on the prototype to reach every client, whoever opens it. It has to be a function with
  // its own this, since the real method needs the client it was called on.
  vi.spyOn(SqlServerClient.prototype, 'executeQuery').mockImplementation(function (
    this: SqlServerClient,
    statement,
    values,
  ) {
    // Only statements that read app_users fail, so the password can't be checked while the catalog
    // and the rest of the server keep working.
    if (!statement.includes('FROM app_users')) return executeQuery.call(this, statement, values) as never;
    return Promise.reject(Object.assign(new Error('SQL Server detected a logical error'), { number: 824 }));
  });
  expect(await remove('MorDb001', '')).toEqual({ companies: [], leavesData: true });
  // From here on the real method answers again, for the two checks below as well as for later
  // tests.
  vi.restoreAllMocks();
  expect(await listCompanies()).toEqual([]);
  expect(await listDatabases()).toEqual(['MorDb001']);
});

test('another server that is chosen during a deletion keeps its company of the same name', async () => {
  const { company } = await createCompanyFile(newCompany());
  session.activeDatabase = company;
  // The close callback resets the connection pools in the middle of the deletion, as a change of
  // server would. The deletion has to fail then, not go on over new connections and drop a
  // database that merely has the same name.
  await expect(
    deleteCompanyFile(company.database, { password: 'secret-1', close: resetDatabasePools }),
  ).rejects.toThrow();
  expect(await listDatabases()).toEqual([company.database]);
});

test('a company whose database is gone can be taken off the list', async () => {
  // Only the catalog row is made, so there is no user table to check a password against and
  // nothing to back up. No data remain either, hence leavesData is false.
  await withCatalogClient((client) =>
    client.query(
      "INSERT INTO morvane_companies (database_name, descriptive_name) VALUES ('MorDb055', N'ضائعة')",
    ),
  );
  expect(await listCompanies()).toEqual(['MorDb055']);
  expect(await remove('MorDb055')).toEqual({ companies: [], leavesData: false });
});

test('a list that was lost finds its companies again, and none of another list', async () => {
  const names = ['الأولى', 'الثانية'];
  for (const descriptiveName of names) await createCompanyFile(newCompany({ descriptiveName }));
  await desktop.server.newDatabase('OtherConfig');
  // OtherConfig plays the catalog of another installation that lists MorDb002. The row must be
  // copied before the tables are dropped. The rebuilt list then holds MorDb001 alone, with its
  // name and currency, although no catalog row for it is left.
  await desktop.catalog(`SELECT * INTO OtherConfig.dbo.morvane_companies FROM morvane_companies WHERE database_name = 'MorDb002';
DROP TABLE morvane_users, morvane_currencies, morvane_unfinished_companies, morvane_companies`);
  expect(await readCompaniesFromDatabase()).toMatchObject([
    { name: 'الأولى', database: 'MorDb001', currencyName: 'SYP' },
  ]);
  // Removed by hand, because beforeEach drops only databases whose names begin with MorDb.
  await desktop.server.dropDatabase('OtherConfig');
});

test('a catalog of the first versions keeps its companies', async () => {
  await desktop.catalog('DROP TABLE morvane_currencies');
  await desktop.catalog('DROP TABLE morvane_users');
  await desktop.catalog('DROP TABLE morvane_companies');
  // The old table has no currency column, so the company carried over from it is expected with
  // USD. It is listed even though no database MorDb009 exists.
  await desktop.catalog(`CREATE TABLE kavrent_companies (id BIGINT IDENTITY(1,1) PRIMARY KEY,
    database_name NVARCHAR(255) NOT NULL UNIQUE, descriptive_name NVARCHAR(255) NOT NULL)`);
  await desktop.catalog(
    "INSERT INTO kavrent_companies (database_name, descriptive_name) VALUES ('MorDb009', N'قديمة')",
  );
  expect(await readCompaniesFromDatabase()).toMatchObject([
    { database: 'MorDb009', name: 'قديمة', currencyName: 'USD' },
  ]);
});

// The lowest free number wins, not the highest plus one: with 002 and 003 taken the answer is 001.
// A data file takes its number whatever its case, so mordb002.MDF rules out 002, while the log
// file leaves 003 free. Numbers have at least three digits and grow to four after 999.
test.each([
  { names: [], files: [], next: 'MorDb001' },
  { names: ['MorDb002', 'MorDb003', 'OtherDb001', 'MorConfig'], files: [], next: 'MorDb001' },
  { names: ['MorDb001', 'MorDb0003'], files: [], next: 'MorDb002' },
  { names: ['MorDb001'], files: ['C:\\Data\\mordb002.MDF', 'C:\\Data\\MorDb003_log.ldf'], next: 'MorDb003' },
  {
    names: Array.from({ length: 999 }, (_, i) => `MorDb${String(i + 1).padStart(3, '0')}`),
    files: [],
    next: 'MorDb1000',
  },
])('$next is free', ({ names, files, next }) => {
  expect(getNextCompanyDatabaseName(names, files)).toBe(next);
});

// The chosen company moves to the front and the others keep their order. One that is not in the
// list is not added, and null changes nothing.
test('the last company is offered first', () => {
  const [four, three, one] = ['MorDb004', 'MorDb003', 'MorDb001'].map(
    (database) => ({ database }) as CompanyFile,
  );
  const list = [four!, three!, one!];
  expect(moveDatabaseFirst(list, three)).toEqual([three, four, one]);
  expect(moveDatabaseFirst(list, { database: 'MorDb007' } as CompanyFile)).toEqual(list);
  expect(moveDatabaseFirst(list, null)).toEqual(list);
});
