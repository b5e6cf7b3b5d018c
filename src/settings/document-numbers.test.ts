import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { withCompanyClient, withCompanyTransaction } from '../data/clients.ts';
import { clearCompanySchemaState } from '../data/prepared.ts';
import { getCompanyPool } from '../data/server/runtime.ts';
import { DOCUMENT_NUMBERS } from '../schema/document-numbers.ts';
import { getNextDocumentNumber } from './document-numbers.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
});
afterAll(() => company.close());

const openings = DOCUMENT_NUMBERS['opening-entry'];
const restart = () => clearCompanySchemaState(company.databaseName);
beforeEach(async () => {
  await company.query('DELETE FROM opening_entries');
  await company.query('DBCC CHECKIDENT (opening_entries, RESEED, 0)');
  await company.query(`ALTER SEQUENCE dbo.${openings.sequenceName} RESTART WITH 1`);
  restart();
});

const next = (target = openings) =>
  withCompanyClient(company.databaseName, (client) =>
    getNextDocumentNumber(client, company.databaseName, target),
  );

async function insert(numbers: readonly string[], firstId = 1) {
  const rows = numbers.map((number, index) => `(${firstId + index}, N'${number}', '2026-01-01')`).join(', ');
  await company.query(
    `SET IDENTITY_INSERT opening_entries ON;
     INSERT INTO opening_entries (id, entry_number, entry_date) VALUES ${rows};
     SET IDENTITY_INSERT opening_entries OFF`,
  );
}

const numbersUpTo = (last: number): string[] =>
  Array.from({ length: last }, (_, index) => `OE-${String(index + 1).padStart(4, '0')}`);

test.each([
  { name: 'a new file begins with 1', numbers: [], next: ['OE-0001', 'OE-0002'] },
  {
    name: 'ids, which jump when the server loses its power, play no part',
    numbers: ['OE-0001'],
    firstId: 10_001,
    next: ['OE-0002', 'OE-0003'],
  },
  {
    name: 'a number typed by hand is left out',
    numbers: ['OE-0002', 'OE-0003'],
    next: ['OE-0001', 'OE-0004'],
  },
  {
    name: 'of an older file: behind its highest number, long ones not cut',
    numbers: [...numbersUpTo(10), 'OE-12345', 'OE-5/7', 'OE-90000000'],
    next: ['OE-12346'],
  },
])('$name', async ({ numbers, firstId, next: expected }) => {
  if (numbers.length) await insert(numbers, firstId);
  for (const number of expected) expect(await next()).toBe(number);
});

test('what a failed save has learned of the sequence counts for nothing, and its number is gone', async () => {
  await insert([...numbersUpTo(10), 'OE-2000']);
  const failing = withCompanyTransaction(company.databaseName, async (client) => {
    expect(await getNextDocumentNumber(client, company.databaseName, openings)).toBe('OE-2001');
    throw new Error('refused');
  });
  await expect(failing).rejects.toThrow('refused');
  expect(await next()).toBe('OE-2002');
});

test('a backup that another desktop puts back brings its numbers along', async () => {
  expect(await next()).toBe('OE-0001');
  const numbers = numbersUpTo(1800);
  await insert(numbers.slice(0, 900));
  await insert(numbers.slice(900), 901);
  expect(await next()).toBe('OE-1801');
});

test('sequences of older files lose their cache', async () => {
  const name = openings.sequenceName;
  await company.query(`ALTER SEQUENCE dbo.${name} CACHE`);
  await next();
  const found = await company.query('SELECT name FROM sys.sequences WHERE is_cached = 1');
  expect(found).toEqual([]);
});

test('entries of manufacturing and those of people share a prefix, not a number', async () => {
  await company.query(
    "INSERT INTO journal_entries (entry_number, entry_date, voucher_type) VALUES (N'JE-0001', '2026-01-01', N'journal')",
  );
  expect(await next(DOCUMENT_NUMBERS['manufacturing-journal'])).toBe('JE-0002');
});

test('desktops that number documents at once wait for nobody, and share no number', async () => {
  await insert(numbersUpTo(40));
  const open = await getCompanyPool(company.databaseName).connect();
  await open.query('BEGIN');
  await getNextDocumentNumber(open, company.databaseName, openings);
  const numbers = await Promise.all(Array.from({ length: 20 }, () => next()));
  numbers.push(await getNextDocumentNumber(open, company.databaseName, openings));
  await open.query('ROLLBACK');
  expect(new Set([...numbers, await next()]).size).toBe(20 + 2);
});
