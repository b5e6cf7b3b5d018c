/** The ways from one report to the next, and to the document behind a row. */

import type { LedgerRequest } from '../../../contract/ledger.ts';
import { documentKinds } from '../../../shared/documents/document-kinds.ts';
import { LEDGER_SOURCE_TYPES } from '../../../shared/documents/document-vocabulary.ts';
import { bridge } from '../../bridge.ts';

export const allLedgerSources = LEDGER_SOURCE_TYPES.map(({ id }) => id);

interface AccountNames {
  accountId?: string | number;
  accountNumber: string;
  accountName: string;
}

export function openLedger(
  { accountId = '', accountNumber, accountName }: AccountNames,
  request: Omit<LedgerRequest, 'as'> & { showInvoiceDetails?: boolean } = {},
): Promise<void> | undefined {
  return bridge().openLedgerPreviewWindow?.({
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

/** Rows without a number have none to open, such as what came before the period. */
export const hasDocument = (number: string): boolean => !['', '-'].includes(number.trim());

export function openSourceDocument({ sourceId, id, number }: SourceDocument): void {
  if (!hasDocument(number)) return;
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

/** The entry that the books made of an invoice: movements of stock and profits lead to it. */
export const openInvoiceEntry = (posting: string, { id, number }: Omit<SourceDocument, 'sourceId'>): void => {
  if (!id && !number) return;
  void bridge().openJournalEntryWindow?.({
    ...(id && { entryId: `auto:${posting}:${id}` }),
    ...(number && { entryNumber: number }),
  });
};

export function openStockDocument({ sourceId, id, number }: SourceDocument): void {
  if (!hasDocument(number)) return;
  const document = { ...(id && { documentId: id }), documentNumber: number };
  const open: Partial<Record<string, () => unknown>> = {
    purchases: () => openInvoiceEntry(documentKinds['purchase-invoice'].posting, { id, number }),
    sales: () => openInvoiceEntry(documentKinds['sales-invoice'].posting, { id, number }),
    'purchase-returns': () =>
      openInvoiceEntry(documentKinds['return-purchase-invoice'].posting, { id, number }),
    'sales-returns': () => openInvoiceEntry(documentKinds['return-sales-invoice'].posting, { id, number }),
    'beginning-inventory': () => bridge().openBeginningInventoryWindow?.(document),
    'transfer-out': () => bridge().openTransferOperationWindow?.(document),
    'transfer-in': () => bridge().openTransferOperationWindow?.(document),
    'manufacturing-input': () => bridge().openManufacturingOperationWindow?.(document),
    'manufacturing-output': () => bridge().openManufacturingOperationWindow?.(document),
  };
  void open[sourceId]?.();
}
