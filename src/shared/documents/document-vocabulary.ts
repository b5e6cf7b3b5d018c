/** The columns and kinds of documents, in the order and words that all screens share. */

export interface OptionalColumn {
  /** The line field that holds the cell. */
  key: string;
  label: string;
  type?: 'number' | 'date';
  width: number;
  /** Computed. */
  readOnly?: true;
}

/** Optional columns of invoice and stock grids, by the field id of document patterns. */
export const INVOICE_OPTIONAL_COLUMNS = {
  gift: { key: 'giftQuantity', label: 'الهدايا', type: 'number', width: 90 },
  warehouse: { key: 'warehouse', label: 'المستودع', width: 130 },
  discountPercent: { key: 'discountPercent', label: '% حسم', type: 'number', width: 90 },
  discountValue: { key: 'discountValue', label: 'قيمة الحسم', type: 'number', width: 110 },
  additionPercent: { key: 'additionPercent', label: '% إضافة', type: 'number', width: 90 },
  additionValue: { key: 'additionValue', label: 'قيمة الإضافة', type: 'number', width: 110 },
  statement: { key: 'statement', label: 'البيان', width: 150 },
  secondQuantity: { key: 'secondQuantity', label: 'كمية 2', type: 'number', width: 90 },
  secondUnit: { key: 'secondUnit', label: 'الوحدة الثانية', width: 110 },
  thirdQuantity: { key: 'thirdQuantity', label: 'كمية 3', type: 'number', width: 90 },
  thirdUnit: { key: 'thirdUnit', label: 'الوحدة الثالثة', width: 110 },
  productionDate: { key: 'productionDate', label: 'تاريخ الإنتاج', type: 'date', width: 135 },
  expiryDate: { key: 'expiryDate', label: 'تاريخ الصلاحية', type: 'date', width: 135 },
  costCenter: { key: 'costCenter', label: 'مركز الكلفة', width: 140 },
  category: { key: 'category', label: 'الفئة', width: 110 },
  length: { key: 'length', label: 'الطول', type: 'number', width: 80 },
  width: { key: 'width', label: 'العرض', type: 'number', width: 80 },
  height: { key: 'height', label: 'الارتفاع', type: 'number', width: 80 },
  count: { key: 'count', label: 'العدد', type: 'number', width: 80 },
  remainingValuePercent: { key: 'remainingValuePercent', label: 'المتبقي %', width: 95, readOnly: true },
  remainingValue: { key: 'remainingValue', label: 'القيمة المتبقية', width: 120, readOnly: true },
  itemNet: { key: 'itemNet', label: 'صافي القلم', width: 115, readOnly: true },
  itemTaxNet: { key: 'itemTaxNet', label: 'الصافي بعد الضريبة', width: 145, readOnly: true },
} as const satisfies Record<string, OptionalColumn>;

export type OptionalColumnId = keyof typeof INVOICE_OPTIONAL_COLUMNS;
export type OptionalColumnKey = (typeof INVOICE_OPTIONAL_COLUMNS)[OptionalColumnId]['key'];

export interface JournalColumn {
  label: string;
  /** Pixels, or at least so many and a share of what is left. */
  width: number | { atLeast: number; share: number };
}

/** Columns of the journal and voucher grid. */
export const JOURNAL_GRID_COLUMNS = {
  account: { label: 'الحساب', width: { atLeast: 210, share: 1.2 } },
  costCenter: { label: 'مركز الكلفة', width: { atLeast: 150, share: 0.8 } },
  debit: { label: 'مدين', width: 110 },
  credit: { label: 'دائن', width: 110 },
  currency: { label: 'سعر العملة', width: 100 },
  exchangeRate: { label: 'تعادل العملة', width: 110 },
  category: { label: 'الفئة', width: 130 },
  description: { label: 'البيان', width: { atLeast: 190, share: 1 } },
  counterAccount: { label: 'الحساب المقابل', width: { atLeast: 210, share: 1 } },
  lineDate: { label: 'التاريخ', width: 135 },
  taxPercent: { label: 'القيمة المضافة %', width: 115 },
  taxValue: { label: 'القيمة المضافة', width: 115 },
  originalInvoiceDate: { label: 'تاريخ الفاتورة الأصلية', width: 145 },
  originalInvoiceNumber: { label: 'رقم الفاتورة الأصلية', width: 145 },
  documentaryCredit: { label: 'الاعتماد المستندي', width: 150 },
  paymentLink: { label: 'ربط الدفعات', width: 150 },
} as const satisfies Record<string, JournalColumn>;

export type JournalColumnId = keyof typeof JOURNAL_GRID_COLUMNS;

/** The kinds of documents to which a ledger, balance or statement can be limited. */
export const LEDGER_SOURCE_TYPES = [
  { id: 'journal-voucher', label: 'سند قيد' },
  { id: 'opening-entry', label: 'القيد الافتتاحي' },
  { id: 'receipt-voucher', label: 'سند قبض' },
  { id: 'payment-voucher', label: 'سند دفع' },
  { id: 'daily-voucher', label: 'سند يومية' },
  { id: 'multi-receipt', label: 'القبض بعدة طرق' },
  { id: 'multi-payment', label: 'الدفع بعدة طرق' },
  { id: 'purchases', label: 'مشتريات' },
  { id: 'sales', label: 'مبيعات' },
  { id: 'purchase-returns', label: 'مرتجع مشتريات' },
  { id: 'sales-returns', label: 'مرتجع مبيعات' },
  { id: 'beginning-inventory', label: 'بضاعة أول المدة' },
  { id: 'finished-goods-in', label: 'إدخال مواد جاهزة' },
  { id: 'raw-materials-out', label: 'إخراج مواد أولية' },
  { id: 'transfer-in', label: 'إد.عملية مناقلة' },
  { id: 'transfer-out', label: 'إخ.عملية مناقلة' },
  { id: 'transfer-entry-in', label: 'إد.عملية مناقلة بقيد' },
  { id: 'transfer-entry-out', label: 'اخ.عملية مناقلة بقيد' },
] as const;

export type LedgerSourceId = (typeof LEDGER_SOURCE_TYPES)[number]['id'];
