/** Entries of which a test names only what matters to it. */
import type { EntryLineForm, JournalEntryForm } from '../../contract/journal-records.ts';
import { replaceDocumentService } from '../../data/saving/document-services.ts';
import { saveSqlServerDocument } from '../../data/saving/save-path.ts';
import type { VoucherPropertyId } from '../../shared/documents/voucher-properties.ts';
import { snapshotVoucherPattern } from '../../shared/documents/pattern-snapshots.ts';
import { documentServices } from '../services.ts';

export function prepareEntries(): void {
  replaceDocumentService('journal-entry', documentServices['journal-entry']);
  replaceDocumentService('opening-entry', documentServices['opening-entry']);
}

export const debit = (account: string, amount: number | string, more: Partial<EntryLineForm> = {}) => ({
  account,
  debit: amount,
  credit: '',
  ...more,
});

export const credit = (account: string, amount: number | string, more: Partial<EntryLineForm> = {}) => ({
  account,
  debit: '',
  credit: amount,
  ...more,
});

export interface EntryOfTest extends Partial<JournalEntryForm> {
  properties?: VoucherPropertyId[];
}

export const entryForm = ({ properties = ['autoPostAccounts'], ...form }: EntryOfTest = {}) => ({
  entryDate: '2026-05-14',
  currencyName: 'USD',
  equivalentRate: '1',
  exchangeRate: '1',
  description: '',
  patternId: '',
  patternSnapshot: snapshotVoucherPattern({ invoiceProperties: properties }),
  rows: [debit('131', 100), credit('31', 100)],
  ...form,
});

export const saveEntry = (form?: EntryOfTest) => saveSqlServerDocument('journal-entry', entryForm(form));
