/** The change to a new fiscal year: a company file of its own, with what the year before has left. */
import { withArgument, withoutArgument, type BridgeResult } from './forms.ts';
import type { CompanyFile } from './records.ts';

export interface RolloverYear {
  code: string;
  dateFrom: string;
  dateTo: string;
}

interface Totals {
  debit: number;
  credit: number;
  difference: number;
  isBalanced: boolean;
}

/** All amounts are in base currency. */
export interface BalanceRolloverPreview {
  databaseName: string;
  baseCurrencyName: string;
  sourceYear: RolloverYear & { id: number; status: string };
  targetYear: RolloverYear;
  alreadyCompleted: boolean;
  completedAt: string | null;
  trialBalance: Totals;
  /** As it is when the year's result goes to an account of its own. */
  openingBalance: Totals & {
    rows: number;
    accounts: { accountNumber: string; accountName: string; debit: number; credit: number }[];
  };
  netProfit: number;
  inventory: {
    rows: number;
    warehouses: number;
    value: number;
    negativeRows: number;
    items: { warehouseName: string; itemName: string; unitName: string; quantity: number; value: number }[];
  };
  /** What the new file doesn't take over, beside the documents of the year. */
  staysBehind: {
    /** Vouchers of the year that nobody has posted. */
    drafts: number;
    /** Dated after the year. */
    laterDocuments: number;
    /** Numbers of some of them. */
    firstLater: string[];
    waitingOrders: number;
    openProductionOrders: number;
  };
  targetDatabaseName: string;
  targetDescriptiveName: string;
}

/** What is left out counts as true; names that are empty are chosen by the host. */
export interface BalanceRolloverOptions {
  rolloverBalances?: boolean;
  rolloverInventory?: boolean;
  auditTrialBalance?: boolean;
  auditInventory?: boolean;
  targetDescriptiveName?: string;
  targetDatabaseName?: string;
  /** Takes what the year has earned or lost; needed for the balances. */
  retainedAccountId?: number | string | null;
  /** Changes nothing: cards are copied whole. */
  processExpiryDates?: boolean;
}

export interface RolloverOpeningEntry extends Totals {
  id: number;
  entryNumber: string;
  rows: number;
}

export interface BalanceRolloverResult {
  sourceYear: string;
  targetYear: string;
  openingEntry: RolloverOpeningEntry | null;
  inventoryEntries: number;
  targetDatabaseName: string;
  targetDescriptiveName: string;
  targetCompany: CompanyFile;
  /** Rows by table. */
  copiedMasterData: Record<string, number>;
  retainedAccount: { id: number; accountNumber: string; accountName: string } | null;
  backupCreated: boolean;
  /** With it the year can be opened again, if it was ended by mistake. */
  backupPath: string;
}

export const balanceRolloverRequests = {
  /** The last day of the open file's year, until that is ended. */
  correctFileYear: withArgument<string, BridgeResult>(),
  getBalanceRolloverPreview: withoutArgument<BridgeResult<{ preview: BalanceRolloverPreview }>>(),
  /** Asks for the consent first. A moment after the answer the new file is the open one. */
  runBalanceRollover: withArgument<
    BalanceRolloverOptions,
    BridgeResult<{ cancelled: true } | { cancelled?: never; result: BalanceRolloverResult }>
  >(),
};
