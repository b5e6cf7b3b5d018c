/**
 * Every window but the main one, by its route. `ready` wakes a window up: the menu entries, quick actions and hotkeys of
 * one that is `planned` are disabled, and the host doesn't open it. A new screen changes its word here.
 */
const windows = {
  'menu-overlay': 'ready',
  'desktop-shortcuts': 'ready',
  'quit-confirm': 'ready',
  'date-picker': 'ready',

  provider: 'ready',
  'open-database': 'ready',
  'create-files': 'ready',
  password: 'ready',
  'change-password': 'ready',
  'user-management': 'ready',
  'active-users': 'ready',
  'backup-action': 'ready',
  'offline-sync-queue': 'ready',
  'file-maintenance': 'ready',

  'account-card': 'ready',
  'account-directory': 'ready',
  'account-picker': 'ready',
  'party-card': 'ready',
  'cost-center-directory': 'ready',
  'cost-center-picker': 'ready',
  'cost-center-report': 'ready',

  'material-card': 'ready',
  'material-directory': 'ready',
  'material-picker': 'ready',
  'material-group': 'ready',
  'material-group-picker': 'ready',
  'warehouse-card': 'ready',
  'warehouse-directory': 'ready',
  'warehouse-picker': 'ready',
  'warehouse-stock': 'ready',

  'currency-rates': 'ready',
  'currency-editor': 'ready',
  'currency-bulletin': 'ready',
  'currency-picker': 'ready',

  'purchase-invoice': 'ready',
  'sales-invoice': 'ready',
  'return-purchase-invoice': 'ready',
  'return-sales-invoice': 'ready',
  'sales-order-inbox': 'ready',
  'document-patterns': 'ready',

  'journal-entry': 'ready',
  'opening-entry': 'ready',
  'payment-voucher': 'ready',
  'receipt-voucher': 'ready',
  'daily-voucher': 'ready',

  'transfer-operation': 'ready',
  'beginning-inventory': 'ready',
  'manufacturing-operation': 'ready',
  'manufacturing-bom-card': 'ready',
  'manufacturing-bom-directory': 'ready',

  'accounting-control': 'ready',
  'balance-rollover': 'ready',

  'ledger-selector': 'ready',
  'ledger-preview': 'ready',
  'trial-balance-selector': 'ready',
  'trial-balance-preview': 'ready',
  'final-account-selector': 'ready',
  'final-account-preview': 'ready',
  'customer-statement': 'ready',
  'customer-balances': 'ready',
  'account-balances': 'ready',

  'material-statement-selector': 'ready',
  'material-statement': 'ready',
  'material-report-selector': 'ready',
  'material-report': 'ready',
  'manufacturing-movements-selector': 'ready',
  'manufacturing-movements': 'ready',
} as const satisfies Record<string, 'ready' | 'planned'>;

/**
 * The union of the table's keys, so a row added or taken out above changes the type by itself.
 * `satisfies` checks the words of the table without widening its keys to plain strings: with a
 * `Record<string, ...>` annotation in its place, this would be `string` and a misspelt route would
 * compile. The main window has no row and so is no `WindowRoute`.
 */
export type WindowRoute = keyof typeof windows;

/**
 * Looks the route up in the table and compares its word, so a row set to `planned` turns the
 * answer to false with no change here. While all rows say `ready`, every `WindowRoute` gets true.
 * Types don't hold at run time: a text from elsewhere that was cast to a route and has no row
 * finds no such word, and gets false instead of an exception.
 */
export const hasScreen = (route: WindowRoute): boolean => windows[route] === 'ready';
