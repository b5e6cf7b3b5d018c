/** The one place that turns an entry of the menus, a quick action or a hotkey into a request to the host. */

import type { ArgumentOf } from '../../contract/forms.ts';
import type { DocumentPatternType } from '../../shared/documents/document-patterns.ts';
import { hasScreen } from '../../contract/screens.ts';
import type { openingRequests } from '../../contract/window-openings.ts';
import { bridge } from '../bridge.ts';
import { FILE_MENU, type MenuItem } from './menus.ts';

interface Command {
  /** The window that opens. */
  route?: string;
  send: (item: Partial<MenuItem>) => unknown;
}

type Openings = typeof openingRequests;

const opens = <Name extends keyof Openings>(
  route: string,
  request: Name,
  argument?: ArgumentOf<Openings[Name]> | ((item: Partial<MenuItem>) => ArgumentOf<Openings[Name]>),
): Command => ({
  route,
  send(item) {
    const given: unknown = typeof argument === 'function' ? argument(item) : argument;
    return (bridge()[request] as ((argument?: unknown) => Promise<unknown>) | undefined)?.(given);
  },
});

/** A document of one of the company's own types. */
const opensPattern = (
  route: string,
  request: {
    [Name in keyof Openings]: { patternId?: string } extends ArgumentOf<Openings[Name]> ? Name : never;
  }[keyof Openings],
): Command => opens(route, request, ({ patternId }) => ({ patternId }));

const materialReport = (reportType: string) =>
  opens('material-report-selector', 'openMaterialReportSelectorWindow', { reportType });
const finalAccount = (accountType: string) =>
  opens('final-account-selector', 'openFinalAccountSelectorWindow', { accountType });
const accountingControl = (view: string) => opens('accounting-control', 'openAccountingControlWindow', view);

export const commands: Readonly<Partial<Record<string, Command>>> = {
  createFiles: opens('create-files', 'openCreateFilesWindow'),
  openDatabase: opens('open-database', 'openDatabaseWindow'),
  providerSettings: opens('provider', 'openProviderWindow'),
  createBackup: opens('backup-action', 'openBackupActionWindow', 'create'),
  restoreBackup: opens('backup-action', 'openBackupActionWindow', 'restore'),
  closeDatabase: { send: () => bridge().closeActiveDatabase?.() },
  quitProgram: opens('quit-confirm', 'openQuitConfirmWindow'),

  purchaseInvoice: opens('purchase-invoice', 'openPurchaseInvoiceWindow'),
  salesInvoice: opens('sales-invoice', 'openSalesInvoiceWindow'),
  salesOrderInbox: opens('sales-order-inbox', 'openSalesOrderInboxWindow'),
  returnPurchaseInvoice: opens('return-purchase-invoice', 'openReturnPurchaseInvoiceWindow'),
  returnSalesInvoice: opens('return-sales-invoice', 'openReturnSalesInvoiceWindow'),
  transferOperation: opens('transfer-operation', 'openTransferOperationWindow'),
  beginningInventory: opens('beginning-inventory', 'openBeginningInventoryWindow'),

  journalEntry: opens('journal-entry', 'openJournalEntryWindow'),
  openingEntry: opens('opening-entry', 'openOpeningEntryWindow'),
  paymentVoucher: opens('payment-voucher', 'openPaymentVoucherWindow'),
  receiptVoucher: opens('receipt-voucher', 'openReceiptVoucherWindow'),
  dailyVoucher: opens('daily-voucher', 'openDailyVoucherWindow'),

  partyCard: opens('party-card', 'openPartyCardWindow'),
  partyDirectory: opens('account-directory', 'openAccountDirectoryWindow', {
    partyType: 'party-card',
    title: 'دليل الزبائن',
  }),
  customerStatement: opens('customer-statement', 'openCustomerStatementWindow'),
  customerBalances: opens('customer-balances', 'openCustomerBalancesWindow'),

  materialCard: opens('material-card', 'openMaterialCardWindow'),
  materialGroup: opens('material-group', 'openMaterialGroupWindow'),
  materialDirectory: opens('material-directory', 'openMaterialDirectoryWindow'),
  materialStatement: opens('material-statement-selector', 'openMaterialStatementWindow'),
  warehouseCard: opens('warehouse-card', 'openWarehouseCardWindow'),
  warehouseDirectory: opens('warehouse-directory', 'openWarehouseDirectoryWindow'),
  materialMovementReport: opens('material-statement-selector', 'openMaterialStatementWindow', {
    reportTitle: 'حركة المادة',
  }),
  materialTotalsReport: materialReport('report-material-totals'),
  warehouseTotalsReport: materialReport('report-warehouse-totals'),
  materialGroupsReport: materialReport('report-material-groups'),
  materialsInventoryReport: materialReport('report-materials-inventory'),
  invoiceProfitReport: materialReport('report-invoice-profit'),
  materialProfitReport: materialReport('report-material-profit'),

  accountCard: opens('account-card', 'openAccountCardWindow'),
  accountDirectory: opens('account-directory', 'openAccountDirectoryWindow'),
  costCenterDirectory: opens('cost-center-directory', 'openCostCenterDirectoryWindow'),
  costCenterReport: opens('cost-center-report', 'openCostCenterReportWindow', ({ reportType, label }) => ({
    reportType,
    title: label,
  })),
  ledgerSelector: opens('ledger-selector', 'openLedgerSelectorWindow'),
  trialBalanceSelector: opens('trial-balance-selector', 'openTrialBalanceSelectorWindow'),
  accountBalances: opens('account-balances', 'openAccountBalancesWindow'),
  currencyRates: opens('currency-rates', 'openCurrencyRatesWindow'),
  currencyBulletin: opens('currency-bulletin', 'openCurrencyBulletinWindow'),
  finalAccountBalanceSheet: opens('final-account-preview', 'openFinalAccountPreviewWindow', {
    accountType: 'الميزانية',
  }),
  finalAccountProfitLoss: finalAccount('الأرباح والخسائر'),
  finalAccountTrading: finalAccount('المتاجرة'),

  manufacturingBomCard: opens('manufacturing-bom-card', 'openManufacturingBomCardWindow', { action: 'new' }),
  manufacturingBomDirectory: opens('manufacturing-bom-directory', 'openManufacturingBomDirectoryWindow'),
  manufacturingOperation: opens('manufacturing-operation', 'openManufacturingOperationWindow'),
  manufacturingMovements: opens('manufacturing-movements-selector', 'openManufacturingMovementsWindow'),
  manufacturingReports: accountingControl('manufacturing-selector'),
  invoiceSettlements: accountingControl('settlements'),
  inventoryCosting: accountingControl('inventory'),

  fileMaintenance: opens('file-maintenance', 'openFileMaintenanceWindow'),
  changePassword: opens('change-password', 'openChangePasswordWindow'),
  desktopShortcuts: opens('desktop-shortcuts', 'openDesktopShortcutsWindow'),
  userManagement: opens('user-management', 'openUserManagementWindow'),
  activeUsers: opens('active-users', 'openActiveUsersWindow'),
  balanceRollover: opens('balance-rollover', 'openBalanceRolloverWindow'),
  documentPatterns: opens('document-patterns', 'openDocumentPatternsWindow'),
};

const patternCommands: Readonly<Partial<Record<DocumentPatternType, Command>>> = {
  purchase: opensPattern('purchase-invoice', 'openPurchaseInvoiceWindow'),
  sales: opensPattern('sales-invoice', 'openSalesInvoiceWindow'),
  purchaseReturn: opensPattern('return-purchase-invoice', 'openReturnPurchaseInvoiceWindow'),
  salesReturn: opensPattern('return-sales-invoice', 'openReturnSalesInvoiceWindow'),
  beginningInventory: opensPattern('beginning-inventory', 'openBeginningInventoryWindow'),
  readyProductIn: opensPattern('manufacturing-operation', 'openManufacturingOperationWindow'),
  rawMaterialsOut: opensPattern('manufacturing-operation', 'openManufacturingOperationWindow'),
  opening: opensPattern('opening-entry', 'openOpeningEntryWindow'),
  payment: opensPattern('payment-voucher', 'openPaymentVoucherWindow'),
  receipt: opensPattern('receipt-voucher', 'openReceiptVoucherWindow'),
  journal: opensPattern('daily-voucher', 'openDailyVoucherWindow'),
};

const opensNothing: Command = { send: () => undefined };

function commandOf({ action = '', documentType }: Partial<MenuItem>): Command | undefined {
  if (action !== 'customDocument' && action !== 'customInvoice') return commands[action];
  return (documentType && patternCommands[documentType]) ?? opensNothing;
}

const ALWAYS_ENABLED_MENU_ACTIONS = ['createFiles', 'openDatabase', 'providerSettings', 'quitProgram'];

export const isTopMenuEnabled = (menu: string, hasActiveCompany: boolean): boolean =>
  hasActiveCompany || menu === FILE_MENU;

/** `hasActiveCompany`: a company is open, and no other is being chosen. */
export function isMenuActionEnabled(item: Partial<MenuItem> | undefined, hasActiveCompany: boolean): boolean {
  if (!item) return false;
  const route = commandOf(item)?.route;
  if (route && !hasScreen(route)) return false;
  return hasActiveCompany || ALWAYS_ENABLED_MENU_ACTIONS.includes(item.action ?? '');
}

/** False when nothing was done: the entry is disabled, or has no action. Doesn't wait for the host. */
export function runMenuAction(item: Partial<MenuItem>, { hasActiveCompany = false } = {}): boolean {
  const command = isMenuActionEnabled(item, hasActiveCompany) && commandOf(item);
  if (!command) return false;
  void command.send(item);
  return true;
}
