import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { stopAccountingDocumentChangeListener } from '../data/change-listener.ts';
import { getBaseCurrencyName } from '../data/session.ts';
import { readBaseCurrencyAgain } from './active-company.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
});
afterAll(async () => {
  stopAccountingDocumentChangeListener();
  await company.close();
});

test('a base currency that another desktop has renamed counts here at once', async () => {
  expect(getBaseCurrencyName()).toBe('USD');
  await company.query("UPDATE currencies SET currency_name = N'SYP' WHERE is_base = 1");
  await readBaseCurrencyAgain(company.databaseName, ['materials']);
  expect(getBaseCurrencyName()).toBe('USD');
  await readBaseCurrencyAgain(company.databaseName, ['materials', 'currencies']);
  expect(getBaseCurrencyName()).toBe('SYP');
});
