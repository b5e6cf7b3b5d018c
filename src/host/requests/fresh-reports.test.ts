/** Reports are made of rows that the engine has stored. Whatever has become of these, no report shows it. */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { todayIsoDate } from '../../shared/dates.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../../documents/testing/invoices.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { answerRequest } from './index.ts';

let company: TestCompany;
let host: TestDesktop;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  host = startTestDesktop();
  await prepareInvoices();
  const invoiceDate = todayIsoDate();
  await saveInvoiceOf('purchase-invoice', {
    invoiceDate,
    supplier: 'شركة الغذاء',
    rows: [line('شاي', 10, 3)],
  });
  await saveInvoiceOf('sales-invoice', {
    invoiceDate,
    properties: ['affectsProfit'],
    rows: [line('شاي', 4, 5)],
  });
});
afterAll(async () => {
  host.main.close();
  await company.close();
});

const ask = (name: string, argument?: unknown) => answerRequest(host.main, name, argument);

const [bought, sold, left] = [10 * 3, 4 * 5, 6 * 3];
const sums = { as: 'sums' };
const reports: { name: string; argument?: object; answer: object }[] = [
  {
    name: 'getLedgerEntries',
    argument: { accountNumber: '41', as: 'rows' },
    answer: { rows: [{ balance: -sold }] },
  },
  { name: 'getLedgerEntries', argument: { accountNumber: '41', as: 'balance' }, answer: { balance: -sold } },
  {
    name: 'getJournalEntries',
    argument: sums,
    answer: { sums: expect.arrayContaining([expect.objectContaining({ credit: sold })]) as unknown },
  },
  { name: 'getJournalEntries', answer: { count: 2 } },
  { name: 'getInventoryCostValuation', answer: { totalInventoryValue: left } },
  {
    name: 'getReliableFinalAccounts',
    answer: { report: { trading: { grossProfit: sold - (bought - left) } } },
  },
  { name: 'listInvoiceSettlements', answer: { rows: [{ total_base: bought }, { total_base: sold }] } },
  {
    name: 'getInventoryProfitReport',
    argument: { as: 'invoices' },
    answer: { invoiceRows: [{ profit: sold - (bought - left) }] },
  },
  {
    name: 'getInventoryMovementReportData',
    argument: sums,
    answer: { sums: [{ itemName: 'شاي' }] },
  },
];

/** As after "حذف سندات القيد الآلية", the restore of an old file, or the work of another program. */
beforeEach(async () => {
  for (const table of [
    ...['accounting_invoice_settlements', 'accounting_invoice_balances', 'inventory_cost_movements'],
    ...['inventory_cost_balances', 'accounting_auto_posting_lines', 'accounting_auto_postings'],
  ]) {
    await company.query(`DELETE FROM ${table}`);
  }
});

test.each(reports)('$name $argument is right however the stored rows are', async (row) => {
  expect(await ask(row.name, row.argument)).toMatchObject({ ok: true, ...row.answer });
});

test('while somebody looks through everything to be sure, others read at once', async () => {
  await ask('refreshAccountingEngine');
  const look = ask('refreshAccountingEngine');
  const read = ask('getInventoryCostValuation') as Promise<object>;
  expect(await Promise.race([look, read])).toMatchObject({ totalInventoryValue: left });
  await look;
});
