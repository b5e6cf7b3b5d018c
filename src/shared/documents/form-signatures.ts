/**
 * Texts that stand for a form's values. A window compares the present one with that of the record it loaded or saved,
 * and so knows whether something would be lost.
 */

import {
  INVOICE_OPTIONAL_COLUMNS,
  JOURNAL_GRID_COLUMNS,
  type OptionalColumnKey,
} from './document-vocabulary.ts';
import { cleanText } from '../values.ts';

type Values = Record<string, unknown>;

const texts = (values: object | null | undefined, fields: readonly string[]): Record<string, string> =>
  Object.fromEntries(
    fields.map((field) => [field, cleanText((values as Values | null | undefined)?.[field])]),
  );

/** Rows count from the moment one of the named fields is filled. */
function rowTexts(rows: unknown, fields: readonly string[], filledBy: readonly string[] = fields) {
  return (Array.isArray(rows) ? (rows as object[]) : [])
    .map((row) => texts(row, fields))
    .filter((row) => filledBy.some((field) => row[field] !== ''));
}

const optionalColumnKeys = Object.values(INVOICE_OPTIONAL_COLUMNS).map((column) => column.key);

/** What no material fills by itself: a line that has it was begun. */
export const typedBesideMaterial = [
  'giftQuantity',
  'statement',
  'discountPercent',
  'discountValue',
  'additionPercent',
  'additionValue',
] as const satisfies readonly OptionalColumnKey[];

const INVOICE_HEADER = [
  'sourceInvoiceId',
  'supplier',
  'currencyName',
  'requireCostCenter',
  'defaultCostCenterId',
  'equivalentRate',
  'exchangeRate',
  'paymentType',
  'cashAccount',
  'invoiceDate',
  'warehouseName',
  'address',
  'branch',
  'distributor',
  'seller',
  'costCenter',
  'documentStatus',
  'costCenterId',
  'paymentTerms',
  'dueDate',
  'electronicPaymentReference',
  'notes',
];

const ADJUSTMENT_ROW = [
  'account',
  'accountId',
  'discount',
  'discountPercent',
  'addition',
  'additionPercent',
  'statement',
  'currencyName',
  'equivalentRate',
  'exchangeRate',
  'category',
  'counterAccount',
  'counterAccountId',
];

export function invoiceFormSignature(form: object): string {
  const values = form as Values;
  const filledBy = ['item', 'unit', 'quantity', 'price', ...typedBesideMaterial];
  return JSON.stringify({
    ...texts(values, INVOICE_HEADER),
    requireCostCenter: Boolean(values.requireCostCenter),
    documentStatus: cleanText(values.documentStatus) || 'posted',
    rows: rowTexts(values.rows, ['sourceLineId', ...new Set([...filledBy, ...optionalColumnKeys])], filledBy),
    adjustmentRows: rowTexts(values.adjustmentRows, ADJUSTMENT_ROW),
  });
}

export const accountCardFormSignature = (form: object): string =>
  JSON.stringify({
    ...texts(form, [
      'accountNumber',
      'accountName',
      'parentAccountName',
      'finalAccountName',
      'currencyName',
      'defaultCostCenterId',
      'partyType',
      'renewalDate',
      'notes',
    ]),
    requireCostCenter: Boolean((form as Values).requireCostCenter),
  });

const JOURNAL_ROW = [
  'account',
  'counterAccount',
  'costCenterId',
  'costCenter',
  'currencyName',
  'equivalentRate',
  'exchangeRate',
  'description',
  'debit',
  'credit',
];
/** The grid shows currency and rate under names of its own; the rest are the line's details. */
const journalDetails = Object.keys(JOURNAL_GRID_COLUMNS).filter(
  (column) => column !== 'currency' && !JOURNAL_ROW.includes(column),
);

export const journalFormSignature = (form: object): string =>
  JSON.stringify({
    ...texts(form, [
      'entryDate',
      'currencyName',
      'equivalentRate',
      'exchangeRate',
      'description',
      'cashAccountName',
      'commercialPaper',
    ]),
    electronicSigned: Boolean((form as Values).electronicSigned),
    rows: rowTexts(
      (form as Values).rows,
      [...JOURNAL_ROW, ...journalDetails],
      ['account', 'counterAccount', 'costCenter', 'description', 'debit', 'credit'],
    ),
  });

export function inventoryDocumentFormSignature(form: object): string {
  const filledBy = ['item', 'unit', 'quantity', 'cost', 'total'];
  return JSON.stringify({
    ...texts(form, ['warehouseName', 'entryDate', 'currencyName', 'costCenter', 'notes']),
    documentStatus: cleanText((form as Values).documentStatus) || 'posted',
    rows: rowTexts((form as Values).rows, [...filledBy, ...optionalColumnKeys], filledBy),
  });
}
