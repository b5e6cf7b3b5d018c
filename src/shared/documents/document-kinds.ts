/**
 * What the program saves and deletes as one piece, and what its parts and the stored data call each kind. The key is its
 * name on the save path, in receipts and in the change log. Whoever needs another one reads it here.
 */
import { cleanText } from '../values.ts';
import type { DocumentPatternType } from './document-patterns.ts';
import type { LedgerSourceId } from './document-vocabulary.ts';

export interface KindNames {
  label: string;
  table: string;
  /** The table of its lines, and their column with the id of the document. */
  lines?: string;
  owner?: string;
  dateColumn?: string;
  numberColumn?: string;
  /** With the ids of the patterns that it was entered under. */
  patternColumns?: readonly string[];
  /** The table's column by which windows name a record, where it isn't `id`. */
  idColumn?: string;
  /** Nobody asks whether others have saved since it was read: it is a few fields, changed in one go. */
  lastSaveWins?: true;
  /** Stands before the digits of its numbers. */
  prefix: string;
  /** Under this key an answer carries the record: alone, or with the record's fields once more beside it. */
  responseKey: string;
  answersAlone?: true;
  /** The record's field with its number, or what else people know it by. */
  numberKey: string;
  /** A new record keeps the number that the user typed; otherwise the service gives one. */
  preserveNumberOnCreate?: true;
  /** In notices to windows, where they call it otherwise. */
  notice?: string;
  /** To the window that shows several kinds, and to the count of its printed copies. */
  variant?: string;
  /** The types of document patterns that are entered as this kind. */
  patterns?: readonly DocumentPatternType[];
  /** To postings, settlements and the journal entries made of them. */
  posting?: string;
  /** To costing: one name for each way in which its lines move stock. Only kinds with movements change the stock. */
  movements?: readonly string[];
  /** To ledgers, statements and their filters. */
  reportSources?: readonly LedgerSourceId[];
  /** Opens its window. */
  opens?: string;
  lists?: string;
  saves?: string;
  deletes?: string;
}

const invoice = {
  owner: 'invoice_id',
  dateColumn: 'invoice_date',
  numberColumn: 'invoice_number',
  patternColumns: ['pattern_id'],
  responseKey: 'invoice',
  numberKey: 'invoiceNumber',
} as const;

const entry = {
  owner: 'entry_id',
  dateColumn: 'entry_date',
  numberColumn: 'entry_number',
  patternColumns: ['pattern_id'],
  responseKey: 'entry',
  numberKey: 'entryNumber',
} as const;

const operation = {
  owner: 'operation_id',
  dateColumn: 'operation_date',
  numberColumn: 'operation_number',
  responseKey: 'operation',
  numberKey: 'operationNumber',
} as const;

export const documentKinds = {
  'purchase-invoice': {
    label: 'فاتورة شراء',
    table: 'purchase_invoices',
    lines: 'purchase_invoice_lines',
    prefix: 'PI',
    ...invoice,
    variant: 'purchase',
    patterns: ['purchase'],
    posting: 'purchase_invoice',
    movements: ['purchase'],
    reportSources: ['purchases'],
    opens: 'openPurchaseInvoiceWindow',
    lists: 'getPurchaseInvoices',
    saves: 'savePurchaseInvoice',
    deletes: 'deletePurchaseInvoice',
  },
  'sales-invoice': {
    label: 'فاتورة مبيعات',
    table: 'sales_invoices',
    lines: 'sales_invoice_lines',
    prefix: 'SI',
    ...invoice,
    variant: 'sales',
    patterns: ['sales'],
    posting: 'sales_invoice',
    movements: ['sale'],
    reportSources: ['sales'],
    opens: 'openSalesInvoiceWindow',
    lists: 'getSalesInvoices',
    saves: 'saveSalesInvoice',
    deletes: 'deleteSalesInvoice',
  },
  'return-purchase-invoice': {
    label: 'مردود شراء',
    table: 'return_purchase_invoices',
    lines: 'return_purchase_invoice_lines',
    prefix: 'RPI',
    ...invoice,
    notice: 'purchase-return',
    variant: 'returnPurchase',
    patterns: ['purchaseReturn'],
    posting: 'return_purchase_invoice',
    movements: ['purchase_return'],
    reportSources: ['purchase-returns'],
    opens: 'openReturnPurchaseInvoiceWindow',
    lists: 'getReturnPurchaseInvoices',
    saves: 'saveReturnPurchaseInvoice',
    deletes: 'deleteReturnPurchaseInvoice',
  },
  'return-sales-invoice': {
    label: 'مردود مبيعات',
    table: 'return_sales_invoices',
    lines: 'return_sales_invoice_lines',
    prefix: 'RSI',
    ...invoice,
    notice: 'sales-return',
    variant: 'returnSales',
    patterns: ['salesReturn'],
    posting: 'return_sales_invoice',
    movements: ['sales_return'],
    reportSources: ['sales-returns'],
    opens: 'openReturnSalesInvoiceWindow',
    lists: 'getReturnSalesInvoices',
    saves: 'saveReturnSalesInvoice',
    deletes: 'deleteReturnSalesInvoice',
  },
  'transfer-operation': {
    label: 'عملية مناقلة',
    table: 'transfer_operations',
    lines: 'transfer_operation_lines',
    prefix: 'TR',
    ...operation,
    movements: ['transfer_out', 'transfer_in'],
    reportSources: ['transfer-out', 'transfer-in'],
    opens: 'openTransferOperationWindow',
    lists: 'getTransferOperations',
    saves: 'saveTransferOperation',
    deletes: 'deleteTransferOperation',
  },
  'beginning-inventory': {
    label: 'بضاعة أول مدة',
    table: 'beginning_inventory_entries',
    lines: 'beginning_inventory_lines',
    prefix: 'BI',
    ...entry,
    variant: 'beginningInventory',
    patterns: ['beginningInventory'],
    movements: ['opening'],
    reportSources: ['beginning-inventory'],
    opens: 'openBeginningInventoryWindow',
    lists: 'getBeginningInventory',
    saves: 'saveBeginningInventory',
    deletes: 'deleteBeginningInventory',
  },
  'manufacturing-operation': {
    label: 'عملية تصنيع',
    table: 'manufacturing_operations',
    lines: 'manufacturing_operation_materials',
    prefix: 'MF',
    ...operation,
    patterns: ['readyProductIn', 'rawMaterialsOut'],
    patternColumns: ['input_pattern_id', 'output_pattern_id'],
    posting: 'manufacturing',
    movements: ['manufacturing_input', 'manufacturing_output'],
    reportSources: ['raw-materials-out', 'finished-goods-in'],
    opens: 'openManufacturingOperationWindow',
    lists: 'getManufacturingOperations',
    saves: 'saveManufacturingOperation',
    deletes: 'deleteManufacturingOperation',
  },
  'manufacturing-bom': {
    label: 'نموذج تصنيع',
    table: 'manufacturing_boms',
    prefix: 'MB',
    responseKey: 'bom',
    answersAlone: true,
    numberKey: 'bomNumber',
    preserveNumberOnCreate: true,
    opens: 'openManufacturingBomCardWindow',
    lists: 'listManufacturingBoms',
    saves: 'saveManufacturingBom',
    deletes: 'deleteManufacturingBom',
  },
  'manufacturing-order': {
    label: 'خطة إنتاج',
    table: 'manufacturing_orders',
    prefix: 'MO',
    responseKey: 'order',
    answersAlone: true,
    numberKey: 'orderNumber',
    lists: 'listManufacturingOrders',
    saves: 'saveManufacturingOrder',
  },
  /** What differs between its four types of vouchers stands in `voucherTypes`. */
  'journal-entry': {
    label: 'قيد يومية',
    table: 'journal_entries',
    lines: 'journal_entry_lines',
    prefix: 'JE',
    ...entry,
  },
  'opening-entry': {
    label: 'القيد الافتتاحي',
    table: 'opening_entries',
    lines: 'opening_entry_lines',
    prefix: 'OE',
    ...entry,
    variant: 'opening',
    patterns: ['opening'],
    posting: 'opening_entry',
    reportSources: ['opening-entry'],
    opens: 'openOpeningEntryWindow',
    lists: 'getOpeningEntries',
    saves: 'saveOpeningEntry',
    deletes: 'deleteOpeningEntry',
  },
  'account-card': {
    label: 'بطاقة حساب',
    table: 'account_cards',
    prefix: 'AC',
    responseKey: 'account',
    answersAlone: true,
    numberKey: 'accountNumber',
    preserveNumberOnCreate: true,
    opens: 'openAccountCardWindow',
    lists: 'listAccountCards',
    saves: 'saveAccountCard',
    deletes: 'deleteAccountCard',
  },
  'party-card': {
    label: 'بطاقة زبون/مورد',
    table: 'party_details',
    idColumn: 'account_id',
    prefix: 'PT',
    responseKey: 'party',
    answersAlone: true,
    numberKey: 'accountId',
    preserveNumberOnCreate: true,
    opens: 'openPartyCardWindow',
    saves: 'savePartyCardDetails',
    deletes: 'deletePartyCardDetails',
  },
  'warehouse-card': {
    label: 'بطاقة مستودع',
    table: 'warehouses',
    prefix: 'WH',
    responseKey: 'warehouse',
    answersAlone: true,
    numberKey: 'warehouseNumber',
    preserveNumberOnCreate: true,
    opens: 'openWarehouseCardWindow',
    lists: 'listWarehouseCards',
    saves: 'saveWarehouseCard',
    deletes: 'deleteWarehouseCard',
  },
  'material-card': {
    label: 'بطاقة مادة',
    table: 'materials',
    prefix: 'MT',
    responseKey: 'material',
    answersAlone: true,
    numberKey: 'materialNumber',
    preserveNumberOnCreate: true,
    opens: 'openMaterialCardWindow',
    lists: 'listMaterialCards',
    saves: 'saveMaterialCard',
    deletes: 'deleteMaterialCard',
  },
  'material-group': {
    label: 'بطاقة مجموعة',
    table: 'material_groups',
    prefix: 'MG',
    responseKey: 'group',
    answersAlone: true,
    numberKey: 'groupNumber',
    preserveNumberOnCreate: true,
    opens: 'openMaterialGroupWindow',
    lists: 'listMaterialGroups',
    saves: 'saveMaterialGroup',
    deletes: 'deleteMaterialGroup',
  },
  currency: {
    label: 'عملة',
    table: 'currencies',
    lastSaveWins: true,
    prefix: 'CU',
    responseKey: 'currency',
    answersAlone: true,
    numberKey: 'currencyName',
    preserveNumberOnCreate: true,
    opens: 'openCurrencyEditorWindow',
    lists: 'listCurrencies',
    saves: 'saveCurrency',
  },
  'currency-bulletin': {
    label: 'نشرة أسعار العملات',
    table: 'currency_rate_bulletins',
    lastSaveWins: true,
    prefix: 'CB',
    responseKey: 'bulletin',
    answersAlone: true,
    numberKey: 'rateDate',
    preserveNumberOnCreate: true,
    opens: 'openCurrencyBulletinWindow',
    lists: 'listCurrencyBulletin',
  },
  'company-setting': {
    label: 'إعداد الملف',
    table: 'app_settings',
    lastSaveWins: true,
    prefix: 'ST',
    responseKey: 'setting',
    answersAlone: true,
    numberKey: 'settingKey',
    preserveNumberOnCreate: true,
  },
} as const satisfies Record<string, KindNames>;

export type DocumentKind = keyof typeof documentKinds;

type Row = (typeof documentKinds)[DocumentKind];
/** The names that the rows of a table have in one column. */
type Names<Rows, Column extends string> = Rows extends Record<Column, infer Name> ? Name : never;

export type StockMovementType = Names<Row, 'movements'>[number];
export type DocumentVariant = Names<Row, 'variant'>;

/** What the window of journal entries and vouchers can save, all of it as `journal-entry`. */
export const voucherTypes = {
  journal: {
    label: 'قيد يومية',
    prefix: 'JE',
    reportSource: 'journal-voucher',
    opens: 'openJournalEntryWindow',
    lists: 'getJournalEntries',
    saves: 'saveJournalEntry',
    deletes: 'deleteJournalEntry',
  },
  payment: {
    label: 'سند دفع',
    prefix: 'PV',
    patterns: ['payment'],
    posting: 'payment_voucher',
    reportSource: 'payment-voucher',
    opens: 'openPaymentVoucherWindow',
    lists: 'getPaymentVouchers',
    saves: 'savePaymentVoucher',
    deletes: 'deletePaymentVoucher',
  },
  receipt: {
    label: 'سند قبض',
    prefix: 'RV',
    patterns: ['receipt'],
    posting: 'receipt_voucher',
    reportSource: 'receipt-voucher',
    opens: 'openReceiptVoucherWindow',
    lists: 'getReceiptVouchers',
    saves: 'saveReceiptVoucher',
    deletes: 'deleteReceiptVoucher',
  },
  daily: {
    label: 'سند يومية',
    prefix: 'DV',
    patterns: ['journal'],
    reportSource: 'daily-voucher',
    opens: 'openDailyVoucherWindow',
    lists: 'getDailyVouchers',
    saves: 'saveDailyVoucher',
    deletes: 'deleteDailyVoucher',
  },
} as const satisfies Record<
  string,
  Pick<KindNames, 'label' | 'prefix' | 'patterns' | 'posting' | 'opens' | 'lists' | 'saves' | 'deletes'> & {
    reportSource: LedgerSourceId;
  }
>;

export type JournalVoucherType = keyof typeof voucherTypes;

/** Where a posting, a currency lock, an account line, a settlement or a journal entry comes from. */
export type PostingSourceType =
  | Names<Row | (typeof voucherTypes)[JournalVoucherType], 'posting'>
  | 'realized_fx_settlement'
  | 'alvorta_journal'
  | 'alvorta_payment';

export const DOCUMENT_TYPES = Object.keys(documentKinds) as DocumentKind[];

export const isDocumentKind = (value: string): value is DocumentKind => Object.hasOwn(documentKinds, value);

/** The optional names too, which a single row may not have. */
export const namesOf = (kind: DocumentKind): KindNames => documentKinds[kind];

type KindWith<Column extends keyof KindNames> = {
  [Kind in DocumentKind]: (typeof documentKinds)[Kind] extends Record<Column, unknown> ? Kind : never;
}[DocumentKind];

/** Documents with a date and lines, which move accounts or stock. The other kinds are cards, models, plans and settings. */
export type DatedDocumentKind = KindWith<'dateColumn'>;
export type StockDocumentKind = KindWith<'movements'>;

export const DATED_DOCUMENTS = DOCUMENT_TYPES.filter(
  (kind): kind is DatedDocumentKind => namesOf(kind).dateColumn !== undefined,
);

export const isStockDocument = (kind: DocumentKind): kind is StockDocumentKind =>
  namesOf(kind).movements !== undefined;

export const documentTable = (kind: string): string | null =>
  isDocumentKind(kind) ? documentKinds[kind].table : null;

/** How a save is numbered and answered. */
export interface DocumentDescriptor {
  responseKey: string;
  numberKey: string;
  prefix: string;
  preserveNumberOnCreate: boolean;
  voucherType?: JournalVoucherType;
}

export function getDocumentDescriptor(
  kind: string,
  record: { voucherType?: unknown } = {},
): DocumentDescriptor {
  if (!isDocumentKind(kind)) throw new Error('Unsupported offline document');
  const { responseKey, numberKey, prefix, preserveNumberOnCreate = false } = namesOf(kind);
  const descriptor = { responseKey, numberKey, prefix, preserveNumberOnCreate };
  if (kind !== 'journal-entry') return descriptor;
  const voucherType = normalizeJournalVoucherType(record.voucherType);
  return { ...descriptor, prefix: voucherTypes[voucherType].prefix, voucherType };
}

/** So what waits on this desktop for the server calls them. */
export {
  getDocumentDescriptor as getOfflineDocumentDescriptor,
  type DocumentDescriptor as OfflineDocumentDescriptor,
};

export function normalizeJournalVoucherType(value: unknown): JournalVoucherType {
  const type = cleanText(value);
  return Object.hasOwn(voucherTypes, type) ? (type as JournalVoucherType) : 'journal';
}

/** What the journal entry that a payment or receipt makes names as its source. */
export interface LinkedVoucherJournalConfig {
  sourceType: PostingSourceType;
  sourceLabel: string;
}

export function getLinkedVoucherJournalConfig(voucherType: unknown): LinkedVoucherJournalConfig | null {
  const voucher = voucherTypes[normalizeJournalVoucherType(voucherType)];
  return 'posting' in voucher ? { sourceType: voucher.posting, sourceLabel: voucher.label } : null;
}

export function documentLabel(kind: string, voucherType?: unknown): string {
  if (kind === 'journal-entry') return voucherTypes[normalizeJournalVoucherType(voucherType)].label;
  return isDocumentKind(kind) ? documentKinds[kind].label : 'حركة محفوظة';
}

/** Windows call the two kinds of returns by shorter names. */
export type WindowDocumentKind = {
  [Kind in DocumentKind]: (typeof documentKinds)[Kind] extends { notice: infer Name } ? Name : Kind;
}[DocumentKind];

/** Any other text comes back trimmed: the change log may hold kinds of later releases. */
export function getWindowAccountingDocumentType(kind: unknown): WindowDocumentKind {
  const name = cleanText(kind);
  return ((isDocumentKind(name) && namesOf(name).notice) || name) as WindowDocumentKind;
}

export function getStoredAccountingDocumentType(kind: unknown): DocumentKind {
  const name = cleanText(kind);
  return DOCUMENT_TYPES.find((stored) => namesOf(stored).notice === name) ?? (name as DocumentKind);
}
