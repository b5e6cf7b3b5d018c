import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { session } from '../../data/session.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../../documents/testing/invoices.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { answerRequest } from './index.ts';

let company: TestCompany;
let host: TestDesktop;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  host = startTestDesktop();
  await prepareInvoices();
  await saveInvoiceOf('purchase-invoice', { rows: [line('شاي', 10, 3)] });
});
afterAll(async () => {
  host.main.close();
  await company.close();
});

const fromServer = { ok: true, local: false, source: 'sqlserver' };
const row = { itemName: 'شاي', quantity: 10, inventoryValueBase: 30 };

test.each<{ name: string; argument?: object; answer: object; failure: object }>([
  {
    name: 'getInventoryCostValuation',
    argument: { force: true, toDate: '2026-12-31' },
    answer: { ...fromServer, totalInventoryValue: 30, rows: [row], cached: false, refreshing: false },
    failure: { rows: [] },
  },
  {
    name: 'getReliableFinalAccounts',
    answer: {
      ...fromServer,
      report: {
        baseCurrencyName: 'USD',
        toDate: null,
        trading: { grossProfit: 0 },
        balanceSheet: { result: 0 },
      },
    },
    failure: {},
  },
  { name: 'refreshFinalAccountData', answer: { ok: true, cached: false }, failure: {} },
])('$name', async ({ name, argument, answer, failure }) => {
  expect(await answerRequest(host.main, name, argument)).toMatchObject(answer);
  const open = session.activeDatabase;
  session.activeDatabase = null;
  const refused = await answerRequest(host.main, name, argument);
  session.activeDatabase = open;
  expect(refused).toEqual({ ok: false, error: 'No open database', ...failure });
});
