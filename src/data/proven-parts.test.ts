import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { withActiveCompanyClient, withCompanyTransaction } from './clients.ts';
import type { SqlServerClient } from './server/client.ts';
import {
  carryTableVersions,
  finishLook,
  holdTableVersions,
  keepPartsProven,
  startLook,
  type DerivedPart,
} from './proven-parts.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
});
afterAll(() => company.close());

const transaction = <Result>(work: (client: SqlServerClient) => Promise<Result>): Promise<Result> =>
  withCompanyTransaction(company.databaseName, work);

const CHANGE = `INSERT INTO materials (material_number, material_name) SELECT COUNT(*) + 1, N'مادة' FROM materials`;
const changeMaterials = (client?: SqlServerClient): Promise<unknown> => (client ?? company).query(CHANGE);

const look = (part: DerivedPart, meanwhile?: () => Promise<unknown>): Promise<boolean> =>
  withActiveCompanyClient(async (client) => {
    const run = await startLook(client, part);
    await meanwhile?.();
    return finishLook(client, part, run);
  });

const readProven = async (): Promise<string[]> => [...(await transaction(holdTableVersions))].sort();

beforeEach(async () => {
  await look('postings');
  await look('costing');
});

test('a change that nobody has looked at leaves the parts unproven that come from its table', async () => {
  expect(await readProven()).toEqual(['costing', 'postings']);
  await changeMaterials();
  expect(await readProven()).toEqual(['postings']);
  await company.query(`INSERT INTO accounting_document_currency_locks
    (document_type, document_id, document_date, currency_name, base_currency_name, rate_to_base)
    VALUES (N'sales_invoice', 1, '2026-01-01', N'USD', N'USD', 1)`);
  expect(await readProven()).toEqual([]);
  expect(await look('costing')).toBe(true);
  expect(await readProven()).toEqual(['costing']);
});

test('a save that brings everything up to date by itself carries the proof on; one that is taken back changes nothing', async () => {
  const save = async (client: SqlServerClient) => {
    await holdTableVersions(client);
    await changeMaterials(client);
    await carryTableVersions(client);
  };
  await transaction(save);
  await transaction((client) => keepPartsProven(client, () => changeMaterials(client)));
  await expect(
    transaction(async (client) => {
      await save(client);
      throw new Error('stopped');
    }),
  ).rejects.toThrow('stopped');
  expect(await readProven()).toEqual(['costing', 'postings']);
});

test('a save never proves what was changed before it', async () => {
  await changeMaterials();
  await transaction((client) => keepPartsProven(client, () => changeMaterials(client)));
  expect(await readProven()).toEqual(['postings']);
});

test('a look proves nothing when something changed meanwhile, or a later look began', async () => {
  expect(await look('costing', changeMaterials)).toBe(false);
  expect(await look('costing', () => look('costing'))).toBe(false);
});

test('what was proven under other rules counts for nothing, until the year was ended', async () => {
  const setRules = (rules: string) => company.query(`UPDATE morvane_derived_parts SET rules = ${rules}`);
  await setRules('rules - 1');
  expect(await readProven()).toEqual([]);
  await setRules('rules + 1');
  expect(await readProven()).toEqual([]);
  await look('postings');
  await look('costing');
  await setRules('rules - 1');
  const [year] = await company.query('SELECT TOP (1) id FROM fiscal_years');
  await company.query(`INSERT INTO year_closing_runs (fiscal_year_id, status) VALUES ($1, N'completed')`, [
    year?.id,
  ]);
  expect(await readProven()).toEqual(['costing', 'postings']);
});
