import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../../tests/open-page.ts';
import type { ReliableFinalAccounts } from '../../../contract/engine-reports.ts';
import type { JournalEntry } from '../../../contract/journal-records.ts';
import type { AccountCard } from '../../../contract/records.ts';

const card = (accountNumber: string, accountName: string, finalAccountName = '') =>
  ({ accountNumber, accountName, finalAccountName }) as AccountCard;
const accounts = [
  card('41', 'مبيعات المعرض'),
  card('31', 'المشتريات'),
  card('55', 'عمولات الباعة', 'المتاجرة'),
  card('511', 'رواتب وأجور'),
  card('131', 'الصندوق'),
  card('211', 'رأس المال'),
];
const listAccountCards = { ok: true as const, count: accounts.length, accounts };

/** All that moved until the end: 500 of capital, and a year of which the first months had sold for 70 already. */
const balances: [string, string, number][] = [
  ['131', 'الصندوق', 500 + 1000 + 70 - 600 - 50 - 200],
  ['211', 'رأس المال', -500],
  ['41', 'مبيعات المعرض', -1000 - 70],
  ['31', 'المشتريات', 600],
  ['55', 'عمولات الباعة', 50],
  ['511', 'رواتب وأجور', 200],
];
const inPeriod = balances.map(([number, name, balance]): [string, string, number] => [
  number,
  name,
  number === '41' ? balance + 70 : number === '131' ? balance - 500 - 70 : number === '211' ? 0 : balance,
]);

const answerOf = (rows: typeof balances) => ({
  ok: true as const,
  local: false as const,
  source: 'sqlserver' as const,
  report: {
    baseCurrencyName: 'SYP',
    trialBalance: {
      accounts: rows.map(([accountNumber, accountName, balance]) => ({
        ...{ accountNumber, accountName, balance },
        debit: Math.max(balance, 0),
        credit: Math.max(-balance, 0),
      })),
    },
  } as ReliableFinalAccounts,
});
const getReliableFinalAccounts = (filters: { fromDate?: string | null } | void) =>
  answerOf(filters?.fromDate ? inPeriod : balances);

const of = (type: string) =>
  `final-account-preview&accountType=${type}&fromDate=2026-04-01&toDate=2026-06-30&currencyName=EUR`;

test('Profit and loss shows both sides, what they come to, and the currency that it is really in', async () => {
  const { page } = await openPage(of('الأرباح والخسائر'), { listAccountCards, getReliableFinalAccounts });
  await page.getByText('صافي الربح').first().waitFor();
  expect(await page.getByRole('row').allTextContents()).toEqual([
    'البيانمديندائنالمصدر',
    'الجانب المدين',
    '511 - رواتب وأجور200.000.00المحرك المحاسبي الموحد',
    'صافي الربح150.000.00نتيجة الأرباح والخسائر',
    'الجانب الدائن',
    'مجمل الربح من المتاجرة0.00350.00من حساب المتاجرة',
  ]);
  expect(await page.getByRole('group', { name: 'ملخص الأرباح والخسائر' }).textContent()).toBe(
    'مدين 350.00دائن 350.00صافي الربح 150.00',
  );
  expect(await page.locator('.commandbar').textContent()).toContain('العملة SYP');
  expect(await findAccessibilityFaults(page)).toEqual([]);
});

test('The balance sheet of a later period holds the profit of the months before it too', async () => {
  const { page } = await openPage(of('الميزانية'), { listAccountCards, getReliableFinalAccounts });
  await page.getByText('صافي الربح').waitFor();
  expect(await page.getByRole('group', { name: 'ملخص الميزانية' }).textContent()).toBe(
    'مدين 720.00دائن 720.00',
  );
});

test('Another policy is read at once; a failed refresh is told and leaves the statement in sight', async () => {
  const { page, requests, emit } = await openPage(of('المتاجرة'), {
    listAccountCards,
    getReliableFinalAccounts,
    refreshFinalAccountData: { ok: false, error: 'انقطع الاتصال بالخادم' },
  });
  const reads = () => requests.filter(({ name }) => name === 'getReliableFinalAccounts');
  await page.getByText('41 - مبيعات المعرض').waitFor();
  await page.getByRole('combobox', { name: 'سياسة تحديد سعر البضاعة' }).click();
  await page.getByRole('option', { name: 'الوارد أولاً الصادر أولاً' }).click();
  await expect.poll(() => reads().length).toBe(2);
  expect(reads()[1]!.argument).toMatchObject({ inventoryPricingPolicy: 'fifo', fromDate: '2026-04-01' });
  await emit('onAccountingDocumentsChanged', {
    documentType: 'journal-entry',
    database: 'x',
    action: 'create',
  });
  await expect.poll(() => reads().length).toBe(3);
  await page.getByRole('button', { name: 'تحديث' }).click();
  await page.getByRole('alertdialog').getByText('انقطع الاتصال بالخادم').waitFor();
  expect(await page.getByText('41 - مبيعات المعرض').count()).toBe(1);
  expect(reads()).toHaveLength(3);
});

test('Where the engine refuses, the window works the balance sheet out, and says why', async () => {
  const sum = (id: number, debit: number, credit: number) => ({
    ...{ accountId: id, account: '', currencyName: 'EUR', debit: debit / 2, credit: credit / 2 },
    ...{ baseDebit: debit, baseCredit: credit },
  });
  const list = { ok: true as const, count: 0 };
  const line = (item: string, quantity: number, cost: number) => ({ item, quantity, cost, price: cost });
  const invoice = {
    warehouseName: 'الرئيسي',
    invoiceDate: '2026-05-01',
    equivalentRate: 0.5,
    exchangeRate: 2,
  };
  const { page } = await openPage(of('الميزانية'), {
    listAccountCards: {
      ...listAccountCards,
      accounts: accounts.map((account, index) => ({ ...account, id: index + 1 })),
    },
    getReliableFinalAccounts: { ok: false, error: 'لا يوجد سعر صرف تاريخي للعملة EUR' },
    getActiveDatabase: { name: '', file: '', database: 'x', provider: '', currencyName: 'USD' },
    // Sold for 250 and bought for 100 in cash.
    getJournalEntries: (options) =>
      options && 'as' in options
        ? { ...list, entries: [], sums: [sum(1, 0, 250), sum(2, 100, 0), sum(5, 250, 100)] }
        : { ...list, entries: [{ sourceType: 'sales_invoice', sourceId: 1 }] as JournalEntry[] },
    getOpeningEntries: { ...list, entries: [], sums: [sum(5, 1000, 0), sum(6, 0, 1000)] },
    getBeginningInventory: {
      ...list,
      entries: [{ ...invoice, entryDate: '2026-01-01', rows: [line('شاي', 20, 5)] }] as never,
    },
    getPurchaseInvoices: { ...list, invoices: [] },
    getSalesInvoices: { ...list, invoices: [{ ...invoice, id: 1, rows: [line('شاي', 5, 25)] }] as never },
    getReturnPurchaseInvoices: { ...list, invoices: [] },
    getReturnSalesInvoices: { ...list, invoices: [] },
    // 20 at 5 euros came, and 5 of them went.
    getInventoryCostValuation: { ok: true, totalInventoryValue: (20 - 5) * 5 * 2 } as never,
  });
  await page.getByText('لا يوجد سعر صرف تاريخي للعملة EUR').waitFor();
  expect((await page.getByRole('row').allTextContents()).slice(1)).toEqual([
    'الأصول',
    '131 - الصندوق1,150.000.00أصل',
    '1241 - المخزون150.000.00محسوبة من حركة المخزون',
    'المطاليب وحقوق الملكية',
    '211 - رأس المال0.001,000.00مطاليب/حقوق',
    '21199 - مقابل بضاعة أول المدة0.00200.00محسوبة من حركة المخزون',
    'صافي الربح0.00100.00يرحل إلى حقوق الملكية',
  ]);
  expect(await page.locator('.commandbar').textContent()).toContain('العملة USD');
});
