/** What the program saves and deletes as one piece, and what differs between the kinds on the way. */
import type { DocumentKind, WindowDocumentKind } from '../../contract/records.ts';
import { cleanText } from '../../shared/values.ts';

interface KindTraits {
  table: string;
  /** Changes the stock. */
  stock?: true;
  /** Under this key an answer carries the record. */
  responseKey: string;
  /** The record's number, or what else people know it by. */
  numberKey: string;
  /** A new record keeps the number that the user typed; otherwise the service gives one. */
  preserveNumberOnCreate?: true;
  label: string;
}

// prettier-ignore
const kinds: Readonly<Record<DocumentKind, KindTraits>> = {
  'purchase-invoice': { table: 'purchase_invoices', stock: true, responseKey: 'invoice', numberKey: 'invoiceNumber', label: 'فاتورة شراء' },
  'sales-invoice': { table: 'sales_invoices', stock: true, responseKey: 'invoice', numberKey: 'invoiceNumber', label: 'فاتورة مبيعات' },
  'return-purchase-invoice': { table: 'return_purchase_invoices', stock: true, responseKey: 'invoice', numberKey: 'invoiceNumber', label: 'مردود شراء' },
  'return-sales-invoice': { table: 'return_sales_invoices', stock: true, responseKey: 'invoice', numberKey: 'invoiceNumber', label: 'مردود مبيعات' },
  'transfer-operation': { table: 'transfer_operations', stock: true, responseKey: 'operation', numberKey: 'operationNumber', label: 'عملية مناقلة' },
  'beginning-inventory': { table: 'beginning_inventory_entries', stock: true, responseKey: 'entry', numberKey: 'entryNumber', label: 'بضاعة أول مدة' },
  'manufacturing-operation': { table: 'manufacturing_operations', stock: true, responseKey: 'operation', numberKey: 'operationNumber', label: 'عملية تصنيع' },
  'manufacturing-bom': { table: 'manufacturing_boms', responseKey: 'bom', numberKey: 'bomNumber', preserveNumberOnCreate: true, label: 'نموذج تصنيع' },
  'manufacturing-order': { table: 'manufacturing_orders', responseKey: 'order', numberKey: 'orderNumber', label: 'خطة إنتاج' },
  'journal-entry': { table: 'journal_entries', responseKey: 'entry', numberKey: 'entryNumber', label: 'قيد يومية' },
  'opening-entry': { table: 'opening_entries', responseKey: 'entry', numberKey: 'entryNumber', label: 'القيد الافتتاحي' },
  'account-card': { table: 'account_cards', responseKey: 'account', numberKey: 'accountNumber', preserveNumberOnCreate: true, label: 'بطاقة حساب' },
  'warehouse-card': { table: 'warehouses', responseKey: 'warehouse', numberKey: 'warehouseNumber', preserveNumberOnCreate: true, label: 'بطاقة مستودع' },
  'material-card': { table: 'materials', responseKey: 'material', numberKey: 'materialNumber', preserveNumberOnCreate: true, label: 'بطاقة مادة' },
  'material-group': { table: 'material_groups', responseKey: 'group', numberKey: 'groupNumber', preserveNumberOnCreate: true, label: 'بطاقة مجموعة' },
  'currency': { table: 'currencies', responseKey: 'currency', numberKey: 'currencyName', preserveNumberOnCreate: true, label: 'عملة' },
  'currency-bulletin': { table: 'currency_rate_bulletins', responseKey: 'bulletin', numberKey: 'rateDate', preserveNumberOnCreate: true, label: 'نشرة أسعار العملات' },
  'party-card': { table: 'party_details', responseKey: 'party', numberKey: 'accountId', label: 'بطاقة زبون/مورد' },
  'company-setting': { table: 'app_settings', responseKey: 'setting', numberKey: 'settingKey', label: 'إعداد الملف' },
};

export const DOCUMENT_TYPES = Object.keys(kinds) as DocumentKind[];

export const isDocumentKind = (value: string): value is DocumentKind => Object.hasOwn(kinds, value);

export const isStockDocument = (kind: DocumentKind): boolean => kinds[kind]?.stock === true;

export const documentTable = (kind: string): string | null =>
  isDocumentKind(kind) ? kinds[kind].table : null;

export interface OfflineDocumentDescriptor {
  responseKey: string;
  numberKey: string;
  preserveNumberOnCreate: boolean;
  voucherType?: JournalVoucherType;
}

export function getOfflineDocumentDescriptor(
  kind: string,
  record: { voucherType?: unknown } = {},
): OfflineDocumentDescriptor {
  if (!isDocumentKind(kind)) throw new Error('Unsupported offline document');
  const { responseKey, numberKey, preserveNumberOnCreate = false } = kinds[kind];
  return {
    responseKey,
    numberKey,
    preserveNumberOnCreate,
    ...(kind === 'journal-entry' && { voucherType: normalizeJournalVoucherType(record.voucherType) }),
  };
}

const voucherLabels = {
  journal: 'قيد يومية',
  payment: 'سند دفع',
  receipt: 'سند قبض',
  daily: 'سند يومية',
} as const;

export type JournalVoucherType = keyof typeof voucherLabels;

export function normalizeJournalVoucherType(value: unknown): JournalVoucherType {
  const type = cleanText(value);
  return Object.hasOwn(voucherLabels, type) ? (type as JournalVoucherType) : 'journal';
}

/** Vouchers that make a journal entry of their own, and what that entry names as its source. */
const LINKED_VOUCHER_JOURNAL_CONFIGS = {
  payment: { sourceType: 'payment_voucher', sourceLabel: voucherLabels.payment },
  receipt: { sourceType: 'receipt_voucher', sourceLabel: voucherLabels.receipt },
} as const;

export type LinkedVoucherJournalConfig =
  (typeof LINKED_VOUCHER_JOURNAL_CONFIGS)[keyof typeof LINKED_VOUCHER_JOURNAL_CONFIGS];

export function getLinkedVoucherJournalConfig(voucherType: unknown): LinkedVoucherJournalConfig | null {
  const type = normalizeJournalVoucherType(voucherType);
  return type === 'payment' || type === 'receipt' ? LINKED_VOUCHER_JOURNAL_CONFIGS[type] : null;
}

export function documentLabel(kind: string, voucherType?: unknown): string {
  if (kind === 'journal-entry') return voucherLabels[normalizeJournalVoucherType(voucherType)];
  return isDocumentKind(kind) ? kinds[kind].label : 'حركة محفوظة';
}

const windowNames: Partial<Record<string, string>> = {
  'return-purchase-invoice': 'purchase-return',
  'return-sales-invoice': 'sales-return',
};

/** Any other text comes back trimmed: the change log may hold kinds of later releases. */
export const getWindowAccountingDocumentType = (kind: unknown): WindowDocumentKind =>
  (windowNames[cleanText(kind)] ?? cleanText(kind)) as WindowDocumentKind;

export function getStoredAccountingDocumentType(kind: unknown): DocumentKind {
  const name = cleanText(kind);
  const stored = Object.keys(windowNames).find((key) => windowNames[key] === name);
  return (stored ?? name) as DocumentKind;
}
