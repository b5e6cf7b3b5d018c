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
import { withArgument, withoutArgument } from './forms.ts';
import type { CompanyFile } from './records.ts';

/** What the caller knows of it; ids may be numbers. */
type Known<Name extends string> = { [Key in Name]?: string | number };
type Period = 'fromDate' | 'toDate';
type Customer = 'customerId' | 'customerNumber' | 'customerName';
type Account = 'accountId' | 'accountNumber' | 'accountName';
type Material = 'materialId' | 'materialNumber' | 'materialName';
type Group = 'groupId' | 'groupNumber' | 'groupName';

/** Ids of the kinds of documents to show; all without them. */
type Sources = { sources?: readonly string[] };
type LedgerRequest = Sources & { showInvoiceDetails?: boolean } & Known<
    Period | Account | Customer | 'currencyName'
  >;
type FinalAccountRequest = Sources &
  Known<Period | 'accountType' | 'warehouseName' | 'currencyName' | 'equivalentRate' | 'exchangeRate'> &
  Known<'inventoryPricingPolicy' | 'revaluationType'>;
type MaterialStatementRequest = { showWarehouse?: boolean; showUnit?: boolean } & Known<
  Period | Account | Material | 'warehouseName' | 'unitName' | 'currencyName' | 'reportTitle'
>;

const plain = withoutArgument<void>();
const tool = withoutArgument<true>();
const guarded = withoutArgument<boolean>();
const invoice = withArgument<Known<keyof InvoiceOpenRequest> | void, void>();
const stockDocument = withArgument<Known<keyof DocumentOpenRequest> | void, void>();
const entry = withArgument<Known<keyof EntryOpenRequest> | void, void>();
const search = withArgument<Known<'search'> | void, void>();

export const openingRequests = {
  // Company files and sign-in
  openProviderWindow: plain,
  openCreateFilesWindow: guarded,
  openDatabaseWindow: guarded,
  openPasswordWindow: withArgument<CompanyFile | void, boolean>(),
  openChangePasswordWindow: guarded,
  openUserManagementWindow: guarded,
  openActiveUsersWindow: guarded,
  /** "create" or "restore". */
  openBackupActionWindow: withArgument<string, true>(),
  openQuitConfirmWindow: plain,
  openOfflineSyncQueueWindow: tool,

  // Documents
  openPurchaseInvoiceWindow: invoice,
  openSalesInvoiceWindow: invoice,
  openReturnPurchaseInvoiceWindow: invoice,
  openReturnSalesInvoiceWindow: invoice,
  openSalesOrderInboxWindow: plain,
  openTransferOperationWindow: stockDocument,
  openBeginningInventoryWindow: stockDocument,
  openManufacturingOperationWindow: stockDocument,
  openManufacturingBomCardWindow: withArgument<Known<keyof ManufacturingBomCardRequest> | void, void>(),
  openManufacturingBomDirectoryWindow: plain,
  /** Asks for the period first. */
  openManufacturingMovementsWindow: withArgument<Known<Period> | void, void>(),
  openManufacturingMovementsPreviewWindow: withArgument<Known<Period> | void, true>(),
  openJournalEntryWindow: entry,
  openOpeningEntryWindow: entry,
  openPaymentVoucherWindow: entry,
  openReceiptVoucherWindow: entry,
  openDailyVoucherWindow: entry,

  // Master data
  openAccountCardWindow: withArgument<Known<keyof AccountCardPrefill> | void, void>(),
  openPartyCardWindow: withArgument<Known<Account | 'partyType' | 'currencyName' | 'notes'> | void, void>(),
  openAccountDirectoryWindow: withArgument<Known<'search' | 'partyType' | 'title'> | void, void>(),
  openAccountPickerWindow: withArgument<Known<'search' | 'partyType'> | void, void>(),
  openCostCenterDirectoryWindow: plain,
  openCostCenterPickerWindow: search,
  openCostCenterReportWindow: withArgument<Known<'reportType' | 'title'> | void, void>(),
  openMaterialCardWindow: withArgument<Known<keyof MaterialCardPrefill> | void, void>(),
  openMaterialGroupWindow: withArgument<Known<keyof MaterialGroupCardRequest> | void, void>(),
  openMaterialGroupPickerWindow: search,
  openMaterialPickerWindow: withArgument<Known<'search' | 'warehouseName'> | void, void>(),
  openMaterialDirectoryWindow: search,
  openWarehouseCardWindow: plain,
  openWarehouseDirectoryWindow: search,
  openWarehousePickerWindow: search,
  openWarehouseStockWindow: withArgument<
    Known<'warehouseId' | 'warehouseNumber' | 'warehouseName'> | void,
    void
  >(),
  openCurrencyRatesWindow: plain,
  openCurrencyBulletinWindow: plain,
  openCurrencyEditorWindow: plain,
  openCurrencyPickerWindow: withArgument<Known<'search' | 'rowKey'> | void, void>(),

  // Reports: a selector asks for the filters, and opens the report with them
  openLedgerSelectorWindow: plain,
  openTrialBalanceSelectorWindow: plain,
  openFinalAccountSelectorWindow: withArgument<Known<'accountType'> | void, void>(),
  openCustomerStatementWindow: plain,
  openCustomerBalancesWindow: plain,
  openAccountBalancesWindow: plain,
  openLedgerPreviewWindow: withArgument<LedgerRequest, void>(),
  openTrialBalancePreviewWindow: withArgument<Sources & Known<Period | Account | 'currencyName'>, void>(),
  openFinalAccountPreviewWindow: withArgument<FinalAccountRequest, void>(),
  openMaterialStatementWindow: withArgument<MaterialStatementRequest | void, void>(),
  openMaterialStatementPreviewWindow: withArgument<MaterialStatementRequest | void, void>(),
  openMaterialReportSelectorWindow: withArgument<Known<'reportType'> | void, void>(),
  openMaterialReportWindow: withArgument<Known<'reportType' | Period | Customer | Material | Group>, void>(),

  // Tools
  /** Which view it shows. */
  openAccountingControlWindow: withArgument<string | void, void>(),
  openBalanceRolloverWindow: tool,
  openDocumentPatternsWindow: tool,
  openFileMaintenanceWindow: tool,
  openDesktopShortcutsWindow: tool,
};
