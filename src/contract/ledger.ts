/** What windows ask about the ledger of one account. */

import type { ShownLedgerRow } from '../shared/accounts/ledger-rows.ts';
import { withArgument, type BridgeResult } from './forms.ts';
import type { JournalEntry, OpeningEntry } from './journal-records.ts';

/** An account is named by its id, number or name; empty texts limit nothing. */
export interface LedgerRequest {
  fromDate?: string;
  toDate?: string;
  accountId?: string | number;
  accountNumber?: string;
  accountName?: string;
  /** Only entries that move this customer too. */
  customerId?: string | number;
  customerNumber?: string;
  customerName?: string;
  currencyName?: string;
  /** Also where all rows are in one other currency. */
  inBaseCurrency?: boolean;
  /** The account's own movements, also where others stand below it. */
  ownMovements?: boolean;
  /** Rows of invoices carry what these sold or bought. */
  showInvoiceDetails?: boolean;
  /** Instead of whole entries, finished rows or no more than the balance: 20,000 entries are 25 MB. */
  as?: 'rows' | 'balance';
}

export interface LedgerEntries {
  count: number;
  /** Entries and vouchers of all types, and the postings of invoices. */
  journalEntries: JournalEntry[];
  openingEntries: OpeningEntry[];
}

export interface LedgerRows {
  /** In place of rows: an account with others below it shows what these come to, unless one customer's movements are wanted. */
  hasAccountsBelow?: true;
  /** The newest first. */
  rows?: ShownLedgerRow[];
  /** Debit less credit of all rows. */
  balance?: number;
  /** What the amounts are in: the base currency where they come from several. */
  currencyName?: string;
}

const readsLedger = withArgument<
  LedgerRequest,
  BridgeResult<LedgerEntries & LedgerRows & { loading?: false }>
>();

export const ledgerRequests = {
  getLedgerEntries: readsLedger,
  /** The postings of invoices are looked through first. */
  refreshLedgerEntries: readsLedger,
};
