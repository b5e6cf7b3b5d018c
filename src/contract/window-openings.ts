/** One request for each window that another window can open. False: it may not be opened now. */

import type {
  AccountCardPrefill,
  DocumentOpenRequest,
  EntryOpenRequest,
  InvoiceOpenRequest,
  ManufacturingBomCardRequest,
  MaterialCardPrefill,
  MaterialGroupCardRequest,
} from './events.ts';
import { withArgument, withoutArgument, type RequestForm } from './forms.ts';
import type { CompanyFile } from './records.ts';
import type { WindowRoute } from './screens.ts';

/** What the caller knows of it; ids may be numbers. */
type Known<Name extends string> = { [Key in Name]?: string | number };
type Period = 'fromDate' | 'toDate';
type Customer = 'customerId' | 'customerNumber' | 'customerName';
type Account = 'accountId' | 'accountNumber' | 'accountName';
type Material = 'materialId' | 'materialNumber' | 'materialName';
type Group = 'groupId' | 'groupNumber' | 'groupName';

/** Ids of the kinds of documents to show; all without them. */
type Sources = { sources?: readonly string[] };
type LedgerRequest = Sources & { showInvoiceDetails?: boolean; ownMovements?: boolean } & Known<
    Period | Account | Customer | 'currencyName'
  >;
type FinalAccountRequest = Sources &
  Known<Period | 'accountType' | 'warehouseName' | 'inventoryPricingPolicy'>;
type MaterialStatementRequest = { showWarehouse?: boolean; showUnit?: boolean } & Known<
  Period | Account | Material | 'warehouseName' | 'unitName' | 'currencyName' | 'reportTitle'
>;

/** The route tells menus whether the window has its screen, and the host what to open. */
const opens = <Route extends WindowRoute, Form extends RequestForm<never, unknown>>(
  route: Route,
  form: Form,
) => ({ ...form, opens: route });

const knowing = <Name extends string>() => withArgument<Known<Name> | void, void>();
const plain = withoutArgument<void>();
const tool = withoutArgument<true>();
const guarded = withoutArgument<boolean>();
const invoice = knowing<keyof InvoiceOpenRequest>();
const stockDocument = knowing<keyof DocumentOpenRequest>();
const entry = knowing<keyof EntryOpenRequest>();
const search = knowing<'search'>();

export const openingRequests = {
  // Company files and sign-in
  openProviderWindow: opens('provider', plain),
  openCreateFilesWindow: opens('create-files', guarded),
  openDatabaseWindow: opens('open-database', guarded),
  openPasswordWindow: opens('password', withArgument<CompanyFile | void, boolean>()),
  openChangePasswordWindow: opens('change-password', guarded),
  openUserManagementWindow: opens('user-management', guarded),
  openActiveUsersWindow: opens('active-users', guarded),
  /** "create" or "restore". */
  openBackupActionWindow: opens('backup-action', withArgument<string, true>()),
  openQuitConfirmWindow: opens('quit-confirm', plain),
  openOfflineSyncQueueWindow: opens('offline-sync-queue', tool),

  // Documents
  openPurchaseInvoiceWindow: opens('purchase-invoice', invoice),
  openSalesInvoiceWindow: opens('sales-invoice', invoice),
  openReturnPurchaseInvoiceWindow: opens('return-purchase-invoice', invoice),
  openReturnSalesInvoiceWindow: opens('return-sales-invoice', invoice),
  openSalesOrderInboxWindow: opens('sales-order-inbox', plain),
  openTransferOperationWindow: opens('transfer-operation', stockDocument),
  openBeginningInventoryWindow: opens('beginning-inventory', stockDocument),
  openManufacturingOperationWindow: opens('manufacturing-operation', stockDocument),
  openManufacturingBomCardWindow: opens(
    'manufacturing-bom-card',
    knowing<keyof ManufacturingBomCardRequest>(),
  ),
  openManufacturingBomDirectoryWindow: opens('manufacturing-bom-directory', plain),
  /** Asks for the period first. */
  openManufacturingMovementsWindow: opens('manufacturing-movements-selector', knowing<Period>()),
  openManufacturingMovementsPreviewWindow: opens(
    'manufacturing-movements',
    withArgument<Known<Period> | void, true>(),
  ),
  openJournalEntryWindow: opens('journal-entry', entry),
  openOpeningEntryWindow: opens('opening-entry', entry),
  openPaymentVoucherWindow: opens('payment-voucher', entry),
  openReceiptVoucherWindow: opens('receipt-voucher', entry),
  openDailyVoucherWindow: opens('daily-voucher', entry),

  // Master data
  openAccountCardWindow: opens('account-card', knowing<keyof AccountCardPrefill>()),
  openPartyCardWindow: opens('party-card', knowing<Account | 'partyType' | 'currencyName' | 'notes'>()),
  openAccountDirectoryWindow: opens('account-directory', knowing<'search' | 'partyType' | 'title'>()),
  openAccountPickerWindow: opens('account-picker', knowing<'search' | 'partyType' | 'newPartyType'>()),
  openCostCenterDirectoryWindow: opens('cost-center-directory', plain),
  openCostCenterPickerWindow: opens('cost-center-picker', search),
  openCostCenterReportWindow: opens('cost-center-report', knowing<'reportType' | 'title'>()),
  openMaterialCardWindow: opens('material-card', knowing<keyof MaterialCardPrefill>()),
  openMaterialGroupWindow: opens('material-group', knowing<keyof MaterialGroupCardRequest>()),
  openMaterialGroupPickerWindow: opens('material-group-picker', search),
  openMaterialPickerWindow: opens('material-picker', knowing<'search' | 'warehouseName' | 'except'>()),
  openMaterialDirectoryWindow: opens('material-directory', search),
  openWarehouseCardWindow: opens('warehouse-card', plain),
  openWarehouseDirectoryWindow: opens('warehouse-directory', search),
  openWarehousePickerWindow: opens('warehouse-picker', search),
  openWarehouseStockWindow: opens(
    'warehouse-stock',
    knowing<'warehouseId' | 'warehouseNumber' | 'warehouseName'>(),
  ),
  openCurrencyRatesWindow: opens('currency-rates', plain),
  openCurrencyBulletinWindow: opens('currency-bulletin', plain),
  openCurrencyEditorWindow: opens('currency-editor', plain),
  openCurrencyPickerWindow: opens('currency-picker', knowing<'search' | 'rowKey'>()),

  // Reports: a selector asks for the filters, and opens the report with them
  openLedgerSelectorWindow: opens('ledger-selector', plain),
  openTrialBalanceSelectorWindow: opens('trial-balance-selector', plain),
  openFinalAccountSelectorWindow: opens('final-account-selector', knowing<'accountType'>()),
  openCustomerStatementWindow: opens('customer-statement', plain),
  openCustomerBalancesWindow: opens('customer-balances', plain),
  openAccountBalancesWindow: opens('account-balances', plain),
  openLedgerPreviewWindow: opens('ledger-preview', withArgument<LedgerRequest, void>()),
  openTrialBalancePreviewWindow: opens(
    'trial-balance-preview',
    withArgument<Sources & Known<Period | Account | 'currencyName'>, void>(),
  ),
  openFinalAccountPreviewWindow: opens('final-account-preview', withArgument<FinalAccountRequest, void>()),
  openMaterialStatementWindow: opens(
    'material-statement-selector',
    withArgument<MaterialStatementRequest | void, void>(),
  ),
  openMaterialStatementPreviewWindow: opens(
    'material-statement',
    withArgument<MaterialStatementRequest | void, void>(),
  ),
  openMaterialReportSelectorWindow: opens('material-report-selector', knowing<'reportType'>()),
  openMaterialReportWindow: opens(
    'material-report',
    withArgument<Known<'reportType' | Period | Customer | Material | Group>, void>(),
  ),

  // Tools
  /** Which view it shows. */
  openAccountingControlWindow: opens('accounting-control', withArgument<string | void, void>()),
  openBalanceRolloverWindow: opens('balance-rollover', tool),
  openDocumentPatternsWindow: opens('document-patterns', tool),
  openFileMaintenanceWindow: opens('file-maintenance', tool),
  openDesktopShortcutsWindow: opens('desktop-shortcuts', tool),
};
