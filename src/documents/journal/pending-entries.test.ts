import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import type { LedgerRequest } from '../../contract/ledger.ts';
import {
  queueOfflineDocumentDelete,
  queueOfflineDocumentSave,
} from '../../data/offline/optimistic-documents.ts';
import { readOfflineOutbox, writeOfflineOutbox } from '../../local/outbox.ts';
import { getEmptyOfflineOutbox, type OfflineOutboxOperation } from '../../local/outbox-records.ts';
import { syncSettings } from '../../local/sync-settings.ts';
import { invoiceForm, line, prepareInvoices, saveInvoiceOf } from '../testing/invoices.ts';
import { createOptimisticInvoiceJournalEntry, mergePendingInvoiceJournalEntries } from './pending-entries.ts';
import { getJournalEntry, readJournal } from './read-entries.ts';
import { readLedgerEntriesFromDatabase } from './read-ledger.ts';

let company: TestCompany;
let customerId: string;
let kept: number;
let changed: number;
let deleted: number;

beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  const [customer] = await company.query("SELECT id FROM dbo.account_cards WHERE account_number = N'121900'");
  customerId = String(customer?.id);
  await saveInvoiceOf('purchase-invoice', { supplier: 'شركة الغذاء', rows: [line('شاي', 100, 1)] });
  const sell = async (price: number) =>
    Number((await saveInvoiceOf('sales-invoice', { rows: [line('شاي', 10, price)] })).id);
  [kept, changed, deleted] = [await sell(1), await sell(2), await sell(3)];
});
afterAll(() => company.close());

beforeEach(() => {
  queueOfflineDocumentSave('sales-invoice', { ...invoiceForm({ rows: [line('شاي', 10, 5)] }), id: changed });
  queueOfflineDocumentDelete('sales-invoice', deleted);
  queueOfflineDocumentSave('sales-invoice', invoiceForm({ rows: [line('شاي', 10, 7)], paymentType: 'نقدي' }));
  Object.assign(syncSettings, { CLOUD_SYNC_ENABLED: true, SQL_SERVER_DIRECT_WRITES: false });
});
afterEach(() => {
  Object.assign(syncSettings, { CLOUD_SYNC_ENABLED: false, SQL_SERVER_DIRECT_WRITES: true });
  writeOfflineOutbox(getEmptyOfflineOutbox());
});

const idOf = (invoice: number | string) => `auto:sales_invoice:${invoice}`;
const readSales = async () =>
  (await readJournal(company.databaseName)).entries
    .filter(({ sourceType }) => sourceType === 'sales_invoice')
    .map(({ id, syncState, rows }) => [id, syncState, Number(rows[0]?.credit)]);
const markAll = (status: OfflineOutboxOperation['status']) => {
  const outbox = readOfflineOutbox();
  for (const operation of outbox.operations) operation.status = status;
  writeOfflineOutbox(outbox);
};

test('what older releases left in the outbox changes no book', async () => {
  Object.assign(syncSettings, { CLOUD_SYNC_ENABLED: false, SQL_SERVER_DIRECT_WRITES: true });
  const { entries } = await readJournal(company.databaseName);
  expect(await readSales()).toEqual([
    [idOf(kept), undefined, 10 * 1],
    [idOf(changed), undefined, 10 * 2],
    [idOf(deleted), undefined, 10 * 3],
  ]);
  expect(mergePendingInvoiceJournalEntries(company.databaseName, entries)).toBe(entries);
});

test('waiting invoices stand in the journal in place of the stored ones, until they are refused', async () => {
  const created = readOfflineOutbox().operations.at(-1)!.localId;
  const merged = [
    [idOf(kept), undefined, 10 * 1],
    [idOf(changed), 'pending', 10 * 5],
    [idOf(created), 'pending', 10 * 7],
  ];
  expect(await readSales()).toEqual(merged);
  const { entries } = await readJournal(company.databaseName);
  const again = mergePendingInvoiceJournalEntries(company.databaseName, entries);
  expect(again.map(({ id }) => id)).toEqual(entries.map(({ id }) => id));

  expect(await getJournalEntry(company.databaseName, { entryId: idOf(created) })).toMatchObject({
    entryNumber: `LOCAL-SI-${created.slice(-6).toUpperCase()}`,
    rows: [
      { account: '41 - المبيعات', debit: '', credit: '70' },
      { account: '131 - الصندوق', debit: '70', credit: '' },
    ],
  });
  expect(await getJournalEntry(company.databaseName, { entryId: idOf(deleted) })).toBeNull();
  expect(await readJournal(company.databaseName, { show: { position: 4 } })).toMatchObject({
    ...{ count: 4, position: 4 },
    entries: [{ id: idOf(created) }],
  });

  markAll('conflict');
  expect(await readSales()).toEqual(merged.map(([id, state, amount]) => [id, state && 'conflict', amount]));
  markAll('failed');
  expect(await readSales()).toHaveLength(3);
});

test('a ledger, its balance and the sums of accounts count them once', async () => {
  const customer = { accountId: customerId, accountNumber: '121900', accountName: 'سامر' };
  const read = (more: Partial<LedgerRequest>) =>
    readLedgerEntriesFromDatabase(company.databaseName, { ...customer, ...more });
  const { rows = [] } = await read({ as: 'rows', showInvoiceDetails: true });
  expect(rows.map(({ entryId, debit, balance }) => [entryId, debit, balance])).toEqual([
    [idOf(changed), 10 * 5, 10 * 1 + 10 * 5],
    [idOf(kept), 10 * 1, 10 * 1],
  ]);
  expect(await read({ as: 'balance' })).toMatchObject({ balance: 10 * 1 + 10 * 5 });
  expect(await read({ as: 'balance', toDate: '2026-05-13' })).toMatchObject({ balance: 0 });
  const read41 = (accountName: string) =>
    readLedgerEntriesFromDatabase(company.databaseName, { accountName, as: 'balance' });
  expect(await read41('المبيعات')).toMatchObject({ balance: -(10 * 1 + 10 * 5 + 10 * 7) });
  expect(await read41('مبيعات')).toMatchObject({ balance: 0 });
  const { sums = [] } = await readJournal(company.databaseName, { as: 'sums' });
  const sales = sums.filter(({ account }) => account.startsWith('41'));
  expect(sales.reduce((sum, { baseCredit }) => sum + baseCredit, 0)).toBe(10 * 1 + 10 * 5 + 10 * 7);
});

test('an entry needs an invoice that comes to something, and counts at the rate of its invoice', () => {
  const record = {
    id: 7,
    supplier: 'شركة الغذاء',
    paymentType: 'آجل',
    currencyName: 'TRY',
    equivalentRate: 40,
  };
  const entry = (quantity: string) =>
    createOptimisticInvoiceJournalEntry('purchase-invoice', {
      ...record,
      rows: [{ quantity, price: '1.25' }],
    });
  expect(entry('1,200')).toMatchObject({
    ...{ id: 'auto:purchase_invoice:7', currencyName: 'TRY', exchangeRate: (1 / 40).toFixed(10) },
    rows: [
      { account: '31 - المشتريات', debit: '1500' },
      { account: 'شركة الغذاء', credit: '1500' },
    ],
  });
  expect(entry('-2')).toBeNull();
  expect(createOptimisticInvoiceJournalEntry('transfer-operation', record)).toBeNull();
});
