import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { withActiveCompanyClient } from '../data/clients.ts';
import { credit, debit, prepareEntries, saveEntry } from '../documents/testing/entries.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../documents/testing/invoices.ts';
import {
  ensureActiveAccountingEngine,
  refreshActiveAccountingEngine,
  scheduleAccountingEngineRefresh,
} from './refresh.ts';
import { getInvoiceSettlements } from './settlements/settlement-report.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  prepareEntries();
  await saveInvoiceOf('purchase-invoice', {
    supplier: 'شركة الغذاء',
    invoiceDate: '2026-01-01',
    rows: [line('شاي', 1000, 3)],
  });
});
afterAll(() => company.close());
beforeEach(() => void (company.events.length = 0));

const refreshNotices = () =>
  company.events.filter(({ payload }) => (payload as { action?: string }).action === 'refreshed');

test('a renamed account gets its new name in all entries, and then windows hear of it', async () => {
  await company.query(
    `UPDATE account_cards SET account_name = N'مشتريات محلية' WHERE account_number = N'31'`,
  );
  scheduleAccountingEngineRefresh('sales-invoice');
  scheduleAccountingEngineRefresh('account-card');
  await vi.waitFor(() => expect(refreshNotices()).toHaveLength(1), 10_000);
  const names = await company.query(
    `SELECT DISTINCT account_name FROM accounting_auto_posting_lines WHERE account_number = N'31'`,
  );
  expect(names).toEqual([{ account_name: 'مشتريات محلية' }]);
});

test('payments settle the oldest invoices, and realise what the rate has changed', async () => {
  const euros = (rate: number) => ({ currencyName: 'EUR', equivalentRate: 1 / rate, exchangeRate: rate });
  const sell = (invoiceDate: string) =>
    saveInvoiceOf('sales-invoice', { ...euros(1.1), invoiceDate, rows: [line('شاي', 1, 100)] });
  await sell('2026-05-01');
  await sell('2026-05-02');
  const cashed = { cashAccountName: '131', voucherType: 'receipt' as const, entryDate: '2026-05-20' };
  const money = euros(1.2);
  await saveEntry({ ...cashed, ...money, rows: [debit('131', 120, money), credit('سامر', 120, money)] });

  const report = (toDate?: string) =>
    withActiveCompanyClient((client) =>
      getInvoiceSettlements(client, { invoiceType: 'sales_invoice', toDate }),
    );
  await ensureActiveAccountingEngine();
  const { rows, summary } = await report();
  expect(rows).toMatchObject([
    { status: 'paid', paid_foreign: 100, paid_base: (100 * 11) / 10, remaining_foreign: 0 },
    { status: 'partial', paid_foreign: 20, remaining_foreign: 80, remaining_base: (80 * 11) / 10 },
  ]);
  expect(summary).toMatchObject({
    settlementCount: 2,
    paidCount: 1,
    partialCount: 1,
    realizedFxBase: 120 * 0.1,
  });
  const [all, balances] = await withActiveCompanyClient(async (client) => [
    await getInvoiceSettlements(client),
    await getInvoiceSettlements(client, { as: 'balances' }),
  ]);
  expect(balances).toEqual({ ...all, settlements: [] });
  expect((await report('2026-05-19')).summary).toMatchObject({ settlementCount: 0, unpaidCount: 2 });
  const gains = await company.query(
    `SELECT SUM(base_credit) AS gain FROM accounting_auto_posting_lines WHERE account_number = N'609'`,
  );
  expect(gains).toEqual([{ gain: 12 }]);
});

test('a refresh that fails on one document names it, and changes nothing', async () => {
  const { invoiceNumber, id } = await saveInvoiceOf('sales-invoice');
  await company.query(
    `UPDATE sales_invoices SET currency_name = N'TRY', invoice_date = '2020-01-01' WHERE id = $1;
UPDATE sales_invoices SET notes = N'x' WHERE id <> $1`,
    [id],
  );
  const readEntries = () => company.query('SELECT * FROM accounting_auto_postings ORDER BY id');
  const before = await readEntries();
  await expect(refreshActiveAccountingEngine()).rejects.toThrow(
    `فاتورة مبيعات ${invoiceNumber}: لا يوجد سعر صرف تاريخي للعملة TRY مقابل USD في تاريخ 2020-01-01 أو قبله`,
  );
  expect(await readEntries()).toEqual(before);
  await company.query('DELETE FROM sales_invoices WHERE id = $1', [id]);
  const { postings, settlements } = await refreshActiveAccountingEngine();
  expect(postings).toMatchObject({ postingCount: 3, balanced: true });
  expect(settlements).toMatchObject({ invoiceCount: 3, realizedFxBase: 12 });
});
