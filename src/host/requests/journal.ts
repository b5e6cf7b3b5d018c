/** Journal entries, vouchers and opening entries. */
import { refreshActiveJournalPostings } from '../../accounting/refresh.ts';
import type { AccountSumsOptions, EntryListOptions, journalRequests } from '../../contract/journal.ts';
import type {
  DeletedEntryTarget,
  JournalEntryForm,
  OpeningEntryForm,
} from '../../contract/journal-records.ts';
import { flushBeforeReading } from '../../data/offline/flush.ts';
import { deleteSqlServerDocument, saveSqlServerDocument } from '../../data/saving/save-path.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { validateLocalJournalPayload } from '../../documents/journal/entry-rules.ts';
import {
  isAutomaticEntryId,
  normalizeJournalEntryDeleteTarget,
} from '../../documents/journal/journal-entry-source-policy.ts';
import {
  getJournalEntry,
  readJournal,
  readOpeningEntriesFromDatabase,
  readVouchers,
} from '../../documents/journal/read-entries.ts';
import type { JournalVoucherType } from '../../shared/documents/document-kinds.ts';
import { answer, deleteDocument, readRecord, report, type Handlers } from './handlers.ts';

const savesVoucher = (voucherType: JournalVoucherType, fallback: string) =>
  answer((form: JournalEntryForm) => {
    validateLocalJournalPayload(form);
    return saveSqlServerDocument('journal-entry', { ...form, voucherType });
  }, fallback);

const deletesVoucher = (voucherType: JournalVoucherType, fallback: string) =>
  answer((target: DeletedEntryTarget) => {
    const { rawId, entryNumber } = normalizeJournalEntryDeleteTarget(target);
    const known = typeof target === 'object' ? { updatedAt: target.updatedAt } : {};
    return deleteSqlServerDocument('journal-entry', rawId || entryNumber, { voucherType, ...known });
  }, fallback);

const listsEntries = <Options, Entry>(
  read: (databaseName: string, options?: Options) => Promise<{ count: number; entries: Entry[] }>,
  fallback: string,
) =>
  answer((options: Options | void) => read(requireActiveDatabaseName(), options ?? undefined), fallback, {
    count: 0,
    entries: [],
  });

const listsVouchers = (type: JournalVoucherType, fallback: string) =>
  listsEntries(
    (databaseName, options?: EntryListOptions) => readVouchers(databaseName, type, options),
    fallback,
  );

type JournalOptions = EntryListOptions | AccountSumsOptions | void;

const unreadJournal = 'تعذر قراءة القيود';

const readTypedEntry = listsEntries(async (databaseName, options?: EntryListOptions) => {
  await flushBeforeReading(false);
  return readJournal(databaseName, options);
}, unreadJournal);

const readBooks = report(
  (options: JournalOptions) => readJournal(requireActiveDatabaseName(), options ?? {}),
  unreadJournal,
  { count: 0, entries: [] },
  async (options) => {
    await flushBeforeReading(options?.force === true);
    if (options?.force) await refreshActiveJournalPostings();
  },
);

/** What people type opens whatever state the books are in. */
const isTypedHere = (options: JournalOptions): options is EntryListOptions =>
  options !== undefined && 'show' in options && !isAutomaticEntryId(options.show?.id);

export const journalHandlers: Handlers<typeof journalRequests> = {
  saveJournalEntry: savesVoucher('journal', 'تعذر حفظ القيد'),
  savePaymentVoucher: savesVoucher('payment', 'تعذر حفظ سند الدفع'),
  saveReceiptVoucher: savesVoucher('receipt', 'تعذر حفظ سند القبض'),
  saveDailyVoucher: savesVoucher('daily', 'تعذر حفظ سند اليومية'),
  deleteJournalEntry: deletesVoucher('journal', 'تعذر حذف القيد'),
  deletePaymentVoucher: deletesVoucher('payment', 'تعذر حذف سند الدفع'),
  deleteReceiptVoucher: deletesVoucher('receipt', 'تعذر حذف سند القبض'),
  deleteDailyVoucher: deletesVoucher('daily', 'تعذر حذف سند اليومية'),

  getJournalEntries: (options) => (isTypedHere(options) ? readTypedEntry(options) : readBooks(options)),
  getPaymentVouchers: listsVouchers('payment', 'تعذر قراءة سندات الدفع'),
  getReceiptVouchers: listsVouchers('receipt', 'تعذر قراءة سندات القبض'),
  getDailyVouchers: listsVouchers('daily', 'تعذر قراءة سندات اليومية'),
  getJournalEntry: readRecord('entry', getJournalEntry, 'تعذر قراءة القيد'),

  saveOpeningEntry: answer((form: OpeningEntryForm) => {
    validateLocalJournalPayload(form);
    return saveSqlServerDocument('opening-entry', form);
  }, 'تعذر حفظ القيد الافتتاحي'),
  deleteOpeningEntry: deleteDocument('opening-entry', 'تعذر حذف القيد الافتتاحي'),
  getOpeningEntries: listsEntries(readOpeningEntriesFromDatabase, 'تعذر قراءة القيود الافتتاحية'),
};
