/** Journal entries, vouchers and opening entries, as windows and host exchange them. */

import type { JournalVoucherType } from '../shared/documents/document-kinds.ts';
import type { VoucherPatternSnapshot } from '../shared/documents/pattern-snapshots.ts';
import type { Stamped } from './records.ts';

/** Columns of the voucher grid that only inform: the host keeps them as typed. */
export interface VoucherLineDetails {
  category: string;
  lineDate: string;
  taxPercent: string;
  taxValue: string;
  originalInvoiceDate: string;
  originalInvoiceNumber: string;
  documentaryCredit: string;
  paymentLink: string;
}

/** What was typed for a line before it was converted: 100,000 pounds, not 6.8966 dollars, and the account's own rates. */
export interface EnteredAmount {
  amount: string;
  equivalentRate: string;
  exchangeRate: string;
}

/** The host keeps them as sent. */
export interface VoucherHeaderDetails {
  electronicSigned?: boolean;
  commercialPaper?: string;
  /** One for each line, where a payment or receipt has accounts in other currencies. */
  entered?: readonly EnteredAmount[];
}

/** As sent. Accounts are named by label, number or name; without an account or an amount the line counts for nothing. */
export interface EntryLineForm extends Partial<VoucherLineDetails> {
  account: string;
  /** Beside the text that names the account, as it was when that was found. */
  accountId?: string | number;
  counterAccount?: string;
  counterAccountId?: string | number;
  costCenterId?: string | number;
  costCenter?: string;
  /** Without one, the entry's. */
  currencyName?: string;
  equivalentRate?: string | number;
  exchangeRate?: string | number;
  description?: string;
  /** In the line's currency. */
  debit: string | number;
  credit: string | number;
}

export interface EntryLine extends Partial<VoucherLineDetails> {
  /** 1 to n within the entry. */
  id: number;
  account: string;
  accountId: number | '';
  counterAccount: string;
  counterAccountId: number | '';
  costCenterId: number | '';
  costCenter: string;
  currencyName: string;
  /** With 10 decimals. */
  equivalentRate: string;
  exchangeRate: string;
  description: string;
  /** Texts of the numbers; 0 is the empty text. */
  debit: string;
  credit: string;
}

export interface OpeningEntryForm {
  /** Missing for a new entry. */
  id?: string | number | null;
  entryNumber?: string;
  /** Year-month-day; empty for today. */
  entryDate: string;
  currencyName: string;
  equivalentRate: string | number;
  exchangeRate: string | number;
  description: string;
  patternId?: string;
  patternSnapshot?: VoucherPatternSnapshot | null;
  headerDetails?: VoucherHeaderDetails;
  rows: readonly EntryLineForm[];
}

export interface JournalEntryForm extends OpeningEntryForm {
  /** The request decides it. */
  voucherType?: JournalVoucherType;
  /** Payments and receipts need one. */
  cashAccountName?: string;
  cashAccountId?: string | number;
  /** Of a record that was read: entries that other documents have made can't be saved. */
  isAutomatic?: boolean;
  sourceType?: string;
  sourceId?: string | number;
}

export type PostingStatus = 'posted' | 'draft';

interface EntryFields extends Stamped {
  entryNumber: string;
  entryDate: string;
  currencyName: string;
  /** With 10 decimals. */
  equivalentRate: string;
  exchangeRate: string;
  description: string;
  createdAt: string;
  /** The row's own id. */
  databaseSequence: number;
  rows: EntryLine[];
}

interface PatternFields {
  patternId: string;
  patternSnapshot: Partial<VoucherPatternSnapshot>;
  headerDetails: VoucherHeaderDetails;
  postingStatus: PostingStatus;
}

export interface OpeningEntry extends EntryFields, PatternFields {
  id: number;
}

/** Postings of invoices stand in the journal too, without the fields of a pattern. */
export interface JournalEntry extends EntryFields, Partial<PatternFields> {
  /** Of entries that can only be read: "auto:sales_invoice:7". */
  id: number | string;
  voucherType?: JournalVoucherType;
  cashAccountName: string;
  cashAccountId: number | '';
  /** Made by another document, and changed there. */
  isAutomatic: boolean;
  sourceType: string;
  /** A text for documents that the server doesn't know yet. */
  sourceId: number | string;
  sourceNumber: string;
  sourceLabel: string;
  /** Of what an invoice will make that waits on this desktop for the server. */
  syncState?: 'pending' | 'conflict';
}

export interface SavedEntry {
  id: number;
  entryNumber: string;
  /** Entries of the kind or type of voucher, and this one's place among them. */
  count: number;
  position: number;
}

export interface DeletedEntry {
  entryNumber: string;
  count: number;
}

/** An id, the number that people see, or a record with both. */
export type DeletedEntryTarget =
  number | string | ({ id: number | string; entryNumber?: string } & Partial<Stamped>);
