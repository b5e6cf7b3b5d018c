/** What lines of documents keep beside their own columns, as one JSON object each. Keys and their order are fixed. */
import type { InvoiceLineDetails } from '../contract/invoice-records.ts';
import type { VoucherLineDetails } from '../contract/journal-records.ts';

export const VOUCHER_LINE_DETAIL_KEYS = [
  'category',
  'lineDate',
  'taxPercent',
  'taxValue',
  'originalInvoiceDate',
  'originalInvoiceNumber',
  'documentaryCredit',
  'paymentLink',
] as const satisfies readonly (keyof VoucherLineDetails)[];

export const INVOICE_LINE_DETAIL_KEYS = [
  'giftQuantity',
  'warehouse',
  'warehouseId',
  'discountPercent',
  'discountValue',
  'additionPercent',
  'additionValue',
  'statement',
  'secondQuantity',
  'secondUnit',
  'thirdQuantity',
  'thirdUnit',
  'productionDate',
  'expiryDate',
  'costCenter',
  'costCenterId',
  'category',
  'length',
  'width',
  'height',
  'count',
  'remainingValuePercent',
  'remainingValue',
  'itemNet',
  'itemTaxNet',
  'barcode',
] as const satisfies readonly (keyof InvoiceLineDetails)[];

const serializes =
  <Key extends string>(keys: readonly Key[]) =>
  (line?: { readonly [Each in Key]?: unknown } | null): string =>
    JSON.stringify(Object.fromEntries(keys.map((key) => [key, line?.[key] ?? ''])));

export const serializeVoucherLineDetails = serializes(VOUCHER_LINE_DETAIL_KEYS);
export const serializeInvoiceLineDetails = serializes(INVOICE_LINE_DETAIL_KEYS);
