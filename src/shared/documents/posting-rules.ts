/** What the postings, settlements and final accounts of invoices have in common. */
import { toIsoDate } from '../dates.ts';
import { storedNumber } from '../numbers.ts';
import { cleanText, parseStoredJsonObject, round } from '../values.ts';
import { documentKinds, type DocumentKind } from './document-kinds.ts';

/** Amounts closer than this count as equal, and below it as zero. */
export const EPSILON = 0.0001;

type InvoiceKind = Extract<DocumentKind, `${string}invoice`>;
export type InvoiceSourceType = (typeof documentKinds)[InvoiceKind]['posting'];
export type Side = 'debit' | 'credit';

const invoiceKind = <Kind extends InvoiceKind>(
  kind: Kind,
  partyNameColumn: 'supplier_name' | 'customer_name',
  direction: 'payable' | 'receivable' | 'payable_credit' | 'receivable_credit',
  sourceSide: Side,
  sourceAccountNumber: string,
  sourceAccountName: string,
) => ({
  kind,
  tableName: documentKinds[kind].table,
  linesTable: documentKinds[kind].lines,
  sourceType: documentKinds[kind].posting,
  numberColumn: documentKinds[kind].numberColumn,
  dateColumn: documentKinds[kind].dateColumn,
  partyNameColumn,
  direction,
  sourceAccountNumber,
  sourceAccountName,
  sourceSide,
  taxAccountNumber: partyNameColumn === 'supplier_name' ? '125' : '231',
  taxAccountName: partyNameColumn === 'supplier_name' ? 'ضريبة مدخلات' : 'ضريبة مخرجات',
});

/** The four invoice kinds that are posted, in the order in which they are rebuilt. */
// prettier-ignore
export const DOCUMENTS = [
  invoiceKind('purchase-invoice', 'supplier_name', 'payable', 'debit', '31', 'المشتريات'),
  invoiceKind('sales-invoice', 'customer_name', 'receivable', 'credit', '41', 'المبيعات'),
  invoiceKind('return-purchase-invoice', 'supplier_name', 'payable_credit', 'credit', '32', 'مرتجع المشتريات'),
  invoiceKind('return-sales-invoice', 'customer_name', 'receivable_credit', 'debit', '42', 'مرتجع المبيعات'),
] as const;

export type PostedDocumentKind = (typeof DOCUMENTS)[number];

/** An account card, or an account that a document names and no card stands for (empty id). */
export interface LedgerAccount {
  id: string | number | null;
  accountId: string | number | null;
  accountNumber: string;
  accountName: string;
  partyType: string;
  finalAccountName: string;
  /** Of the card. */
  currencyName?: string;
}

export const standAloneAccount = (
  accountNumber: string,
  accountName: string,
  id: string | number | null = null,
): LedgerAccount => ({ id, accountId: id, accountNumber, accountName, partyType: '', finalAccountName: '' });

export interface AccountDirectory {
  byId: ReadonlyMap<string, LedgerAccount>;
  byNumber: ReadonlyMap<string, LedgerAccount>;
}

export function createAccountDirectory(accounts: readonly LedgerAccount[]): AccountDirectory {
  return {
    byId: new Map(accounts.map((account) => [String(account.id), account])),
    byNumber: new Map(
      accounts
        .filter(({ accountNumber }) => accountNumber)
        .map((account) => [account.accountNumber, account]),
    ),
  };
}

export const USUAL_CASH_ACCOUNT = '131';

/** The cash account of the company's settings, else the usual one. */
export function resolveCashAccount(accounts: AccountDirectory, setting: unknown): LedgerAccount {
  const stored = parseStoredJsonObject(setting);
  const number = cleanText(stored.accountNumber) || cleanText(stored.code);
  return (
    accounts.byId.get(cleanText(stored.accountId) || cleanText(stored.id)) ??
    accounts.byNumber.get(number) ??
    accounts.byNumber.get(USUAL_CASH_ACCOUNT) ??
    standAloneAccount(
      number || USUAL_CASH_ACCOUNT,
      cleanText(stored.accountName) || cleanText(stored.label) || 'الصندوق',
    )
  );
}

/** Drafts, quotations and closed documents count neither in the ledger nor in stock. */
export const isPosted = (documentStatus: unknown): boolean =>
  (cleanText(documentStatus) || 'posted') === 'posted';

/** What a party owes or has paid stays so when the document is closed. */
export const isBinding = (documentStatus: unknown): boolean =>
  isPosted(documentStatus) || cleanText(documentStatus) === 'closed';

/** Whether an invoice has an automatic entry: its pattern may make none. */
export const hasAutomaticPosting = (invoice: { journalMode: unknown; documentStatus: unknown }): boolean =>
  (cleanText(invoice.journalMode) || 'automatic') === 'automatic' && isPosted(invoice.documentStatus);

/** Whether a document moves stock: its pattern may leave the warehouses alone. */
export const movesStock = (document: { inventoryMode?: unknown; documentStatus?: unknown }): boolean =>
  ['', 'automatic', 'manual'].includes(cleanText(document.inventoryMode)) &&
  isPosted(document.documentStatus);

/** Lower-cased, without hamza on the alif and without blanks. */
export const normalizePaymentType = (value: unknown): string =>
  cleanText(value).toLowerCase().replace(/[أإآ]/g, 'ا').replace(/\s/g, '');

export function isCashPayment(paymentType: unknown): boolean {
  const type = normalizePaymentType(paymentType);
  return type === '' || type === 'cash' || type.includes('نقد');
}

/** Its debt would stand on an account that no balance sheet has. */
export const NOBODY_OWES =
  'الفاتورة الآجلة تحتاج إلى حساب زبون/مورد. اجعلها نقدية، أو استخدم نمطاً يظهر فيه الحساب.';

/** Year-month-day of a date as the database client or a document gives it. */
export function normalizeDate(value: unknown): string {
  const day = toIsoDate(value);
  if (!/^\d{4}-\d{2}-\d{2}$/.test(day)) throw new Error(`Invalid accounting date: ${String(value)}`);
  return day;
}

export interface AmountRow {
  debit?: unknown;
  credit?: unknown;
  baseDebit?: unknown;
  baseCredit?: unknown;
}

/** Sums of both sides, in base currency where a row has it. */
export function totals(rows: readonly AmountRow[]): { debit: number; credit: number } {
  const sums = { debit: 0, credit: 0 };
  for (const row of rows) {
    sums.debit = round(sums.debit + storedNumber(row.baseDebit ?? row.debit));
    sums.credit = round(sums.credit + storedNumber(row.baseCredit ?? row.credit));
  }
  return sums;
}

/** Of the digits of a number, the last ones are lost in sums: those of a year in pounds have thirteen before the point. */
const LOST_IN_SUMS = 1e-14;

/** Rounds first: 0.3 - 0.2 is a little less than 0.1, and such crumbs must not refuse an entry. */
export const isBalanced = (debit: number, credit: number): boolean =>
  Math.abs(round(debit - credit)) <= Math.max(EPSILON, Math.abs(debit) * LOST_IN_SUMS);

export function assertBalanced(
  rows: readonly AmountRow[],
  label = 'posting',
): { debit: number; credit: number } {
  const sums = totals(rows);
  if (!isBalanced(sums.debit, sums.credit)) {
    throw new Error(`${label} is not balanced: debit ${sums.debit}, credit ${sums.credit}`);
  }
  return sums;
}
