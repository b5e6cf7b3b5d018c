/** The sequences from which new documents get their numbers, and what stands before the digits. */
import { quoteSqlServerIdentifier as quote } from '../data/dialect/text.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import type { JournalVoucherType } from '../shared/documents/document-kinds.ts';

export interface NumberingTarget {
  /** Whose ids and numbers are looked at. */
  tableName: string;
  columnName: string;
  sequenceName: string;
  prefix: string;
  /** Longer numbers are not cut. */
  digits: number;
}

const target = (
  tableName: string,
  columnName: string,
  sequenceName: string,
  prefix: string,
  digits = 4,
): NumberingTarget => ({ tableName, columnName, sequenceName, prefix, digits });

export const JOURNAL_VOUCHER_PREFIXES = {
  journal: 'JE',
  payment: 'PV',
  receipt: 'RV',
  daily: 'DV',
} as const satisfies Record<JournalVoucherType, string>;

const voucher = (type: JournalVoucherType): NumberingTarget =>
  target('journal_entries', 'entry_number', `journal_${type}_number_seq`, JOURNAL_VOUCHER_PREFIXES[type]);

// prettier-ignore
export const DOCUMENT_NUMBERS = {
  'purchase-invoice': target('purchase_invoices', 'invoice_number', 'purchase_invoice_number_seq', 'PI'),
  'sales-invoice': target('sales_invoices', 'invoice_number', 'sales_invoice_number_seq', 'SI'),
  'return-purchase-invoice': target('return_purchase_invoices', 'invoice_number', 'return_purchase_invoice_number_seq', 'RPI'),
  'return-sales-invoice': target('return_sales_invoices', 'invoice_number', 'return_sales_invoice_number_seq', 'RSI'),
  'transfer-operation': target('transfer_operations', 'operation_number', 'transfer_operation_number_seq', 'TR'),
  'beginning-inventory': target('beginning_inventory_entries', 'entry_number', 'beginning_inventory_number_seq', 'BI'),
  'manufacturing-operation': target('manufacturing_operations', 'operation_number', 'manufacturing_operation_number_seq', 'MF'),
  'manufacturing-order': target('manufacturing_orders', 'order_number', 'manufacturing_order_number_seq', 'MO', 5),
  /** The entry that a manufacturing operation makes of itself. */
  'manufacturing-journal': target('journal_entries', 'entry_number', 'manufacturing_journal_number_seq', 'JE'),
  'opening-entry': target('opening_entries', 'entry_number', 'opening_entry_number_seq', 'OE'),
  journal: voucher('journal'),
  payment: voucher('payment'),
  receipt: voucher('receipt'),
  daily: voucher('daily'),
} as const satisfies Record<string, NumberingTarget>;

const createNumberSequence = (name: string): string =>
  `IF OBJECT_ID(N'dbo.${quote(name)}', N'SO') IS NULL
  CREATE SEQUENCE dbo.${quote(name)} AS BIGINT START WITH 1 INCREMENT BY 1;`;

/** With the tables: made in a save, a sequence would stay closed to every other desktop until the save ends. */
export const NUMBER_SEQUENCES_SQL = Object.values(DOCUMENT_NUMBERS)
  .map(({ sequenceName }) => createNumberSequence(sequenceName))
  .join('\n');

export const ensureNumberSequence = (client: SqlServerClient, name: string) =>
  client.query(createNumberSequence(name));
