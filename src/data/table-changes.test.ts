import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { keepPartsProven } from './proven-parts.ts';
import {
  startAccountingDocumentChangeListener,
  stopAccountingDocumentChangeListener,
} from './change-listener.ts';
import { withActiveCompanyClient } from './clients.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
});
afterAll(() => company.close());

/** What windows are told by the next pass of the listener. */
async function listen(): Promise<unknown[]> {
  company.events.length = 0;
  await startAccountingDocumentChangeListener(company.databaseName);
  stopAccountingDocumentChangeListener();
  return company.events.map(({ payload }) => payload);
}

const addMaterial = (number: number) =>
  `INSERT INTO materials (material_number, material_name) VALUES (N'${number}', N'مادة')`;
const notice = (documentType: string, action = 'update') => ({
  documentType,
  action,
  database: company.databaseName,
});

test('windows hear of what others change, and nothing twice of what was saved here', async () => {
  expect(await listen()).toEqual([]);
  await company.query(addMaterial(1));
  expect(await listen()).toEqual([notice('material-card')]);
  const saveHere = (number: number) =>
    withActiveCompanyClient((client) => keepPartsProven(client, () => client.query(addMaterial(number))));
  await saveHere(2);
  expect(await listen()).toEqual([]);
  await saveHere(3);
  await company.query(addMaterial(4));
  expect(await listen()).toEqual([notice('material-card')]);
  await company.query(`INSERT INTO accounting_auto_postings
    (source_type, source_id, posting_date, currency_name, base_currency_name, exchange_rate)
    VALUES (N'sales_invoice', 1, '2026-01-01', N'USD', N'USD', 1)`);
  expect(await listen()).toEqual([notice('accounting-engine', 'refreshed')]);
  expect(await listen()).toEqual([]);
});
