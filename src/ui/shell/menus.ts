/** The main menus: what stands in them, the company's own document types included. */

import type { DocumentPattern, DocumentPatternType } from '../../shared/documents/document-patterns.ts';
import { cleanText } from '../../shared/values.ts';

/**
 * One row of a menu or submenu. A row has an action or children, save one in the table that has
 * neither. The optional fields at the end go with certain actions only: `reportType` with
 * `costCenterReport`, the other two with `customDocument`.
 */
export interface MenuItem {
  /**
   * More than display text: a cost centre report is opened with this label as its title.
   */
  label: string;
  /** What `runMenuAction` does. Parents of a submenu have none. */
  action?: string;
  /** A line stands above the row. */
  separated?: boolean;
  /**
   * Set only on the row that ends the program.
   */
  danger?: boolean;
  /**
   * The table nests one level deep. Code that flattens the rows, as the tests do, counts on that.
   */
  children?: readonly MenuItem[];
  /** Which cost centre report. */
  reportType?: string;
  /** The company's own document type. */
  patternId?: string;
  /**
   * Needed beside `patternId`, because the type decides which window opens: `journal` goes to the
   * daily voucher window.
   */
  documentType?: DocumentPatternType;
}

/**
 * The menu names serve both as keys of the table and as arguments to `menuItems`. Those used in
 * more than one place are constants, so that the table and the comparisons cannot drift apart.
 */
export const FILE_MENU = 'ملف';
const INVOICE_MENU = 'فاتورة';
const VOUCHER_MENU = 'سندات';

/**
 * The order of the keys is the order of the menu bar, and the order of the rows is the order the
 * keyboard walks. Marked rows are held as positions, so moving a row changes its path. An action
 * must also be a key of `commands`, otherwise its row opens nothing. Quick actions use the same
 * action names.
 */
export const MAIN_MENU_ITEMS: Readonly<Record<string, readonly MenuItem[]>> = {
  [FILE_MENU]: [
    { label: 'جديد', action: 'createFiles' },
    { label: 'فتح', action: 'openDatabase' },
    { label: 'المزود', action: 'providerSettings' },
    { label: 'إنشاء نسخة احتياطية', action: 'createBackup', separated: true },
    { label: 'استعادة نسخة احتياطية', action: 'restoreBackup' },
    { label: 'إغلاق', action: 'closeDatabase' },
    { label: 'إنهاء البرنامج', action: 'quitProgram', danger: true },
  ],
  [INVOICE_MENU]: [
    { label: 'شراء', action: 'purchaseInvoice' },
    { label: 'مبيعات', action: 'salesInvoice' },
    { label: 'طلبات البيع', action: 'salesOrderInbox' },
    { label: 'مردود شراء', action: 'returnPurchaseInvoice' },
    { label: 'مردود مبيعات', action: 'returnSalesInvoice' },
    { label: 'عملية مناقلة', action: 'transferOperation' },
    { label: 'بضاعة أول مدة', action: 'beginningInventory' },
  ],
  [VOUCHER_MENU]: [
    { label: 'قيد', action: 'journalEntry' },
    { label: 'القيد الافتتاحي', action: 'openingEntry', separated: true },
    { label: 'سند دفع', action: 'paymentVoucher' },
    { label: 'سند قبض', action: 'receiptVoucher' },
    { label: 'سند يومية', action: 'dailyVoucher' },
  ],
  زبائن: [
    { label: 'بطاقة زبون/مورد', action: 'partyCard' },
    { label: 'دليل الزبائن', action: 'partyDirectory' },
    { label: 'كشف حساب زبون', action: 'customerStatement', separated: true },
    { label: 'أرصدة الزبائن', action: 'customerBalances' },
  ],
  مواد: [
    { label: 'بطاقة مادة', action: 'materialCard' },
    { label: 'بطاقة مجموعة', action: 'materialGroup' },
    { label: 'دليل المواد', action: 'materialDirectory' },
    { label: 'كشف مادة', action: 'materialStatement' },
    { label: 'بطاقة مستودع', action: 'warehouseCard', separated: true },
    { label: 'دليل المستودعات', action: 'warehouseDirectory' },
    {
      label: 'تقارير الحركة',
      separated: true,
      children: [
        { label: 'حركة المادة', action: 'materialMovementReport' },
        { label: 'حركة إجمالي المواد', action: 'materialTotalsReport' },
        { label: 'حركة إجمالي المستودعات', action: 'warehouseTotalsReport' },
        { label: 'حركة المواد والمجموعات', action: 'materialGroupsReport' },
      ],
    },
    { label: 'جرد المواد', action: 'materialsInventoryReport' },
    {
      label: 'تقارير الأرباح',
      children: [
        { label: 'أرباح الفواتير', action: 'invoiceProfitReport' },
        { label: 'أرباح المواد', action: 'materialProfitReport' },
      ],
    },
  ],
  حسابات: [
    { label: 'بطاقة حساب', action: 'accountCard' },
    { label: 'دليل الحسابات', action: 'accountDirectory' },
    {
      label: 'مراكز الكلفة',
      children: [
        { label: 'دليل مراكز الكلفة', action: 'costCenterDirectory' },
        { label: 'أستاذ مركز كلفة', action: 'costCenterReport', reportType: 'ledger' },
        { label: 'ميزان مراكز الكلفة', action: 'costCenterReport', reportType: 'balance' },
        { label: 'ميزان مراجعة مراكز الكلفة', action: 'costCenterReport', reportType: 'trial' },
        { label: 'مراكز الكلفة الأكثر حركة', action: 'costCenterReport', reportType: 'activity' },
      ],
    },
    { label: 'دفتر الأستاذ', action: 'ledgerSelector' },
    { label: 'ميزان المراجعة', action: 'trialBalanceSelector', separated: true },
    { label: 'أرصدة الحسابات', action: 'accountBalances' },
    {
      label: 'العملات',
      children: [
        { label: 'أسعار الصرف', action: 'currencyRates' },
        { label: 'نشرة أسعار العملات', action: 'currencyBulletin' },
      ],
    },
    {
      label: 'الحسابات الختامية',
      separated: true,
      children: [
        { label: 'الميزانية', action: 'finalAccountBalanceSheet' },
        { label: 'الأرباح والخسائر', action: 'finalAccountProfitLoss' },
        { label: 'المتاجرة', action: 'finalAccountTrading' },
        { label: 'التشغيل' },
      ],
    },
  ],
  تصنيع: [
    { label: 'بطاقة نموذج تصنيع', action: 'manufacturingBomCard' },
    { label: 'دليل نماذج التصنيع', action: 'manufacturingBomDirectory' },
    { label: 'عملية تصنيع', action: 'manufacturingOperation', separated: true },
    { label: 'حركات التصنيع', action: 'manufacturingMovements' },
    { label: 'تقارير التصنيع', action: 'manufacturingReports' },
  ],
  إدارة: [
    { label: 'صيانة الملفات', action: 'fileMaintenance' },
    { label: 'تغيير كلمة المرور', action: 'changePassword' },
    { label: 'تخصيص سطح المكتب', action: 'desktopShortcuts' },
    { label: 'إدارة المستخدمين', action: 'userManagement' },
    { label: 'المستخدمون الحاليون', action: 'activeUsers' },
    { label: 'تدوير الأرصدة', action: 'balanceRollover', separated: true },
    { label: 'أنماط الفواتير', action: 'documentPatterns', separated: true },
  ],
};

/** From right to left. */
export const MAIN_MENU_BAR: readonly string[] = Object.keys(MAIN_MENU_ITEMS);

/**
 * Which document types a group of added rows takes. The order within a list has no effect, since
 * rows keep the order of the patterns. A type in none of the lists, such as `endingInventory`,
 * gets no row in any menu.
 */
type PatternTypes = readonly DocumentPatternType[];
const INVOICE_MENU_PATTERN_TYPES: PatternTypes = ['purchase', 'sales', 'purchaseReturn', 'salesReturn'];
/**
 * These go into the invoice menu too, as a second group.
 */
const STOCK_MENU_PATTERN_TYPES: PatternTypes = ['beginningInventory', 'readyProductIn', 'rawMaterialsOut'];
const VOUCHER_MENU_PATTERN_TYPES: PatternTypes = ['opening', 'payment', 'receipt', 'journal'];

/**
 * Turns the company's patterns of the given types into rows. The label is the first name that is
 * not blank, tried in the order Arabic name, English name, Arabic abbreviation, English
 * abbreviation. Patterns left without a label or an id give no row.
 */
export function customPatternMenuItems(
  patterns: readonly DocumentPattern[],
  types: PatternTypes,
): MenuItem[] {
  // The index is counted after the filter by type, so one call marks at most one row with a line,
  // and a call that matches nothing adds neither rows nor a line. With sales patterns 1 and 3
  // around a stock pattern 2, the sales call gives 1 with a line and 3 without.
  return patterns
    .filter(({ documentType }) => types.includes(documentType))
    .map(({ id, documentType, nameAr, nameEn, abbreviationAr, abbreviationEn }, index) => ({
      label: [nameAr, nameEn, abbreviationAr, abbreviationEn].map(cleanText).find(Boolean) ?? '',
      action: 'customDocument',
      patternId: id,
      documentType,
      separated: index === 0,
    }))
    .filter(({ label, patternId }) => label && patternId);
}

/**
 * Two calls rather than one with the lists joined: each call begins its own group, so stock
 * documents stand below a line of their own, whatever their place among the patterns.
 */
export const invoiceMenuItems = (patterns: readonly DocumentPattern[]): MenuItem[] => [
  ...MAIN_MENU_ITEMS[INVOICE_MENU]!,
  ...customPatternMenuItems(patterns, INVOICE_MENU_PATTERN_TYPES),
  ...customPatternMenuItems(patterns, STOCK_MENU_PATTERN_TYPES),
];

/**
 * All added vouchers form a single group, whose line parts them from the fixed rows.
 */
export const voucherMenuItems = (patterns: readonly DocumentPattern[]): MenuItem[] => [
  ...MAIN_MENU_ITEMS[VOUCHER_MENU]!,
  ...customPatternMenuItems(patterns, VOUCHER_MENU_PATTERN_TYPES),
];

/**
 * The rows of one menu as shown for a company. Added rows always follow the fixed ones, so the
 * positions of the fixed rows are the same with or without patterns. The two menus that take
 * patterns get a new array on each call; the others return the table's own array, which must not
 * be changed. An unknown name gives an empty menu.
 */
export function menuItems(menu: string, patterns: readonly DocumentPattern[]): readonly MenuItem[] {
  if (menu === INVOICE_MENU) return invoiceMenuItems(patterns);
  if (menu === VOUCHER_MENU) return voucherMenuItems(patterns);
  return MAIN_MENU_ITEMS[menu] ?? [];
}
