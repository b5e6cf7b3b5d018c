import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import type { LedgerRequest } from '../../contract/ledger.ts';
import { saveSqlServerDocument } from '../../data/saving/save-path.ts';
import { saveCurrency } from '../../masters/testing/cards.ts';
import { buildLedgerJournalRows, withRunningBalance } from '../../shared/accounts/ledger-rows.ts';
import { credit, debit, entryForm, prepareEntries, saveEntry } from '../testing/entries.ts';
import { readLedgerEntriesFromDatabase } from './read-ledger.ts';

let company: TestCompany;
const ids: Record<string, string> = {};

const euro = { currencyName: 'EUR', equivalentRate: '0.8', exchangeRate: '1.25' };

beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  prepareEntries();
  await saveCurrency({ currencyName: 'EUR', rate: '0.8' });
  await company.query(`INSERT INTO dbo.account_cards (account_number, account_name, party_type, currency_name)
VALUES (N'1219001', N'سامر', N'customer', N''), (N'1219002', N'ليلى', N'customer', N''), (N'1321', N'بنك [أ]_1%', N'', N''),
  (N'1322', N'بنك أ', N'', N'EUR')`);
  for (const row of await company.query('SELECT id, account_number FROM dbo.account_cards'))
    ids[String(row.account_number)] = String(row.id);

  await saveSqlServerDocument(
    'opening-entry',
    entryForm({ entryDate: '2026-01-01', rows: [debit('131', 1000), credit('211', 1000)] }),
  );
  await saveEntry({
    entryDate: '2026-02-01',
    rows: [debit('131', 40, { description: 'من سامر' }), credit('1219001', 40)],
  });
  await saveEntry({ entryDate: '2026-02-01', rows: [debit('131', 30), credit('1219002', 30)] });
  await saveEntry({
    voucherType: 'payment',
    entryDate: '2026-02-02',
    description: 'إلى البنك',
    cashAccountName: '131',
    rows: [debit('1321', 25), credit('131', 25)],
  });
  await saveEntry({
    entryDate: '2026-03-01',
    ...euro,
    rows: [debit('1322', 8, euro), credit('131', 8, euro)],
  });
  // As older programs left them: a label, and no card behind it.
  await company.query('UPDATE dbo.journal_entry_lines SET account_id = NULL WHERE account_id = $1', [
    ids['1321'],
  ]);
});

afterAll(() => company.close());

const read = (request: LedgerRequest) => readLedgerEntriesFromDatabase(company.databaseName, request);

test('A ledger has the newest row first, with the balance after it, and says how to open each entry', async () => {
  const { rows, currencyName } = await read({ accountId: ids['131'], toDate: '2026-02-28', as: 'rows' });
  expect(currencyName).toBe('USD');
  expect(rows).toMatchObject([
    {
      sourceId: 'payment-voucher',
      entryId: 'auto:payment_voucher:3',
      statement: 'إلى البنك',
      credit: 25,
      balance: 1000 + 40 + 30 - 25,
    },
    { sourceId: 'journal-voucher', entryId: '2', otherSide: '1219002 - ليلى', balance: 1000 + 40 + 30 },
    { sourceId: 'journal-voucher', entryId: '1', statement: 'من سامر', debit: 40, balance: 1000 + 40 },
    { sourceId: 'opening-entry', entryId: '1', debit: 1000, balance: 1000 },
  ]);
});

test('An account with others below it has no rows to show, unless one customer is asked for', async () => {
  const parent = { accountNumber: '132', as: 'rows' } as const;
  expect(await read(parent)).toMatchObject({ hasAccountsBelow: true });
  expect(await read({ ...parent, customerId: ids['1219001'] })).toMatchObject({ rows: [] });
});

test('Finished rows say what whole entries say', async () => {
  const request = { accountId: ids['131'], toDate: '2026-02-28' };
  const { journalEntries, openingEntries } = await read(request);
  const fromEntries = withRunningBalance([
    ...buildLedgerJournalRows(openingEntries, request, { label: '', sourceId: 'opening-entry' }),
    ...buildLedgerJournalRows(journalEntries, request, { label: '', sourceId: 'journal-voucher' }),
  ]);
  const { rows } = await read({ ...request, as: 'rows' });
  const shown = (row: (typeof fromEntries)[number] | NonNullable<typeof rows>[number]) => {
    const { date, voucher, entryId, sourceId, statement, debit, credit, balance } = row;
    return { date, voucher, entryId, sourceId, statement, debit, credit, balance };
  };
  expect(rows).toHaveLength(4);
  expect(rows?.map(shown)).toEqual(fromEntries.map(shown));
});

test('Amounts of several currencies are summed up in the base currency, each at its own rate', async () => {
  const cash = { accountId: ids['131'], fromDate: '2026-02-02' };
  expect(await read({ ...cash, as: 'balance' })).toMatchObject({
    currencyName: 'USD',
    balance: -25 - 8 * 1.25,
  });
  const { rows } = await read({ ...cash, as: 'rows' });
  expect(rows).toMatchObject([{ credit: 8 * 1.25, balance: -25 - 8 * 1.25 }, { credit: 25 }]);
  expect(await read({ ...cash, currencyName: 'EUR', as: 'balance' })).toMatchObject({
    currencyName: 'EUR',
    balance: -8,
  });
  // An account in euros shows them, unless what stands beside its rows is in base currency.
  for (const as of ['rows', 'balance'] as const) {
    const amounts = async (inBaseCurrency: boolean) => {
      const { rows, balance, currencyName } = await read({ accountId: ids['1322'], inBaseCurrency, as });
      return [currencyName, balance ?? rows?.[0]?.balance];
    };
    expect([await amounts(false), await amounts(true)]).toEqual([
      ['EUR', 8],
      ['USD', 8 * 1.25],
    ]);
  }
});

test('An account with others below it comes to what these come to, unless its own movements are wanted', async () => {
  const customers = { accountNumber: '121', toDate: '2026-12-31' };
  expect(await read({ ...customers, as: 'rows' })).toMatchObject({ hasAccountsBelow: true });
  expect(await read({ ...customers, as: 'balance' })).toMatchObject({
    currencyName: 'USD',
    balance: -40 - 30,
  });
  expect(await read({ accountId: ids['121'], as: 'balance' })).toMatchObject({ balance: -40 - 30 });
  const own = { ...customers, ownMovements: true };
  expect(await read({ ...own, as: 'balance' })).toMatchObject({ balance: 0 });
  expect(await read({ ...own, as: 'rows' })).toMatchObject({ rows: [] });
});

test.each<{ name: string; request: LedgerRequest; days: string[] }>([
  {
    name: 'a customer: only the entries that move both',
    request: { accountId: '131', customerId: '1219001' },
    days: ['2026-02-01'],
  },
  { name: 'a number without an id', request: { accountNumber: ' 1321 ' }, days: ['2026-02-02'] },
  { name: 'signs of a pattern in a name', request: { accountName: 'بنك [أ]_1%' }, days: ['2026-02-02'] },
  {
    name: 'a card that only unlinked lines name',
    request: { accountId: '1321', accountNumber: '1321' },
    days: ['2026-02-02'],
  },
  {
    name: 'an id: no line of another card, whatever its text',
    request: { accountId: '1322', accountName: 'الصندوق' },
    days: ['2026-03-01'],
  },
  { name: 'a number that others begin with', request: { accountNumber: '132' }, days: [] },
  { name: 'nobody', request: { fromDate: '2026-01-01' }, days: [] },
])('Whole entries and rows for $name', async ({ request, days }) => {
  const { accountId, customerId } = request;
  const named = {
    ...request,
    accountId: accountId && ids[accountId],
    customerId: customerId && ids[customerId],
  };
  const { journalEntries, openingEntries, count } = await read(named);
  expect(journalEntries.map(({ entryDate, rows }) => [entryDate, rows.length])).toEqual(
    days.map((day) => [day, 2]),
  );
  expect(count).toBe(journalEntries.length + openingEntries.length);
  const { rows = [] } = await read({ ...named, as: 'rows' });
  expect(rows.map(({ date }) => date)).toEqual(days);
});

test('An invoice carries what it sold, once, where that is asked for', async () => {
  await company.query(
    `INSERT INTO dbo.accounting_auto_postings (source_type, source_id, source_number, posting_date, currency_name, base_currency_name, exchange_rate)
VALUES (N'sales_invoice', 1, N'SI-1', '2026-04-01', N'USD', N'USD', 1);
INSERT INTO dbo.accounting_auto_posting_lines (posting_id, line_no, account_id, foreign_debit, base_debit)
SELECT id, 1, $1, 60, 60 FROM dbo.accounting_auto_postings UNION ALL SELECT id, 2, $1, 5, 5 FROM dbo.accounting_auto_postings`,
    [ids['1219001']],
  );
  await company.query(`INSERT INTO dbo.sales_invoices (invoice_number, invoice_date, currency_name, payment_type, discount_total, tax_total)
VALUES (N'SI-1', '2026-04-01', N'USD', N'آجل', 7, 5);
INSERT INTO dbo.sales_invoice_lines (invoice_id, line_no, item_name, unit_name, quantity, price, discount_amount, line_total)
SELECT id, 1, N'زيت', N'كرتونة', 12, 5, 2, 12 * 5 - 2 - 7 + 5 FROM dbo.sales_invoices`);
  const request = { accountId: ids['1219001'], fromDate: '2026-04-01', as: 'rows' } as const;
  const { rows } = await read({ ...request, showInvoiceDetails: true });
  const sold = { item: 'زيت', unit: 'كرتونة', quantity: 12, price: 5, discount: 2, addition: 0 };
  const invoice = {
    ...{ currencyName: 'USD', discount: 7, addition: 0, tax: 5 },
    lines: [{ ...sold, total: 12 * 5 - 2 }],
  };
  expect(rows?.map((row) => [row.debit, row.invoice])).toEqual([
    [5, invoice],
    [60, undefined],
  ]);
  expect((await read(request)).rows?.[0]).not.toHaveProperty('invoice');
});
