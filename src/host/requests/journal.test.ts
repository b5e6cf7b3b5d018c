import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import type { JournalEntryForm } from '../../contract/journal-records.ts';
import { registerDocumentServices } from '../../data/saving/document-services.ts';
import { session } from '../../data/session.ts';
import { credit, debit, entryForm } from '../../documents/testing/entries.ts';
import { services } from '../services.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { answerRequest } from './index.ts';

let company: TestCompany;
let host: TestDesktop;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  host = startTestDesktop();
  registerDocumentServices(services);
});
afterAll(async () => {
  host.main.close();
  await company.close();
});

const ask = (name: string, argument?: unknown) =>
  answerRequest(host.main, name, argument) as Promise<Record<string, unknown>>;

const payment: Partial<JournalEntryForm> = {
  cashAccountName: '131',
  rows: [debit('221', 5), credit('131', 5)],
};

test('the request decides the type of voucher, for saving, listing and deleting', async () => {
  const saved = await ask('savePaymentVoucher', entryForm({ ...payment, voucherType: 'receipt' }));
  const place = { entryNumber: 'PV-0001', count: 1, position: 1 };
  expect(saved).toMatchObject({ ok: true, queued: false, offline: false, ...place, entry: place });
  expect(await ask('getPaymentVouchers')).toMatchObject({ count: 1, entries: [{ entryNumber: 'PV-0001' }] });
  expect(await ask('getReceiptVouchers')).toEqual({ ok: true, count: 0, entries: [] });
  expect(await ask('getJournalEntry', { entryNumber: 'PV-0001' })).toMatchObject({
    ok: true,
    entry: { sourceLabel: 'سند دفع' },
  });

  const shown = { id: saved.id, entryNumber: 'PV-0001' };
  expect(await ask('deleteDailyVoucher', shown)).toMatchObject({ ok: false });
  expect(await ask('deletePaymentVoucher', shown)).toMatchObject({
    ok: true,
    entryNumber: 'PV-0001',
    count: 0,
  });
});

test('what a window can tell is told before anything is asked of the database', async () => {
  const rows = [debit('131', 100), credit('31', 99.99)];
  for (const [name, sent, error] of [
    ['saveJournalEntry', { rows: [debit('131', 5)] }, 'أدخل سطرين مكتملين على الأقل'],
    ['saveOpeningEntry', { rows }, 'القيد غير متوازن بالعملة الأساسية'],
    [
      'saveJournalEntry',
      { rows: [{ ...debit('131', 5), credit: 5 }, debit('31', 5)] },
      'لا يمكن أن يكون السطر مدينًا ودائنًا معًا',
    ],
  ] as const) {
    expect(await ask(name, entryForm(sent))).toEqual({ ok: false, error });
  }
  expect(await ask('getJournalEntry', {})).toEqual({ ok: true, entry: null });
});

test('without a company the lists are empty', async () => {
  const { activeDatabase } = session;
  session.activeDatabase = null;
  expect(await ask('getJournalEntries')).toMatchObject({ ok: false, count: 0, entries: [] });
  expect(await ask('getJournalEntry', { entryId: 1 })).toMatchObject({ ok: false, entry: null });
  session.activeDatabase = activeDatabase;
});
