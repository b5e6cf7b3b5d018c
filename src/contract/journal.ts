/** What windows ask about journal entries, vouchers and opening entries. */

import type { DocumentListOptions, DocumentListResult } from './document-lists.ts';
import { withArgument, type AnswerOf, type BridgeResult } from './forms.ts';
import type { DeletedEntryTarget, JournalEntry, OpeningEntry } from './journal-records.ts';
import { deletes, saves } from './saved-documents.ts';

/** Entries move no stock. */
export type EntryListOptions = Pick<DocumentListOptions, 'force' | 'show'>;

const listsEntries = <Entry>() =>
  withArgument<EntryListOptions | void, DocumentListResult<'entries', Entry>>();

const savesVoucher = saves<'journal-entry'>();
const deletesVoucher = withArgument<
  DeletedEntryTarget,
  AnswerOf<ReturnType<typeof deletes<'journal-entry'>>>
>();

export const journalRequests = {
  saveJournalEntry: savesVoucher,
  savePaymentVoucher: savesVoucher,
  saveReceiptVoucher: savesVoucher,
  saveDailyVoucher: savesVoucher,
  deleteJournalEntry: deletesVoucher,
  deletePaymentVoucher: deletesVoucher,
  deleteReceiptVoucher: deletesVoucher,
  deleteDailyVoucher: deletesVoucher,

  /** The whole journal: entries and vouchers of all types, and the postings of invoices, in the order of their creation. */
  getJournalEntries: listsEntries<JournalEntry>(),
  getPaymentVouchers: listsEntries<JournalEntry>(),
  getReceiptVouchers: listsEntries<JournalEntry>(),
  getDailyVouchers: listsEntries<JournalEntry>(),
  /** From the whole journal. The id wins over the number; null where nothing is found. */
  getJournalEntry: withArgument<
    { entryId?: string | number; entryNumber?: string },
    BridgeResult<{ entry: JournalEntry | null }>
  >(),

  saveOpeningEntry: saves<'opening-entry'>(),
  deleteOpeningEntry: deletes<'opening-entry'>(),
  getOpeningEntries: listsEntries<OpeningEntry>(),
};
