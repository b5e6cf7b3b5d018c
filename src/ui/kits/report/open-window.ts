/** The ways from one report to the next, and to the document behind a row. */

import type { LedgerRequest } from '../../../contract/ledger.ts';
import { todayIsoDate } from '../../../shared/dates.ts';
import { LEDGER_SOURCE_TYPES } from '../../../shared/documents/document-vocabulary.ts';
import { bridge } from '../../bridge.ts';

export const allLedgerSources = LEDGER_SOURCE_TYPES.map(({ id }) => id);

interface AccountNames {
  accountId?: string | number;
  accountNumber: string;
  accountName: string;
}

/** Of this year up to today, unless the request names a period. */
export function openLedger(
  { accountId = '', accountNumber, accountName }: AccountNames,
  request: Omit<LedgerRequest, 'as'> & { showInvoiceDetails?: boolean } = {},
): Promise<void> | undefined {
  const today = todayIsoDate();
  return bridge().openLedgerPreviewWindow?.({
    ...{ fromDate: `${today.slice(0, 4)}-01-01`, toDate: today },
    ...request,
    ...{ accountId, accountNumber, accountName },
    sources: allLedgerSources,
  });
}

interface SourceDocument {
  /** One of the kinds that reports tell apart. */
  sourceId: string;
  id: string;
  number: string;
}

/** A row without a number has no document to open. */
export function openSourceDocument({ sourceId, id, number }: SourceDocument): void {
  if (number.trim() === '' || number === '-') return;
  const entry = { entryId: id, entryNumber: number };
  const invoice = { invoiceNumber: number };
  const open: Partial<Record<string, () => unknown>> = {
    'journal-voucher': () => bridge().openJournalEntryWindow?.(entry),
    'opening-entry': () => bridge().openJournalEntryWindow?.({ ...entry, entryId: id && `opening:${id}` }),
    'payment-voucher': () => bridge().openPaymentVoucherWindow?.(entry),
    'receipt-voucher': () => bridge().openReceiptVoucherWindow?.(entry),
    'daily-voucher': () => bridge().openDailyVoucherWindow?.(entry),
    sales: () => bridge().openSalesInvoiceWindow?.(invoice),
    'purchase-returns': () => bridge().openReturnPurchaseInvoiceWindow?.(invoice),
    'sales-returns': () => bridge().openReturnSalesInvoiceWindow?.(invoice),
  };
  void (open[sourceId] ?? (() => bridge().openPurchaseInvoiceWindow?.(invoice)))();
}
