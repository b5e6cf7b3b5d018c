/** What windows ask about journal entries, vouchers and opening entries. */

import type { DocumentListOptions, DocumentListResult } from './document-lists.ts';
import { withArgument, type AnswerOf, type BridgeResult } from './forms.ts';
import type { DeletedEntryTarget, JournalEntry, OpeningEntry } from './journal-records.ts';
import { deletes, saves } from './saved-documents.ts';

/** Entries move no stock. */
export type EntryListOptions = Pick<DocumentListOptions, 'force' | 'show'>;

/** For reports: no entry, but what the posted ones come to for each account. Empty days leave the period open. */
export interface AccountSumsOptions {
  as: 'sums';
  fromDate?: string;
  toDate?: string;
  /** Which one the report shows: payments then stand in the currency that they have paid. */
  currencyName?: string;
  force?: boolean;
}

/** What one account moved in one currency. Lines without a card are told apart by their text. */
export interface AccountSum {
  accountId: number | '';
  account: string;
  /** Empty for what counts in base currency alone: the realised exchange differences of a party. */
  currencyName: string;
  debit: number;
  credit: number;
  /** In base currency, each line at its own rate. */
  baseDebit: number;
  baseCredit: number;
}

type EntryListResult<Entry> = DocumentListResult<'entries', Entry> & { sums?: AccountSum[] };

const listsVouchers = withArgument<EntryListOptions | void, DocumentListResult<'entries', JournalEntry>>();
const listsEntries = <Entry>() =>
  withArgument<EntryListOptions | AccountSumsOptions | void, EntryListResult<Entry>>();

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

  /**
   * The whole journal: entries and vouchers of all types, and the postings of invoices, in the order of their creation.
   * `force` compares the postings with their invoices before.
   */
  getJournalEntries: listsEntries<JournalEntry>(),
  getPaymentVouchers: listsVouchers,
  getReceiptVouchers: listsVouchers,
  getDailyVouchers: listsVouchers,
  /** From the whole journal. The id wins over the number; null where nothing is found. */
  getJournalEntry: withArgument<
    { entryId?: string | number; entryNumber?: string },
    BridgeResult<{ entry: JournalEntry | null }>
  >(),

  saveOpeningEntry: saves<'opening-entry'>(),
  deleteOpeningEntry: deletes<'opening-entry'>(),
  getOpeningEntries: listsEntries<OpeningEntry>(),
};
