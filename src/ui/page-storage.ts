/**
 * What pages keep on this computer for the user: preferences and caches that can be lost without harm, never company
 * data. All windows share it. Every key of the program stands here, so that no two screens use the same.
 */

import { cleanText } from '../shared/values.ts';

export type PageStorage = Pick<Storage, 'getItem' | 'setItem'>;

const ofCompany = (name: string) => (databaseName: string) =>
  `morvane:${name}:${cleanText(databaseName).toLowerCase() || 'default'}`;

export const quickActionsStorageKey = ofCompany('workspace-quick-actions');
export const hotkeysStorageKey = ofCompany('workspace-keyboard-shortcuts');
export const lastUserNameKey = ofCompany('last-user-name');
export const workspaceBalanceCacheKey = ofCompany('workspace-account-shortcut-balances-v5');

export const ACCOUNT_TREE_WIDTH_STORAGE_KEY = 'morvane.account-directory.tree-width';
export const MODEL_TREE_WIDTH_STORAGE_KEY = 'morvane.manufacturing-bom-directory.tree-width';
export const MATERIAL_TREE_WIDTH_STORAGE_KEY = 'morvane.material-directory.tree-width';
/** Of any company: for one that is opened here for the first time. */
export const LAST_USER_NAME_KEY = 'morvane.last-user-name';
export const CUSTOMER_BALANCE_ROWS_KEY = 'morvane.customerBalanceRowsCache.v3';

/** Null for whatever is missing or can't be read. */
export function readStored(storage: PageStorage, key: string): unknown {
  try {
    return JSON.parse(storage.getItem(key) ?? 'null') as unknown;
  } catch {
    return null;
  }
}

/** A full or locked storage costs the user a preference, and nothing else. */
export function writeStored(storage: PageStorage, key: string, value: unknown): void {
  try {
    storage.setItem(key, JSON.stringify(value));
  } catch {
    // see above
  }
}
