import { afterAll, beforeAll, expect, test } from 'vitest';
import { withCompanyClient } from '../../data/clients.ts';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { accountCards, partyDetails } from '../accounts.ts';
import { bigint, identity, int, longText, numeric, table, text } from './form.ts';
import { prepareTables } from './prepare-tables.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany();
});
afterAll(() => company.close());

const prepare = (...tables: Parameters<typeof prepareTables>[1]) =>
  withCompanyClient(company.databaseName, (client) => prepareTables(client, tables));

test('tables come with those that they refer to, and a second run changes nothing', async () => {
  expect([...(await prepare(partyDetails)).made]).toEqual(['cost_centers', 'account_cards', 'party_details']);
  expect(await prepare(partyDetails, accountCards)).toEqual({
    batches: [],
    made: new Set(),
    changed: new Set(),
  });
});

test('a table of an older version gets what it lacks and keeps its rows', async () => {
  await company.query(`CREATE TABLE notes (id BIGINT IDENTITY(1,1) PRIMARY KEY, subject NVARCHAR(20) NULL,
    body NVARCHAR(255) NOT NULL DEFAULT N'-', price NUMERIC(18,4) NOT NULL DEFAULT 0 CONSTRAINT ck_notes CHECK (price >= 0),
    wide NUMERIC(24,4) NOT NULL DEFAULT 0, version INT NULL DEFAULT 1, UNIQUE (id, version))`);
  await company.query(`INSERT INTO notes (subject, price, wide) VALUES (N'one', 1.5, 2), (NULL, 2, 3)`);
  const notes = table(
    'notes',
    {
      id: identity(),
      subject: text(40).default('none'),
      body: longText().default('', 'DF_notes_body'),
      price: numeric(24, 10).default(0),
      wide: numeric(18, 4).default(0),
      version: int().default(1),
      added: bigint(),
      copied: text(),
    },
    {
      unique: { uq_notes: ['id', 'version'] },
      checks: { ck_notes: 'price >= 0' },
      indexes: { notes_subject_idx: ['subject', 'price DESC'] },
      fill: ['UPDATE dbo.notes SET copied = subject;'],
    },
  );
  await prepare(notes);
  expect(
    await company.query('SELECT subject, body, price, wide, added, copied FROM notes ORDER BY id'),
  ).toEqual([
    { subject: 'one', body: '-', price: 1.5, wide: 2, added: null, copied: 'one' },
    { subject: 'none', body: '-', price: 2, wide: 3, added: null, copied: 'none' },
  ]);
  const types = await company.query(
    `SELECT column_name, character_maximum_length AS length, numeric_precision AS digits
     FROM information_schema.columns WHERE table_name = 'notes' AND column_name IN ('subject', 'body', 'price', 'wide')`,
  );
  expect(types).toEqual([
    { column_name: 'subject', length: 40, digits: null },
    { column_name: 'body', length: -1, digits: null },
    { column_name: 'price', length: null, digits: 24 },
    { column_name: 'wide', length: null, digits: 24 },
  ]);
  await expect(company.query('UPDATE notes SET price = -1')).rejects.toThrow('ck_notes');
  expect((await prepare(notes)).batches).toEqual([]);
});
