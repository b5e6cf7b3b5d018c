/** On a local server with its reading threads, as it runs for users: reports read from one moment there. */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { sharedTestServer } from '../../../platform/sqlserver/testing.ts';
import { buildPrograms } from '../../../platform/sqlserver/tests/process.ts';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import type { FinalAccountFilters, FinalAccountStatement } from '../../contract/engine-reports.ts';
import { allowSnapshots, inTransaction, readOneMoment, withActiveCompanyClient } from '../../data/clients.ts';
import { saveSqlServerDocument } from '../../data/saving/save-path.ts';
import {
  credit,
  debit,
  entryForm,
  prepareEntries,
  saveEntry,
  type EntryOfTest,
} from '../../documents/testing/entries.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../../documents/testing/invoices.ts';
import { saveOperation, worked } from '../../documents/testing/manufacturing.ts';
import { opened, saveOpening, saveTransfer } from '../../documents/testing/stock-documents.ts';
import { saveAccount, saveRate } from '../../masters/testing/cards.ts';
import { roundToBase } from '../../shared/currencies/decimals.ts';
import { INVENTORY_VALUATION_POLICIES } from '../../shared/stock/valuation-policies.ts';
import { createRandom, type Random } from '../../shared/testing/random.ts';
import { bringEngineUpToDate } from '../engine.ts';
import { getReliableFinalAccounts } from './final-account-report.ts';

let company: TestCompany;
beforeAll(async () => {
  await sharedTestServer({ program: join(await buildPrograms(), 'long-reads.worker.js'), longestHere: 5000 });
  company = await openTestCompany({ complete: true });
  await withActiveCompanyClient(allowSnapshots);
  await prepareInvoices();
  prepareEntries();
  await saveAccount({ accountNumber: '21199', accountName: 'الأرباح والخسائر المدورة' });
  await saveAccount({ accountNumber: '12401', accountName: 'مخزون المواد الأولية' });
  await saveRate('EUR', '2026-01-01', 1.1);
  await saveRate('EUR', '2026-12-31', 1.2);
  await saveRate('TRY', '2026-01-01', 0.03);
});
afterAll(() => company.close());

const documents = [
  'manufacturing_operations',
  'sales_invoices',
  'purchase_invoices',
  'transfer_operations',
  'beginning_inventory_entries',
  'journal_entries',
  'opening_entries',
];
const update = () => bringEngineUpToDate({ databaseName: company.databaseName, baseCurrencyName: 'USD' });

async function emptyBooks(): Promise<void> {
  for (const table of documents) await company.query(`DELETE FROM ${table}`);
  await update();
}

async function read(filters: FinalAccountFilters) {
  const found = await withActiveCompanyClient((client) =>
    readOneMoment(client, () => getReliableFinalAccounts(client, { baseCurrencyName: 'USD', ...filters })),
  );
  if (!found) throw new Error('The server refuses to read from one moment');
  return found;
}

async function report(filters: FinalAccountFilters = {}) {
  await update();
  return read(filters);
}

const saveOpeningEntry = (form: EntryOfTest) => saveSqlServerDocument('opening-entry', entryForm(form));
const shown = ({ rows }: FinalAccountStatement) =>
  rows.map((row) => [row.accountName, row.debit, row.credit]);
const dollars = { currencyName: 'USD', equivalentRate: 1, exchangeRate: 1 };
const euros = (rate: number) => ({ currencyName: 'EUR', equivalentRate: 1 / rate, exchangeRate: rate });

test('what stood in the warehouses at the beginning is no profit', async () => {
  await emptyBooks();
  await saveOpeningEntry({
    entryDate: '2026-01-01',
    rows: [debit('131', 1000), credit('211', 900), credit('21199', 100)],
  });
  await saveOpening({ rows: [opened('شاي', 20, 10)] });
  const paymentType = 'نقدي';
  await saveInvoiceOf('purchase-invoice', { paymentType, rows: [line('سكر', 10, 10)] });
  await saveInvoiceOf('sales-invoice', { paymentType, rows: [line('شاي', 10, 20), line('سكر', 5, 10)] });
  const { trading, balanceSheet, inventory } = await report({ toDate: '2026-12-31' });
  expect(shown(trading)).toEqual([
    ['المشتريات', 100, 0],
    ['المبيعات', 0, 250],
    ['بضاعة اول المدة', 200, 0],
    ['بضاعة آخر المدة', 0, 150],
    ['مجمل الربح أو الخسارة', 100, 0],
  ]);
  expect(shown(balanceSheet)).toEqual([
    ['الصندوق', 1000 - 100 + 250, 0],
    ['رأس المال', 0, 900],
    ['مخزون بضاعة جاهزة آخر المدة', 150, 0],
    ['الأرباح والخسائر المدورة', 0, 100],
    ['مقابل بضاعة أول المدة', 0, 200],
    ['صافي الربح', 0, 100],
  ]);
  expect(inventory).toEqual({
    source: 'inventory_cost_movements',
    policy: 'average',
    available: true,
    openingValueBase: 0,
    subledgerValueBase: 150,
    reconciledValueBase: 150,
  });
  const rebuilt = await withActiveCompanyClient((client) =>
    inTransaction(client, () =>
      getReliableFinalAccounts(client, { baseCurrencyName: 'USD', rebuildPostings: true }),
    ),
  );
  expect(rebuilt).toMatchObject({ postingResult: { postingCount: 2, balanced: true }, balanceSheet });
});

test('what manufacturing has used and spent is no profit, but stock', async () => {
  await emptyBooks();
  const paymentType = 'نقدي';
  await saveInvoiceOf('purchase-invoice', { paymentType, rows: [line('شاي', 20, 2)] });
  await saveEntry({ rows: [debit('501', 100), credit('131', 100)] });
  await saveOperation({
    consumedItems: [worked('شاي', 20)],
    producedItems: [worked('سكر', 10)],
    extraCosts: [{ account: '501', amount: 100 }],
  });
  const { trading, profitLoss, balanceSheet, inventory } = await report({ toDate: '2026-12-31' });
  expect(profitLoss.netProfit).toBe(0);
  expect(inventory).toMatchObject({ subledgerValueBase: 40 + 100, reconciledValueBase: 40 + 100 });
  expect(shown(trading)).toEqual([
    ['المشتريات', 40, 0],
    ['بضاعة آخر المدة', 0, 40],
  ]);
  expect(shown(balanceSheet)).toEqual([
    ['الصندوق', 0, 40 + 100],
    ['مخزون بضاعة جاهزة آخر المدة', 40, 0],
    ['مخزون المواد الأولية', 0, 40],
    ['مخزون المواد الجاهزة', 40 + 100, 0],
  ]);
});

test('foreign cash is worth what it fetches on the last day, wherever it came from', async () => {
  await emptyBooks();
  // The lines are in euros, the entries in dollars.
  await saveOpeningEntry({
    ...dollars,
    entryDate: '2026-01-01',
    rows: [debit('131', 1000, euros(1.1)), credit('211', 1100, dollars)],
  });
  const pay = (amount: number, rate: number) =>
    saveEntry({
      ...dollars,
      rows: [debit('501', amount * rate, dollars), credit('131', amount, euros(rate))],
    });
  await pay(600, 1.12);
  const closing = await report({ toDate: '2026-12-31' });
  expect(closing.unrealizedFxAdjustmentBase).toBeCloseTo(400 * 1.2 - (1000 * 1.1 - 600 * 1.12), 4);
  expect(shown(closing.balanceSheet)[0]).toEqual(['الصندوق', 400 * 1.2, 0]);
  expect((await report()).unrealizedFxAdjustmentBase).toBe(0);

  await pay(400, 1.15);
  const spent = await report({ toDate: '2026-12-31' });
  expect(spent.unrealizedFxAdjustmentBase).toBeCloseTo(600 * 1.12 + 400 * 1.15 - 1000 * 1.1, 4);
  expect(shown(spent.balanceSheet)[0]).toEqual(['الصندوق', 0, 0]);
});

test('open invoices are revalued at their parties, by what was left of them on the day', async () => {
  await emptyBooks();
  const money = euros(1.1);
  await saveInvoiceOf('purchase-invoice', { ...money, supplier: 'شركة الغذاء', rows: [line('شاي', 10, 5)] });
  await saveInvoiceOf('sales-invoice', { ...money, rows: [line('شاي', 10, 10)] });
  const later = { ...euros(1.15), entryDate: '2026-06-01' };
  await saveEntry({
    ...later,
    voucherType: 'receipt',
    cashAccountName: '131',
    rows: [debit('131', 40, later), credit('121900', 40, later)],
  });
  const { balanceSheet, unrealizedFxAdjustmentBase, profitLoss } = await report({ toDate: '2026-12-31' });
  expect(shown(balanceSheet).slice(0, 3)).toEqual([
    ['الصندوق', 40 * 1.2, 0],
    ['سامر', 60 * 1.2, 0],
    ['شركة الغذاء', 0, 50 * 1.2],
  ]);
  expect(unrealizedFxAdjustmentBase).toBeCloseTo(40 * (1.2 - 1.15) + 60 * (1.2 - 1.1) - 50 * (1.2 - 1.1), 4);
  expect(profitLoss.netProfit).toBeCloseTo((100 - 50) * 1.2, 4);
  await company.query(
    "DELETE b FROM currency_rate_bulletins AS b JOIN currencies AS c ON c.id = b.currency_id WHERE c.currency_name = N'EUR'",
  );
  await expect(report({ toDate: '2026-12-31' })).rejects.toThrow('لا يوجد سعر صرف تاريخي للعملة EUR');
  await saveRate('EUR', '2026-01-01', 1.1);
  await saveRate('EUR', '2026-12-31', 1.2);
});

test('what was paid in advance is no debt, and no profit or loss', async () => {
  await emptyBooks();
  const money = euros(1.1);
  await saveEntry({
    ...money,
    entryDate: '2026-01-05',
    voucherType: 'payment',
    cashAccountName: '131',
    rows: [debit('221900', 1000, money), credit('131', 1000, money)],
  });
  await saveInvoiceOf('purchase-invoice', {
    ...money,
    supplier: 'شركة الغذاء',
    invoiceDate: '2026-01-10',
    rows: [line('شاي', 100, 10)],
  });
  const { balanceSheet, unrealizedFxAdjustmentBase } = await report({ toDate: '2026-12-31' });
  expect(shown(balanceSheet)).toContainEqual(['شركة الغذاء', 0, 0]);
  expect(unrealizedFxAdjustmentBase).toBeCloseTo(-1000 * (1.2 - 1.1), 4); // of the cash that is missing
});

test('payments go to what was owed from the year before first, and each difference counts once', async () => {
  await emptyBooks();
  await saveOpeningEntry({
    ...dollars,
    entryDate: '2026-01-01',
    rows: [debit('121900', 1000, euros(1.6)), credit('211', 1600, dollars)],
  });
  await saveOpening({ rows: [opened('شاي', 10, 1)] });
  await saveInvoiceOf('sales-invoice', { ...euros(1.5), rows: [line('شاي', 1, 1000)] });
  const later = { ...euros(1.7), entryDate: '2026-06-01' };
  await saveEntry({
    ...later,
    voucherType: 'receipt',
    cashAccountName: '131',
    rows: [debit('131', 1000, later), credit('121900', 1000, later)],
  });
  const { balanceSheet, profitLoss } = await report({ toDate: '2026-12-31' });
  const [invoice] = await company.query('SELECT status FROM accounting_invoice_balances');
  expect(invoice).toEqual({ status: 'unpaid' });
  expect(shown(balanceSheet)).toContainEqual(['سامر', 1000 * 1.2, 0]);
  const gained = { realised: 1000 * (1.7 - 1.6), ofCash: 1000 * (1.2 - 1.7), open: 1000 * (1.2 - 1.5) };
  const sold = 1000 * 1.5 - 1;
  expect(profitLoss.netProfit).toBeCloseTo(sold + gained.realised + gained.ofCash + gained.open, 4);
});

// ── any mix ──────────────────────────────────────────────────────────────────────────────────────────────────

const dayOf = (random: Random) => `2026-0${random.whole(2, 7)}-${random.whole(10, 29)}`;

async function saveSomething(random: Random): Promise<void> {
  const money = random.pick([
    dollars,
    dollars,
    euros(1.13),
    { currencyName: 'TRY', equivalentRate: 47.3, exchangeRate: 1 / 47.3 },
  ]);
  const entryDate = dayOf(random);
  const amount = random.whole(1, 9000) / 100;
  const rows = [line(random.pick(['شاي', 'سكر']), random.whole(1, 5), amount)];
  const invoice = {
    ...money,
    rows,
    invoiceDate: entryDate,
    paymentType: random.pick(['آجل', 'نقدي']),
    adjustmentRows: random.chance(0.3) ? [{ account: '33', discount: 0.37 }] : [],
  };
  const [one = '', other = ''] = random.pick([
    ['131', '121900'],
    ['221900', '132'],
    ['501', '131'],
    ['12401', '31'],
    ['1241', '211'],
    ['132', '601'],
  ]);
  const entry = {
    entryDate,
    rows: [debit(one, amount, money), credit(other, amount / 2, money), credit('131', amount / 2, money)],
  };
  const works = [
    () => saveInvoiceOf('purchase-invoice', { ...invoice, supplier: 'شركة الغذاء' }),
    () => saveInvoiceOf('sales-invoice', invoice),
    () => saveEntry(entry),
    () =>
      saveEntry({
        ...entry,
        ...money,
        voucherType: 'receipt',
        cashAccountName: '131',
        rows: [debit('131', amount, money), credit('121900', amount, money)],
      }),
    () => saveOpeningEntry(entry),
    () => saveOpening({ entryDate, rows: [opened('شاي', random.whole(1, 9), amount)] }),
    () => saveTransfer({ operationDate: entryDate }),
    () =>
      saveOperation({
        operationDate: entryDate,
        consumedItems: [worked('شاي', random.whole(1, 9)), worked('سكر', 1)],
        producedItems: [worked('سكر', 3), worked('شاي', 1)],
        extraCosts: random.chance(0.5) ? [{ ...money, account: one, amount }] : [],
      }),
  ];
  await random.pick(works)();
}

test('in any mix of documents all statements balance, and two periods earn what they earn as one', async () => {
  await emptyBooks();
  const random = createRandom(7);
  await saveOpening({ rows: [opened('شاي', 900, 7.77), opened('سكر', 900, 3.33)] });
  for (let count = 0; count < 60; count += 1) await saveSomething(random);
  await update();
  for (const inventoryPricingPolicy of INVENTORY_VALUATION_POLICIES) {
    for (const warehouseName of ['', 'المعرض']) {
      const earned = async (period: FinalAccountFilters) => {
        const { trialBalance, trading, profitLoss, balanceSheet, inventory } = await read({
          ...period,
          inventoryPricingPolicy,
          warehouseName,
        });
        const balanced = [trialBalance, trading, profitLoss, balanceSheet].map((sides) => sides.isBalanced);
        expect([balanced, balanceSheet.result]).toEqual([[true, true, true, true], 0]);
        const stock = trialBalance.accounts.filter(({ accountNumber }) => accountNumber.startsWith('124'));
        const worth = stock.reduce((sum, { balance }) => sum + balance, 0);
        if (!period.fromDate && !warehouseName)
          expect(worth).toBeCloseTo(roundToBase(inventory.subledgerValueBase), 4);
        return profitLoss.netProfit;
      };
      const spring = await earned({ toDate: '2026-04-30' });
      const rest = await earned({ fromDate: '2026-05-01', toDate: '2026-12-31' });
      expect(await earned({ toDate: '2026-12-31' })).toBeCloseTo(spring + rest, 3);
    }
  }
});
