/** Whole databases: copies of them, who uses them and who may. */
import { readFileSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sql from 'mssql';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestServer, type TestServer } from '../../testing.ts';

let server: TestServer;
let master: sql.ConnectionPool;
/**
 * Each pool that open makes is gathered here, so that afterAll can close them before the server
 * stops.
 */
const pools: sql.ConnectionPool[] = [];

/**
 * Settings in `more` win over those of the test server, which is how a test signs in as another
 * login.
 */
async function open(database: string, more: Partial<sql.config> = {}): Promise<sql.ConnectionPool> {
  const pool = await new sql.ConnectionPool({ ...server.config(database), ...more }).connect();
  // Node throws on an 'error' event that nobody listens to, and one test has the server cut
  // connections.
  pool.on('error', () => {});
  pools.push(pool);
  return pool;
}
const rows = async (pool: sql.ConnectionPool, text: string): Promise<unknown[]> =>
  (await pool.request().batch(text)).recordset;

beforeAll(async () => {
  server = await startTestServer();
  master = await open('master');
});
afterAll(async () => {
  for (const pool of pools) await pool.close();
  await server.stop();
});

it('copies a database under a new name while others write to it', async () => {
  const books = await open(await server.newDatabase('books'));
  await books
    .request()
    .batch('CREATE TABLE notes (id INT NOT NULL PRIMARY KEY); INSERT INTO notes VALUES (1)');
  // Left open on purpose: the backup has to wait for this transaction, and row 2 must not reach
  // the copy.
  const writer = new sql.Transaction(books);
  await writer.begin();
  await new sql.Request(writer).query('INSERT INTO notes VALUES (2)');

  // The apostrophe tests quoting: in the SQL text it has to be doubled.
  const file = join(server.folder, "it's a backup.bak");
  const quoted = `N'${file.replace("'", "''")}'`;
  const backup = master
    .request()
    .batch(`BACKUP DATABASE [books] TO DISK = ${quoted} WITH COPY_ONLY, INIT, CHECKSUM`);
  // The backup isn't awaited yet. If it is still pending after 100 ms, the timer wins the race
  // with 'waits', its third argument being handed to resolve.
  expect(await Promise.race([backup, new Promise((resolve) => setTimeout(resolve, 100, 'waits'))])).toBe(
    'waits',
  );
  await writer.rollback();
  await backup;

  // These logical names are the ones that MOVE refers to in the restore below.
  const files = await rows(
    master,
    "SELECT name, type_desc FROM sys.master_files WHERE database_id = DB_ID(N'books') ORDER BY file_id",
  );
  expect(files).toEqual([
    { name: 'books', type_desc: 'ROWS' },
    { name: 'books_log', type_desc: 'LOG' },
  ]);
  const restore = (name: string, source = quoted) =>
    master.request().batch(
      `RESTORE DATABASE [${name}] FROM DISK = ${source}
       WITH MOVE N'books' TO N'${join(server.folder, `${name}.mdf`)}', MOVE N'books_log' TO N'${join(server.folder, `${name}_log.ldf`)}', RECOVERY`,
    );
  await restore('copy');
  // Row 1 was committed before the backup, row 2 was rolled back while the backup waited.
  expect(await rows(await open('copy'), 'SELECT id FROM notes')).toEqual([{ id: 1 }]);
  // The name is taken by the source itself, and a restore must not replace it.
  await expect(restore('books')).rejects.toMatchObject({ number: 3013 });
  const beside = readdirSync(server.folder).filter((name) => name.startsWith("it's a backup"));
  expect(beside, 'reading a backup leaves nothing beside it').toEqual(["it's a backup.bak"]);

  const torn = join(server.folder, 'torn.bak');
  const bytes = readFileSync(file);
  // Half a backup and a text that is none must both be refused, and neither may leave a database
  // called torn behind.
  writeFileSync(torn, bytes.subarray(0, bytes.length / 2));
  await expect(restore('torn', `N'${torn}'`)).rejects.toMatchObject({ number: 3013 });
  writeFileSync(torn, 'no backup at all');
  await expect(restore('torn', `N'${torn}'`)).rejects.toMatchObject({ number: 3013 });
  expect(await rows(master, "SELECT name FROM sys.databases WHERE name = N'torn'")).toEqual([]);
});

it('drops a database only when nobody uses it, or after cutting them off', async () => {
  const user = await open(await server.newDatabase('shared'));
  const transaction = new sql.Transaction(user);
  transaction.on('rollback', () => {});
  // The open transaction holds on to its connection, so a session stays in the database and the
  // plain DROP is refused with 3702.
  await transaction.begin();
  await new sql.Request(transaction).query('SELECT 1 AS n');
  await expect(master.request().batch('DROP DATABASE shared')).rejects.toMatchObject({ number: 3702 });
  // ROLLBACK IMMEDIATE drops the other sessions, so the DROP in the same batch finds the database
  // unused.
  await master
    .request()
    .batch('ALTER DATABASE shared SET SINGLE_USER WITH ROLLBACK IMMEDIATE; DROP DATABASE shared');
  await expect(new sql.Request(transaction).query('SELECT 1 AS n')).rejects.toThrow();
  // Its session was cut off, so a failure to roll back is expected here and ignored.
  await transaction.rollback().catch(() => {});
  await expect(open('shared')).rejects.toMatchObject({ code: 'ELOGIN' });
});

it('lets a login see its own databases and do what its roles allow', async () => {
  // Has to meet the password policy, since CHECK_POLICY is ON: long enough, of at least three
  // kinds of characters, without the login's name in it.
  const password = 'Long#enough1';
  await master.request().batch(`CREATE LOGIN clerk WITH PASSWORD = '${password}', CHECK_POLICY = ON`);
  const asClerk = { user: 'clerk', password };
  const clerk = await open('master', asClerk);
  await expect(clerk.request().batch('CREATE DATABASE hers')).rejects.toMatchObject({ number: 262 });
  await master.request().batch('ALTER SERVER ROLE dbcreator ADD MEMBER clerk');
  // Whoever creates a database becomes its owner, which is why the clerk can open it next without
  // another grant.
  await clerk.request().batch('CREATE DATABASE hers');
  expect(await rows(await open('hers', asClerk), 'SELECT DB_NAME() AS name')).toEqual([{ name: 'hers' }]);

  await server.newDatabase('his');
  // One missing right shows in three ways: at sign-in as ELOGIN, in a query across databases as
  // 916, and in DROP as 5011. The role dbcreator doesn't help with a database of another owner.
  await expect(open('his', asClerk)).rejects.toMatchObject({ code: 'ELOGIN' });
  await expect(clerk.request().batch('SELECT * FROM his.sys.tables')).rejects.toMatchObject({ number: 916 });
  await expect(clerk.request().batch('DROP DATABASE his')).rejects.toMatchObject({ number: 5011 });
  await expect(clerk.request().batch('ALTER SERVER ROLE sysadmin ADD MEMBER clerk')).rejects.toMatchObject({
    number: 262,
  });
  await master.request().batch('ALTER AUTHORIZATION ON DATABASE::his TO clerk');
  expect(await rows(await open('his', asClerk), 'SELECT DB_NAME() AS name')).toEqual([{ name: 'his' }]);
  // The old password has been accepted several times by now, so this also shows that its
  // remembered digest is gone after the change.
  await master.request().batch(`ALTER LOGIN clerk WITH PASSWORD = 'Another#one2'`);
  await expect(open('his', asClerk)).rejects.toMatchObject({ code: 'ELOGIN' });
});
