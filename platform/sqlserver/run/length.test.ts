/** Which reads are left to threads: those that may look at many rows, however few they answer. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openServer, type Server } from '../server.ts';
import { newSession } from '../sessions.ts';
import { buildPrograms } from '../tests/process.ts';
import type { Output, Parameter, Session } from '../types.ts';

/**
 * The size above which a read goes to a thread, passed to `openServer`. It lies between the tables
 * below: a full look at the 50 accounts stays under it, while one at the 1000 invoices or the 3000
 * lines goes over.
 */
const longestHere = 200;
/**
 * With the ids 1 to 1000 this gives 50 accounts, 1000 invoices and 3000 lines with ids from 1001
 * to 4000. Each account number from 0 to 49 has 20 invoices, each invoice has three lines, and
 * every invoice is of kind 1, so `by_kind` narrows nothing.
 */
const setUp = `
  CREATE TABLE accounts (id INT NOT NULL PRIMARY KEY, code NVARCHAR(10) NOT NULL UNIQUE);
  CREATE TABLE invoices (id INT NOT NULL PRIMARY KEY, account INT NOT NULL, kind INT NOT NULL, day DATE NOT NULL);
  CREATE TABLE lines (id INT NOT NULL PRIMARY KEY, invoice INT NOT NULL, amount INT NOT NULL);
  CREATE INDEX by_account ON invoices (account, day); CREATE INDEX by_kind ON invoices (kind);
  CREATE INDEX by_invoice ON lines (invoice);
  INSERT INTO accounts SELECT value, CAST(value AS NVARCHAR(10)) FROM OPENJSON(@ids) WITH (value INT '$') WHERE value <= 50;
  INSERT INTO invoices SELECT value, value % 50, 1, '2026-01-02' FROM OPENJSON(@ids) WITH (value INT '$');
  INSERT INTO lines SELECT i.value + 1000 * n.value, i.value, 5
    FROM OPENJSON(@ids) WITH (value INT '$') AS i, (VALUES (1), (2), (3)) AS n (value)`;

/**
 * What counts is the rows looked at, not those answered. The subquery per account is estimated as
 * 50 accounts times 20 invoices, though only four rows come back. With OPENJSON the length of the
 * list counts, even if each line is then found by its key.
 */
const cases: [text: string, where: 'here' | 'thread'][] = [
  ['SELECT * FROM lines WHERE id = 1005', 'here'],
  ["SELECT * FROM accounts WHERE code = N'7'", 'here'],
  ['SELECT * FROM accounts', 'here'],
  ['SELECT MAX(id) FROM lines', 'here'],
  ['SELECT i.day, l.amount FROM invoices i JOIN lines l ON l.invoice = i.id WHERE i.id = 5', 'here'],
  ["SELECT * FROM invoices WHERE account = 5 AND day > '2026-01-01'", 'here'],
  [
    'SELECT a.code, (SELECT COUNT(*) FROM invoices WHERE account = a.id) FROM accounts a WHERE a.id < 5',
    'thread',
  ],
  ['SELECT COUNT(*) FROM lines', 'thread'],
  ['SELECT TOP (1) id FROM lines ORDER BY amount', 'thread'],
  ['SELECT SUM(id) FROM invoices WHERE kind = 1', 'thread'],
  ['SELECT * FROM accounts a, accounts b', 'thread'],
  ["SELECT l.* FROM OPENJSON(@ids) WITH (value INT '$') AS i JOIN lines l ON l.id = i.value", 'thread'],
  ['DECLARE @n INT; SELECT @n = SUM(amount) FROM lines', 'thread'],
];

const ids: Parameter = {
  name: '@ids',
  type: { name: 'nvarchar', length: 'max' },
  value: JSON.stringify(Array.from({ length: 1000 }, (_, at) => at + 1)),
};
/**
 * Never emptied, so an error in the set-up or in one case fails the later cases too.
 */
const errors: unknown[] = [];
const output: Output = {
  columns() {},
  row() {},
  // Null means that there is nothing to wait for, so a long read goes straight on to its next
  // rows.
  rows: () => null,
  done() {},
  error: (error) => void errors.push(error),
  message() {},
};

let folder: string;
let server: Server;
let session: Session;

beforeAll(async () => {
  const program = join(await buildPrograms(), 'long-reads.worker.js');
  folder = mkdtempSync(join(tmpdir(), 'sql-length-'));
  server = openServer(folder, { program, longestHere });
  server.databases.create('books', 'sa');
  session = newSession(server, 'sa', server.databases.find('books')!, () => {});
  await session.run(setUp, [ids], output);
});
// The threads open the database by its path, so they stop before the databases are closed and the
// folder is removed.
afterAll(async () => {
  session.close();
  await server.threads.stop();
  server.databases.closeAll();
  rmSync(folder, { recursive: true });
});

it.each(cases)('%s', async (text, where) => {
  const read = vi.spyOn(server.threads, 'read');
  const run = async () => {
    // Calls of an earlier attempt would otherwise be taken for this one.
    read.mockClear();
    await session.run(text, [ids], output);
    // The server counts keys there too, in the name of nobody.
    return read.mock.calls.some(([, owner]) => owner.id === session.id) ? 'thread' : 'here';
  };
  // Until the keys of an index are counted, the whole table stands for one key: `account = 5` is
  // first estimated at 1000 rows and goes to a thread, and only after the count at 20. So the
  // expected place may need several runs.
  await vi.waitFor(async () => expect(await run()).toBe(where), { timeout: 10_000 });
  await server.threads.readAll(server.databases.find('books')!.path, 'select 1');
  // Asked once more, since a case that expects a thread may have passed on the first, high
  // estimate.
  expect(await run()).toBe(where);
  expect(errors).toEqual([]);
});
