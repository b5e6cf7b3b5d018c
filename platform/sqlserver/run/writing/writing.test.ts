/** Hundreds of random changes: constraints and triggers hold after each, and what failed left no trace. */
import sql from 'mssql';
import { expect, it } from 'vitest';
import { sharedTestServer } from '../../testing.ts';

/**
 * Two texts, because CREATE TRIGGER has to open its batch. Deleting a head takes its lines along
 * and sets marks to null, so one statement reaches several tables. `sums` must follow: the trigger
 * takes off the old numbers, adds a zero row for a new head, then adds the new numbers.
 */
const schema = [
  `CREATE TABLE heads (id INT IDENTITY(1,1) PRIMARY KEY, code NVARCHAR(10) NULL UNIQUE, parent INT NULL REFERENCES heads(id));
   CREATE TABLE lines (id INT IDENTITY(1,1) PRIMARY KEY, head INT NOT NULL REFERENCES heads(id) ON DELETE CASCADE,
     n INT NOT NULL CHECK (n BETWEEN 0 AND 50), place INT NOT NULL, UNIQUE (head, place));
   CREATE TABLE marks (line INT NULL REFERENCES lines(id) ON DELETE SET NULL, code NVARCHAR(10) NULL REFERENCES heads(code));
   CREATE TABLE sums (head INT PRIMARY KEY, n INT NOT NULL)`,
  `CREATE TRIGGER keep_sums ON lines AFTER INSERT, UPDATE, DELETE AS BEGIN SET NOCOUNT ON;
     UPDATE s SET n = s.n - d.n FROM sums s INNER JOIN (SELECT head, SUM(n) AS n FROM deleted GROUP BY head) AS d ON d.head = s.head;
     INSERT INTO sums SELECT DISTINCT i.head, 0 FROM inserted i WHERE NOT EXISTS (SELECT 1 FROM sums WHERE sums.head = i.head);
     UPDATE s SET n = s.n + i.n FROM sums s INNER JOIN (SELECT head, SUM(n) AS n FROM inserted GROUP BY head) AS i ON i.head = s.head; END`,
];

/** Each counts what must never be there. */
const faults = `SELECT
  (SELECT COUNT(*) FROM lines WHERE head NOT IN (SELECT id FROM heads)) AS lines_without_head,
  (SELECT COUNT(*) FROM heads WHERE parent IS NOT NULL AND parent NOT IN (SELECT id FROM heads)) AS heads_without_parent,
  (SELECT COUNT(*) FROM marks WHERE line IS NOT NULL AND line NOT IN (SELECT id FROM lines)) AS marks_without_line,
  (SELECT COUNT(*) FROM marks m WHERE code IS NOT NULL AND NOT EXISTS (SELECT 1 FROM heads h WHERE h.code = m.code)) AS marks_without_code,
  (SELECT COUNT(*) FROM (SELECT head FROM lines GROUP BY head, place HAVING COUNT(*) > 1) AS d) AS places_taken_twice,
  (SELECT COUNT(*) FROM (SELECT code FROM heads GROUP BY code HAVING COUNT(*) > 1) AS d) AS codes_taken_twice,
  (SELECT COUNT(*) FROM lines WHERE n < 0 OR n > 50) AS numbers_out_of_range,
  (SELECT COUNT(*) FROM heads h WHERE COALESCE((SELECT SUM(n) FROM lines WHERE head = h.id), 0) <> COALESCE((SELECT n FROM sums WHERE head = h.id), 0)) AS wrong_sums`;

/**
 * Includes `sums`, so what the trigger wrote must vanish with a failed statement. There is no
 * ORDER BY, yet the rows are compared in order.
 */
const whole = 'SELECT * FROM heads; SELECT * FROM lines; SELECT * FROM marks; SELECT * FROM sums';

it.each([1, 2, 3])('random statements, series %i', { timeout: 60_000 }, async (series) => {
  const server = await sharedTestServer();
  const pool = await new sql.ConnectionPool(server.config(await server.newDatabase())).connect();
  for (const text of schema) await pool.request().batch(text);

  let state = series;
  const below = (limit: number): number => {
    // Math.imul keeps the low 32 bits exactly, where a plain product would be rounded. The numbers
    // depend on the series alone, so a failing run can be repeated.
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    // The lowest bits of such a generator repeat quickly, so they are shifted out. Series 1 goes
    // to 1103527590, then 4310654, and its first below(10) is 4: no transaction yet.
    return (state >>> 8) % limit;
  };
  // Case and a trailing space vary, which brings up codes that are spelled differently but may
  // count as equal, such as N'a7' and N'A7 '.
  const code = () => `N'${'aAbBx'[below(5)]}${below(40)}${' '.repeat(below(2))}'`;
  // The next id that exists: with heads 3 and 9, the number 5 gives 9. Past the last one it is
  // NULL, which `lines` refuses with 515.
  const head = () => `(SELECT TOP (1) id FROM heads WHERE id >= ${below(150)} ORDER BY id)`;
  const line = () => `(SELECT TOP (1) id FROM lines WHERE id >= ${below(400)} ORDER BY id)`;
  // Functions, as each draws fresh numbers when its turn comes. Some can fail: below(55) may pass
  // the 50 that CHECK allows. With 5 - place, lines of one head can swap places, so uniqueness has
  // to be judged for the statement as a whole.
  const statements = [
    () => `INSERT INTO heads (code, parent) VALUES (${code()}, ${below(2) ? head() : 'NULL'})`,
    () => `INSERT INTO heads (code) VALUES (${code()}), (${below(2) ? 'NULL' : code()})`,
    () =>
      `INSERT INTO lines (head, n, place) VALUES (${head()}, ${below(55)}, ${below(6)}), (${head()}, 5, ${below(6)})`,
    () =>
      `INSERT INTO lines (head, n, place) SELECT id, ${below(9)}, ${below(9)} FROM heads WHERE id > ${below(150)}`,
    () => `INSERT INTO marks VALUES (${line()}, ${below(2) ? 'NULL' : code()})`,
    () => `UPDATE lines SET place = place + ${below(3) - 1} WHERE head > ${head()}`,
    () => 'UPDATE lines SET place = 5 - place',
    () => `UPDATE lines SET n = n + ${below(5)}, head = ${head()} WHERE id = ${line()}`,
    () => `UPDATE l SET n = l.n - 1 FROM lines l INNER JOIN heads h ON h.id = l.head WHERE h.code LIKE N'a%'`,
    () => `UPDATE heads SET code = ${code()} WHERE id = ${head()}`,
    () => `DELETE FROM lines WHERE id % 7 = ${below(7)}`,
    () => `DELETE FROM heads WHERE id = ${head()}`,
    () =>
      `MERGE INTO lines WITH (HOLDLOCK) AS t USING (SELECT ${head()} AS head, ${below(6)} AS place, ${below(55)} AS n) AS s
       ON t.head = s.head AND t.place = s.place WHEN MATCHED THEN UPDATE SET n = s.n
       WHEN NOT MATCHED THEN INSERT (head, place, n) VALUES (s.head, s.place, s.n);`,
  ];

  let transaction: sql.Transaction | null = null;
  let atBegin: unknown = null;
  // Follows the open transaction, so that snapshots and checks see its uncommitted changes.
  const request = () => (transaction ? new sql.Request(transaction) : pool.request());
  const everything = async () => (await request().batch(whole)).recordsets;
  const refused = new Set<number>();

  for (let step = 0; step < 400; step++) {
    if (!transaction && below(10) === 0) {
      atBegin = await everything();
      transaction = await new sql.Transaction(pool).begin();
    } else if (transaction && below(6) === 0) {
      const end = below(2) ? 'commit' : 'rollback';
      await transaction[end]();
      // Cleared first, or `everything` would ask through a transaction that has ended.
      transaction = null;
      if (end === 'rollback') expect(await everything()).toEqual(atBegin);
    }
    const text = statements[below(statements.length)]!();
    const before = await everything();
    try {
      await request().batch(text);
    } catch (error) {
      refused.add((error as sql.RequestError).number!);
      // Still asks through the open transaction: a refused statement must undo itself alone and
      // leave the earlier ones standing.
      expect(await everything(), text).toEqual(before);
    }
    const [found] = (await request().batch(faults)).recordset;
    expect(
      Object.entries(found).filter(([, count]) => count !== 0),
      text,
    ).toEqual([]);
  }
  await transaction?.rollback();
  // Equality works both ways: each series has to meet a refused NULL (515), a foreign key or CHECK
  // (547) and a unique key (2627), and no other error.
  expect(refused).toEqual(new Set([515, 547, 2627]));
  await pool.close();
});
