/** The one place that turns an entry of the menus, a quick action or a hotkey into a request to the host. */

import type { ArgumentOf } from '../../contract/forms.ts';
import { documentKinds, voucherTypes } from '../../shared/documents/document-kinds.ts';
import type { DocumentPatternType } from '../../shared/documents/document-patterns.ts';
import type { openingRequests } from '../../contract/window-openings.ts';
import { bridge } from '../bridge.ts';
import { FILE_MENU, type MenuItem } from './menus.ts';

type Command = (item: Partial<MenuItem>) => unknown;

type Openings = typeof openingRequests;

const opens =
  <Name extends keyof Openings>(
    request: Name,
    argument?: ArgumentOf<Openings[Name]> | ((item: Partial<MenuItem>) => ArgumentOf<Openings[Name]>),
  ): Command =>
  (item) => {
    const given: unknown = typeof argument === 'function' ? argument(item) : argument;
    return (bridge()[request] as ((argument?: unknown) => Promise<unknown>) | undefined)?.(given);
  };

const materialReport = (reportType: string) => opens('openMaterialReportSelectorWindow', { reportType });
const finalAccount = (accountType: string) => opens('openFinalAccountSelectorWindow', { accountType });
const accountingControl = (view: string) => opens('openAccountingControlWindow', view);

export const commands: Readonly<Partial<Record<string, Command>>> = {
  createFiles: opens('openCreateFilesWindow'),
  openDatabase: opens('openDatabaseWindow'),
  providerSettings: opens('openProviderWindow'),
  createBackup: opens('openBackupActionWindow', 'create'),
  restoreBackup: opens('openBackupActionWindow', 'restore'),
  closeDatabase: () => bridge().closeActiveDatabase?.(),
  quitProgram: opens('openQuitConfirmWindow'),

  purchaseInvoice: opens('openPurchaseInvoiceWindow'),
  salesInvoice: opens('openSalesInvoiceWindow'),
  salesOrderInbox: opens('openSalesOrderInboxWindow'),
  returnPurchaseInvoice: opens('openReturnPurchaseInvoiceWindow'),
  returnSalesInvoice: opens('openReturnSalesInvoiceWindow'),
  transferOperation: opens('openTransferOperationWindow'),
  beginningInventory: opens('openBeginningInventoryWindow'),

  journalEntry: opens('openJournalEntryWindow'),
  openingEntry: opens('openOpeningEntryWindow'),
  paymentVoucher: opens('openPaymentVoucherWindow'),
  receiptVoucher: opens('openReceiptVoucherWindow'),
  dailyVoucher: opens('openDailyVoucherWindow'),

  partyCard: opens('openPartyCardWindow'),
  partyDirectory: opens('openAccountDirectoryWindow', {
    partyType: 'party-card',
    title: 'دليل الزبائن',
  }),
  customerStatement: opens('openCustomerStatementWindow'),
  customerBalances: opens('openCustomerBalancesWindow'),

  materialCard: opens('openMaterialCardWindow'),
  materialGroup: opens('openMaterialGroupWindow'),
  materialDirectory: opens('openMaterialDirectoryWindow'),
  materialStatement: opens('openMaterialStatementWindow'),
  warehouseCard: opens('openWarehouseCardWindow'),
  warehouseDirectory: opens('openWarehouseDirectoryWindow'),
  materialMovementReport: opens('openMaterialStatementWindow', {
    reportTitle: 'حركة المادة',
  }),
  materialTotalsReport: materialReport('report-material-totals'),
  warehouseTotalsReport: materialReport('report-warehouse-totals'),
  materialGroupsReport: materialReport('report-material-groups'),
  materialsInventoryReport: materialReport('report-materials-inventory'),
  invoiceProfitReport: materialReport('report-invoice-profit'),
  materialProfitReport: materialReport('report-material-profit'),

  accountCard: opens('openAccountCardWindow'),
  accountDirectory: opens('openAccountDirectoryWindow'),
  costCenterDirectory: opens('openCostCenterDirectoryWindow'),
  costCenterReport: opens('openCostCenterReportWindow', ({ reportType, label }) => ({
    reportType,
    title: label,
  })),
  ledgerSelector: opens('openLedgerSelectorWindow'),
  trialBalanceSelector: opens('openTrialBalanceSelectorWindow'),
  accountBalances: opens('openAccountBalancesWindow'),
  currencyRates: opens('openCurrencyRatesWindow'),
  currencyBulletin: opens('openCurrencyBulletinWindow'),
  finalAccountBalanceSheet: opens('openFinalAccountPreviewWindow', {
    accountType: 'الميزانية',
  }),
  finalAccountProfitLoss: finalAccount('الأرباح والخسائر'),
  finalAccountTrading: finalAccount('المتاجرة'),

  manufacturingBomCard: opens('openManufacturingBomCardWindow', { action: 'new' }),
  manufacturingBomDirectory: opens('openManufacturingBomDirectoryWindow'),
  manufacturingOperation: opens('openManufacturingOperationWindow'),
  manufacturingMovements: opens('openManufacturingMovementsWindow'),
  manufacturingReports: accountingControl('manufacturing-selector'),
  invoiceSettlements: accountingControl('settlements'),
  inventoryCosting: accountingControl('inventory'),

  fileMaintenance: opens('openFileMaintenanceWindow'),
  changePassword: opens('openChangePasswordWindow'),
  desktopShortcuts: opens('openDesktopShortcutsWindow'),
  userManagement: opens('openUserManagementWindow'),
  activeUsers: opens('openActiveUsersWindow'),
  balanceRollover: opens('openBalanceRolloverWindow'),
  documentPatterns: opens('openDocumentPatternsWindow'),
};

/** Documents of the company's own types open in the window of their kind. */
const patternCommands = new Map<DocumentPatternType, Command>(
  [...Object.values(documentKinds), ...Object.values(voucherTypes)].flatMap((kind) =>
    'patterns' in kind
      ? kind.patterns.map((type) => [type, opens(kind.opens, ({ patternId }) => ({ patternId }))] as const)
      : [],
  ),
);

const opensNothing: Command = () => undefined;

function commandOf({ action = '', documentType }: Partial<MenuItem>): Command | undefined {
  if (action !== 'customDocument' && action !== 'customInvoice') return commands[action];
  return (documentType && patternCommands.get(documentType)) ?? opensNothing;
}

const ALWAYS_ENABLED_MENU_ACTIONS = ['createFiles', 'openDatabase', 'providerSettings', 'quitProgram'];

export const isTopMenuEnabled = (menu: string, hasActiveCompany: boolean): boolean =>
  hasActiveCompany || menu === FILE_MENU;

/** `hasActiveCompany`: a company is open, and no other is being chosen. */
export const isMenuActionEnabled = (
  item: Partial<MenuItem> | undefined,
  hasActiveCompany: boolean,
): boolean =>
  item !== undefined && (hasActiveCompany || ALWAYS_ENABLED_MENU_ACTIONS.includes(item.action ?? ''));

/** False when nothing was done: the entry is disabled, or has no action. Doesn't wait for the host. */
export function runMenuAction(item: Partial<MenuItem>, { hasActiveCompany = false } = {}): boolean {
  const command = isMenuActionEnabled(item, hasActiveCompany) && commandOf(item);
  if (!command) return false;
  void command(item);
  return true;
}
