/** The whole road through the driver that the program uses. */
import sql from 'mssql';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestServer, type TestServer } from './testing.ts';

/**
 * One server and one `notes` table serve all tests, so their order matters: the first inserts the
 * row with id 1, the second updates it, the third counts it, and the last looks for rows after it.
 */
let server: TestServer;
let pool: sql.ConnectionPool;

beforeAll(async () => {
  server = await startTestServer();
  pool = await new sql.ConnectionPool(server.config(await server.newDatabase())).connect();
  await pool.request().batch(`
    CREATE TABLE notes (
      id BIGINT IDENTITY(1,1) PRIMARY KEY, title NVARCHAR(255) NOT NULL, total NUMERIC(18,4) NULL, day DATE NULL,
      made DATETIMEOFFSET NOT NULL DEFAULT SYSUTCDATETIME(), is_open BIT NOT NULL DEFAULT 1, text NVARCHAR(MAX) NULL)`);
});

afterAll(async () => {
  await pool.close();
  await server.stop();
});

it('keeps values of every type as the driver sends them', async () => {
  // Five characters 3,000 times make 15,000, more than the 4,000 that a sized NVARCHAR can hold,
  // so the text has to travel as NVARCHAR(MAX).
  const long = 'نقدي '.repeat(3000);
  const day = new Date('2026-01-02T00:00:00Z');
  const inserted = await pool
    .request()
    .input('title', 'نقدي')
    .input('total', sql.Numeric(18, 4), '1234.5678')
    .input('day', sql.Date, day)
    .input('text', long)
    .query(
      'INSERT INTO notes (title, total, day, text) OUTPUT INSERTED.id, INSERTED.made VALUES (@title, @total, @day, @text)',
    );
  // The driver hands out BIGINT as a string, since a JavaScript number cannot hold the whole range
  // exactly.
  expect(inserted.recordset).toEqual([{ id: '1', made: expect.any(Date) }]);
  // Five seconds allow for a slow run, yet a time shifted by even one zone would be 3,600,000 ms
  // off and fail.
  expect(Math.abs(Date.now() - Number(inserted.recordset[0].made))).toBeLessThan(5000);
  const read = await pool.request().input('id', 1).query('SELECT * FROM notes WHERE id = @id');
  expect(read.recordset[0]).toEqual({
    id: '1',
    title: 'نقدي',
    total: 1234.5678,
    day,
    made: inserted.recordset[0].made,
    is_open: true,
    text: long,
  });
});

it('answers several results, counts and messages of one batch', async () => {
  const request = pool.request();
  const messages: string[] = [];
  request.on('info', (message: { message: string }) => messages.push(message.message));
  const answer = await request.batch(
    `SELECT 1 AS a; PRINT N'half'; UPDATE notes SET total = 5 WHERE id = 1; SELECT N'x' AS b, 2.5 AS c`,
  );
  expect(answer.recordsets).toEqual([[{ a: 1 }], [{ b: 'x', c: 2.5 }]]);
  // One count each for the SELECT, the UPDATE and the second SELECT; PRINT adds none.
  expect(answer.rowsAffected).toEqual([1, 1, 1]);
  expect(messages).toEqual(['half']);
});

it('tells number and class of an error, and goes on', async () => {
  await expect(pool.request().query('SELECT titel FROM notes')).rejects.toMatchObject({
    number: 207,
    class: 16,
  });
  await expect(
    pool.request().input('n', 'x').query('INSERT INTO notes (title, total) VALUES (@n, 1/0)'),
  ).rejects.toMatchObject({ number: 8134 });
  // The same pool still answers, and the count of 1 shows that the failed INSERT left no row
  // behind.
  expect((await pool.request().query('SELECT COUNT(*) AS n FROM notes')).recordset).toEqual([{ n: 1 }]);
});

it('commits and rolls back what the driver begins', async () => {
  // `end` is both the title of the row and the name of the method that closes the transaction, so
  // the surviving title tells which one took effect.
  for (const end of ['commit', 'rollback'] as const) {
    const transaction = new sql.Transaction(pool);
    await transaction.begin();
    await new sql.Request(transaction).input('t', end).query('INSERT INTO notes (title) VALUES (@t)');
    await transaction[end]();
  }
  // Leaves out the row of the first test without relying on exact ids, as failed inserts may use
  // up numbers.
  const { recordset } = await pool.request().query('SELECT title FROM notes WHERE id > 1');
  expect(recordset).toEqual([{ title: 'commit' }]);
});
