import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { deleteSqlServerDocument } from '../../data/saving/save-path.ts';
import { breakEverywhere } from '../testing/break-everywhere.ts';
import { line, prepareInvoices, saveInvoiceOf, type InvoiceOfTest } from '../testing/invoices.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  await saveInvoiceOf('purchase-invoice', { rows: [line('شاي', 10, 3), line('سكر', 10, 2)] });
});
afterAll(() => company.close());

const written = [
  'sales_invoices',
  'sales_invoice_lines',
  'invoice_account_lines',
  'invoice_price_observations',
  'material_customer_prices',
  'sales_order_inbox',
  'accounting_document_currency_locks',
  'accounting_auto_postings',
  'accounting_auto_posting_lines',
  'inventory_cost_movements',
  'inventory_cost_balances',
  'morvane_connector_table_versions',
];

const readAll = () => Promise.all(written.map((table) => company.query(`SELECT * FROM dbo.${table}`)));

test('wherever a save or a deletion breaks, nothing of it remains', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const order = JSON.stringify({ customerName: 'سامر', lines: [] });
  await company.query(
    'INSERT INTO sales_order_inbox (customer_name, currency_code, order_payload) VALUES ($1, $2, $3)',
    ['سامر', 'USD', order],
  );
  const form: InvoiceOfTest = {
    orderId: 1,
    properties: ['affectsCustomerPrice'],
    rows: [line('شاي', 2, 5), line('سكر', 1, 4)],
    adjustmentRows: [{ account: '34', discount: 1 }],
  };
  const saved = await breakEverywhere(() => saveInvoiceOf('sales-invoice', form), readAll);
  const { id } = saved.answer;
  const changed = { ...form, id, rows: [line('شاي', 3, 5)] };
  const replaced = await breakEverywhere(() => saveInvoiceOf('sales-invoice', changed), readAll);
  const deleted = await breakEverywhere(() => deleteSqlServerDocument('sales-invoice', id), readAll);
  for (const { breaks } of [saved, replaced, deleted]) expect(breaks).toBeGreaterThan(10);
  expect(await company.query('SELECT id FROM sales_invoices')).toEqual([]);
});

test('of two desktops that sell the last piece one succeeds, and the other reads what is missing', async () => {
  const form = { rows: [line('سكر', 10, 4)] };
  const sales = await Promise.allSettled([
    saveInvoiceOf('sales-invoice', form),
    saveInvoiceOf('sales-invoice', form),
  ]);
  expect(sales.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
  const refused = sales.find((sale) => sale.status === 'rejected');
  expect(String(refused?.reason)).toMatch(/سكر.*الرئيسي/);
  expect(await company.query('SELECT SUM(quantity) AS sold FROM sales_invoice_lines')).toEqual([
    { sold: 10 },
  ]);
});
