/** What a document pattern can switch on for invoices, in the order its window shows them, and the line fields it can show. */

export const INVOICE_PATTERN_PROPERTY_GROUPS = [
  {
    id: 'shape',
    label: 'شكل الفاتورة',
    properties: [
      { id: 'compactInvoice', label: 'فاتورة مختصرة' },
      { id: 'cashInvoice', label: 'فاتورة نقدية' },
      { id: 'lockPaymentMethod', label: 'تثبيت طريقة الدفع' },
      { id: 'showAddress', label: 'إظهار حقل العنوان' },
      { id: 'hideCostCenter', label: 'بدون حقل مركز كلفة' },
      { id: 'requireCostCenter', label: 'فرض مركز الكلفة' },
      { id: 'hideSalesAgents', label: 'بدون حقلي موزع وبائع' },
      { id: 'lockAddedDate', label: 'تثبيت تاريخ إضافة الفاتورة' },
      { id: 'lockInvoiceNumber', label: 'تثبيت رقم الفاتورة', isIdle: true },
      { id: 'showItemCount', label: 'إظهار عدد الأقلام' },
      { id: 'showQuantityTotal', label: 'إظهار مجموع الكميات' },
    ],
  },
  {
    id: 'taxes',
    label: 'الضرائب',
    properties: [
      { id: 'useVat', label: 'استخدام نظام VAT' },
      { id: 'useTtc', label: 'استخدام نظام TTC' },
      { id: 'useSalesTax', label: 'استخدام ضريبة المبيعات' },
      { id: 'taxBeforeDiscounts', label: 'حساب قبل الحسميات' },
      { id: 'taxBeforeAdditions', label: 'حساب قبل الإضافات' },
      { id: 'taxGifts', label: 'تطبيق الضرائب على الهدايا' },
      { id: 'ttcSalesOrPurchases', label: 'اعتبار فرق TTC مبيعات أو مشتريات' },
    ],
  },
  {
    id: 'discounts',
    label: 'الحسميات والإضافات العامة',
    properties: [
      { id: 'discountDoesNotAffectItems', label: 'الحسم العام كنسبة لا يتأثر بحسم الأقلام' },
      { id: 'additionDoesNotAffectItems', label: 'الإضافة العامة كنسبة لا تتأثر بإضافة الأقلام' },
    ],
  },
  {
    id: 'other',
    label: 'خصائص أخرى',
    properties: [
      { id: 'barcodeInvoice', label: 'فاتورة باركود' },
      { id: 'printReceipt', label: 'طباعة إيصال' },
      { id: 'usePaymentTerms', label: 'استخدام شروط الدفع' },
      { id: 'preventExpiredLots', label: 'عدم السماح بتواريخ صلاحية منتهية' },
      { id: 'showPriceOffer', label: 'فاتورة عرض سعر' },
      { id: 'lockBranch', label: 'تثبيت الفرع', isIdle: true },
      { id: 'lockCurrency', label: 'تثبيت العملة' },
      { id: 'hideCustomerAccount', label: 'إخفاء حساب الزبون' },
      { id: 'lockWarehouse', label: 'تثبيت المستودع' },
      { id: 'lockDefaultValues', label: 'تثبيت القيم الافتراضية' },
      { id: 'printRepeatedCopy', label: 'طباعة عبارة نسخة مكررة' },
      { id: 'preventPreclosedInvoice', label: 'منع إضافة فاتورة مغلقة مسبقاً' },
      { id: 'disableElectronicLink', label: 'تعطيل الدفع الإلكتروني', isIdle: true },
      { id: 'forceCustomerRenewal', label: 'فرض تجديد العميل', isWithdrawn: true },
    ],
  },
  {
    id: 'journal',
    label: 'القيد الناتج',
    properties: [
      { id: 'noJournalEntry', label: 'لا تولد قيداً' },
      { id: 'autoJournalEntry', label: 'توليد سند قيد بشكل آلي' },
      { id: 'autoPostAccounts', label: 'ترحيل إلى الحسابات بشكل آلي', isIdle: true },
      { id: 'autoCounterAccount', label: 'توليد الحساب المقابل تلقائياً', isIdle: true },
      { id: 'costCenterByInvoiceItems', label: 'مركز الكلفة يخص عناصر الفاتورة', isIdle: true },
      { id: 'costCenterByCustomer', label: 'مركز الكلفة يخص الزبون', isIdle: true },
      { id: 'compactEntry', label: 'قيد مختصر', isIdle: true },
      { id: 'groupCustomerAccount', label: 'تجميع حساب الزبون في القيد', isIdle: true },
    ],
  },
  {
    id: 'profit',
    label: 'التأثير على الأرباح',
    properties: [
      { id: 'affectsProfit', label: 'تؤثر على أرباح وخسائر المواد' },
      { id: 'discountsAffectProfit', label: 'الحسميات تؤثر على الأرباح' },
      { id: 'additionsAffectProfit', label: 'الإضافات تؤثر على الأرباح' },
    ],
  },
  {
    id: 'prices',
    label: 'التأثير على الأسعار',
    properties: [
      { id: 'affectsCustomerPrice', label: 'تؤثر على سعر الزبون' },
      { id: 'affectsLastPurchasePrice', label: 'تؤثر على آخر سعر شراء' },
      { id: 'affectsAverageCost', label: 'تؤثر على سعر التكلفة' },
      { id: 'discountsAffectCost', label: 'الحسميات تؤثر على سعر التكلفة' },
      { id: 'additionsAffectCost', label: 'الإضافات تؤثر على سعر التكلفة' },
    ],
  },
  {
    id: 'warehouseTransfer',
    label: 'ترحيل الفاتورة',
    properties: [
      { id: 'noWarehouseTransfer', label: 'لا ترحل إلى المستودعات' },
      { id: 'autoWarehouseTransfer', label: 'ترحيل إلى المستودعات بشكل آلي' },
    ],
  },
] as const;

export type InvoicePropertyId = (typeof INVOICE_PATTERN_PROPERTY_GROUPS)[number]['properties'][number]['id'];

export const INVOICE_PROPERTY_IDS: readonly InvoicePropertyId[] = INVOICE_PATTERN_PROPERTY_GROUPS.flatMap(
  (group) => group.properties.map((property) => property.id),
);

/** What makes a document taxed. */
export const TAXES: readonly InvoicePropertyId[] = ['useVat', 'useTtc', 'useSalesTax'];

export const INVOICE_FIELDS = [
  { id: 'item', label: 'اسم المادة' },
  { id: 'quantity', label: 'الكمية' },
  { id: 'gift', label: 'الهدايا' },
  { id: 'unit', label: 'الوحدة' },
  { id: 'unitPrice', label: 'الإفرادي' },
  { id: 'total', label: 'الإجمالي' },
  { id: 'warehouse', label: 'المستودع' },
  { id: 'discountPercent', label: 'نسبة الحسم' },
  { id: 'discountValue', label: 'قيمة الحسم' },
  { id: 'additionPercent', label: 'نسبة الإضافة' },
  { id: 'additionValue', label: 'قيمة الإضافة' },
  { id: 'statement', label: 'البيان' },
  { id: 'secondQuantity', label: 'كمية 2' },
  { id: 'secondUnit', label: 'الوحدة الثانية' },
  { id: 'thirdQuantity', label: 'كمية 3' },
  { id: 'thirdUnit', label: 'الوحدة الثالثة' },
  { id: 'productionDate', label: 'تاريخ الإنتاج' },
  { id: 'expiryDate', label: 'تاريخ انتهاء الصلاحية' },
  { id: 'costCenter', label: 'مركز كلفة' },
  { id: 'category', label: 'فئة' },
  { id: 'length', label: 'الطول' },
  { id: 'width', label: 'العرض' },
  { id: 'height', label: 'الارتفاع' },
  { id: 'count', label: 'العدد' },
  { id: 'remainingValuePercent', label: 'القيمة المتبقية %' },
  { id: 'remainingValue', label: 'القيمة المتبقية' },
  { id: 'itemNet', label: 'صافي القلم' },
  { id: 'itemTaxNet', label: 'صافي القلم بعد الضريبة' },
] as const;

export type InvoiceFieldId = (typeof INVOICE_FIELDS)[number]['id'];

export const INVOICE_FIELD_IDS: readonly InvoiceFieldId[] = INVOICE_FIELDS.map((field) => field.id);

export const ALWAYS_VISIBLE_FIELDS: readonly InvoiceFieldId[] = ['item', 'quantity', 'unitPrice'];

/** Invoice line fields that a pattern can show. */
export const INVOICE_PATTERN_FIELDS = INVOICE_FIELDS.map((field) => ({
  ...field,
  required: ALWAYS_VISIBLE_FIELDS.includes(field.id),
}));
