/** Opens windows, and refuses those that may not be opened now. What a window is like, the window table says. */
import { fallbackDatabase } from '../../company/fallback-database.ts';
import type { openingRequests } from '../../contract/window-openings.ts';
import { sendEvent } from '../../data/notices.ts';
import { getActiveDatabaseName, session } from '../../data/session.ts';
import { getDesktop, state } from '../state.ts';
import { getOpenWindow } from '../windows/children.ts';
import { getCompanySwitchBlockedMessage, showCompanySwitchBlockedMessage } from '../windows/company-guard.ts';
import { openWindow } from '../windows/open.ts';
import type { Caller, Handlers } from './handlers.ts';
import { opens, opensPicker, opensTool } from './opens.ts';

export const openingHandlers: Handlers<typeof openingRequests> = {
  openProviderWindow: opens('provider'),
  openCreateFilesWindow: () => unlessCompanyInUse(() => openWindow('create-files')),
  openDatabaseWindow: () =>
    unlessCompanyInUse(() => {
      sendEvent('onDatabaseSelectionStateChanged', true);
      openWindow('open-database');
    }),
  openPasswordWindow(company) {
    const open = () => {
      session.pendingLoginDatabase = company || session.pendingLoginDatabase || fallbackDatabase;
      openWindow('password');
    };
    if (company && company.database !== getActiveDatabaseName()) return unlessCompanyInUse(open);
    open();
    return true;
  },
  openChangePasswordWindow() {
    if (!session.activeDatabase || !session.activeUser) return false;
    openWindow('change-password');
    return true;
  },
  openUserManagementWindow: forAdministrators(
    'user-management',
    'إدارة المستخدمين',
    'إدارة المستخدمين غير متاحة أثناء العمل دون اتصال.',
  ),
  openActiveUsersWindow: forAdministrators(
    'active-users',
    'المستخدمون الحاليون',
    'الجلسات الحالية غير متاحة أثناء العمل دون اتصال.',
  ),
  openBackupActionWindow(action) {
    openWindow('backup-action', { action });
    return true;
  },
  openQuitConfirmWindow: opens('quit-confirm'),
  openOfflineSyncQueueWindow: opensTool('offline-sync-queue'),

  openPurchaseInvoiceWindow: opens('purchase-invoice'),
  openSalesInvoiceWindow: opens('sales-invoice'),
  openReturnPurchaseInvoiceWindow: opens('return-purchase-invoice'),
  openReturnSalesInvoiceWindow: opens('return-sales-invoice'),
  openSalesOrderInboxWindow: opens('sales-order-inbox'),
  openTransferOperationWindow: opens('transfer-operation'),
  openBeginningInventoryWindow: opens('beginning-inventory'),
  openManufacturingOperationWindow: opens('manufacturing-operation'),
  openManufacturingBomCardWindow: opens('manufacturing-bom-card'),
  openManufacturingBomDirectoryWindow: opens('manufacturing-bom-directory'),
  openManufacturingMovementsWindow: opens('manufacturing-movements-selector'),
  openManufacturingMovementsPreviewWindow(period) {
    openWindow('manufacturing-movements', period);
    getOpenWindow('manufacturing-movements-selector')?.close();
    return true;
  },
  openJournalEntryWindow: opens('journal-entry'),
  openOpeningEntryWindow: opens('opening-entry'),
  openPaymentVoucherWindow: opens('payment-voucher'),
  openReceiptVoucherWindow: opens('receipt-voucher'),
  openDailyVoucherWindow: opens('daily-voucher'),

  openAccountCardWindow: opens('account-card'),
  openPartyCardWindow: opens('party-card'),
  openAccountDirectoryWindow: opens('account-directory'),
  openAccountPickerWindow: opensPicker('account-picker'),
  openCostCenterDirectoryWindow: opens('cost-center-directory'),
  openCostCenterPickerWindow: opensPicker('cost-center-picker'),
  openCostCenterReportWindow: opens('cost-center-report'),
  openMaterialCardWindow: opens('material-card'),
  openMaterialGroupWindow: opens('material-group'),
  openMaterialGroupPickerWindow: opensPicker('material-group-picker'),
  openMaterialPickerWindow: opensPicker('material-picker'),
  openMaterialDirectoryWindow: opens('material-directory'),
  openWarehouseCardWindow: opens('warehouse-card'),
  openWarehouseDirectoryWindow: opens('warehouse-directory'),
  openWarehousePickerWindow: opensPicker('warehouse-picker'),
  openWarehouseStockWindow: opens('warehouse-stock'),
  openCurrencyRatesWindow: opens('currency-rates'),
  openCurrencyBulletinWindow: opens('currency-bulletin'),
  openCurrencyEditorWindow: opens('currency-editor'),
  openCurrencyPickerWindow: opensPicker('currency-picker'),

  openLedgerSelectorWindow: opens('ledger-selector'),
  openTrialBalanceSelectorWindow: opens('trial-balance-selector'),
  openFinalAccountSelectorWindow: opens('final-account-selector'),
  openCustomerStatementWindow: opens('customer-statement'),
  openCustomerBalancesWindow: opens('customer-balances'),
  openAccountBalancesWindow: opens('account-balances'),
  openLedgerPreviewWindow: opens('ledger-preview'),
  openTrialBalancePreviewWindow: opens('trial-balance-preview'),
  openFinalAccountPreviewWindow: opens('final-account-preview'),
  openMaterialStatementWindow: opens('material-statement-selector'),
  openMaterialStatementPreviewWindow: opens('material-statement'),
  openMaterialReportSelectorWindow: opens('material-report-selector'),
  openMaterialReportWindow: opens('material-report'),

  openAccountingControlWindow: (view) => openWindow('accounting-control', { view }),
  openBalanceRolloverWindow: opensTool('balance-rollover'),
  openDocumentPatternsWindow: opensTool('document-patterns'),
  openFileMaintenanceWindow: opensTool('file-maintenance'),
  openDesktopShortcutsWindow: opensTool('desktop-shortcuts'),
};

function unlessCompanyInUse(open: () => void): boolean {
  const message = getCompanySwitchBlockedMessage();
  if (message) showCompanySwitchBlockedMessage(message);
  else open();
  return !message;
}

function forAdministrators(route: 'user-management' | 'active-users', title: string, offline: string) {
  return (from: Caller): boolean => {
    const isAdministrator = session.activeUser?.isAdmin && session.activeUser.isActive;
    if (isAdministrator && !session.localReadOnlyMode) {
      openWindow(route);
      return true;
    }
    void getDesktop().message({
      kind: 'warning',
      title,
      message: session.localReadOnlyMode ? offline : 'هذه الشاشة متاحة لمدير النظام فقط.',
      buttons: ['موافق'],
      owner: from ?? state.mainWindow,
    });
    return false;
  };
}
