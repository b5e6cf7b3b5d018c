/** The sequences from which new documents get their numbers, and what stands before the digits. */
import { quoteSqlServerIdentifier as quote } from '../data/dialect/text.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import {
  documentKinds,
  voucherTypes,
  type DocumentKind,
  type JournalVoucherType,
} from '../shared/documents/document-kinds.ts';
import { isDigitsOnly } from '../shared/lookup.ts';
import { cleanText, toLatinDigits } from '../shared/values.ts';

export interface NumberingTarget {
  /** Whose numbers are looked at. */
  tableName: string;
  columnName: string;
  sequenceName: string;
  prefix: string;
  /** Longer numbers are not cut. */
  digits: number;
}

type NumberedKind = Exclude<DocumentKind, 'journal-entry'>;

const documents = (
  kind: NumberedKind,
  columnName: string,
  sequenceName: string,
  digits = 4,
): NumberingTarget => {
  const { table: tableName, prefix } = documentKinds[kind];
  return { tableName, columnName, sequenceName, prefix, digits };
};

const entries = (sequenceName: string, prefix: string): NumberingTarget => ({
  tableName: 'journal_entries',
  columnName: 'entry_number',
  sequenceName,
  prefix,
  digits: 4,
});

const voucher = (type: JournalVoucherType): NumberingTarget =>
  entries(`journal_${type}_number_seq`, voucherTypes[type].prefix);

// prettier-ignore
export const DOCUMENT_NUMBERS = {
  'purchase-invoice': documents('purchase-invoice', 'invoice_number', 'purchase_invoice_number_seq'),
  'sales-invoice': documents('sales-invoice', 'invoice_number', 'sales_invoice_number_seq'),
  'return-purchase-invoice': documents('return-purchase-invoice', 'invoice_number', 'return_purchase_invoice_number_seq'),
  'return-sales-invoice': documents('return-sales-invoice', 'invoice_number', 'return_sales_invoice_number_seq'),
  'transfer-operation': documents('transfer-operation', 'operation_number', 'transfer_operation_number_seq'),
  'beginning-inventory': documents('beginning-inventory', 'entry_number', 'beginning_inventory_number_seq'),
  'manufacturing-operation': documents('manufacturing-operation', 'operation_number', 'manufacturing_operation_number_seq'),
  'manufacturing-order': documents('manufacturing-order', 'order_number', 'manufacturing_order_number_seq', 5),
  /** The entry that a manufacturing operation makes of itself. */
  'manufacturing-journal': entries('manufacturing_journal_number_seq', voucherTypes.journal.prefix),
  'opening-entry': documents('opening-entry', 'entry_number', 'opening_entry_number_seq'),
  journal: voucher('journal'),
  payment: voucher('payment'),
  receipt: voucher('receipt'),
  daily: voucher('daily'),
} as const satisfies Record<string, NumberingTarget>;

export const formatDocumentNumber = (
  { prefix, digits }: Pick<NumberingTarget, 'prefix' | 'digits'>,
  value: number | string,
): string => `${prefix}-${String(value).padStart(digits, '0')}`;

const LONGEST_DIGITS = 8;

/**
 * What a typed number can mean, the likeliest first: "5" and "SI-5" are SI-0005, and 5 in a file whose documents were numbered
 * anew. Any other text as it is.
 */
export function findMeantNumbers(target: NumberingTarget, typed: unknown): string[] {
  const text = toLatinDigits(cleanText(typed));
  const start = `${target.prefix}-`;
  const digits = text.toUpperCase().startsWith(start) ? text.slice(start.length) : text;
  if (!isDigitsOnly(digits)) return text ? [text] : [];
  const value = digits.replace(/^0+(?=\d)/, '');
  const lengths = Array.from({ length: LONGEST_DIGITS }, (_, index) => index + 1);
  const padded = lengths.map((length) => value.padStart(length, '0'));
  const numbers = [text, formatDocumentNumber(target, value), ...padded.map((one) => start + one), ...padded];
  return [...new Set(numbers)];
}

/** Without a cache: a server that loses its power loses the cached numbers, and documents would jump by fifty. */
const createNumberSequence = (name: string): string =>
  `IF OBJECT_ID(N'dbo.${quote(name)}', N'SO') IS NULL
  CREATE SEQUENCE dbo.${quote(name)} AS BIGINT START WITH 1 INCREMENT BY 1 NO CACHE;
ELSE IF EXISTS (SELECT 1 FROM sys.sequences WHERE object_id = OBJECT_ID(N'dbo.${quote(name)}') AND is_cached = 1)
  ALTER SEQUENCE dbo.${quote(name)} NO CACHE;`;

/** With the tables: made in a save, a sequence would stay closed to every other desktop until the save ends. */
export const NUMBER_SEQUENCES_SQL = Object.values(DOCUMENT_NUMBERS)
  .map(({ sequenceName }) => createNumberSequence(sequenceName))
  .join('\n');

export const ensureNumberSequence = (client: SqlServerClient, name: string) =>
  client.query(createNumberSequence(name));
