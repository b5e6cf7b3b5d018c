/** The four quick actions of a company's workspace and their hotkeys: what can be chosen, and how it is kept. */

import { cleanText } from '../../shared/values.ts';
import type { IconName } from '../controls/icon.tsx';
import {
  hotkeysStorageKey,
  quickActionsStorageKey,
  readStored,
  writeStored,
  type PageStorage,
} from '../page-storage.ts';

export interface QuickAction {
  /** Of the main menu. */
  action: string;
  /**
   * May differ from the label of the same action in the main menu.
   */
  label: string;
  icon: IconName;
}

/**
 * The order counts: the first four are the defaults, and the rest fill gaps from the top down.
 */
export const QUICK_ACTIONS: readonly QuickAction[] = [
  { action: 'salesInvoice', label: 'فاتورة مبيعات', icon: 'invoice' },
  { action: 'receiptVoucher', label: 'سند قبض', icon: 'receipt' },
  { action: 'accountDirectory', label: 'شجرة الحسابات', icon: 'tree' },
  { action: 'materialCard', label: 'مادة جديدة', icon: 'material' },
  { action: 'purchaseInvoice', label: 'فاتورة شراء', icon: 'invoice' },
  { action: 'returnSalesInvoice', label: 'مردود مبيعات', icon: 'undo' },
  { action: 'returnPurchaseInvoice', label: 'مردود شراء', icon: 'undo' },
  { action: 'paymentVoucher', label: 'سند دفع', icon: 'payment' },
  { action: 'journalEntry', label: 'قيد يومية', icon: 'journal' },
  { action: 'accountCard', label: 'بطاقة حساب', icon: 'account' },
  { action: 'partyCard', label: 'بطاقة زبون أو مورد', icon: 'user' },
  { action: 'materialDirectory', label: 'دليل المواد', icon: 'material' },
  { action: 'warehouseCard', label: 'بطاقة مستودع', icon: 'warehouse' },
  { action: 'customerStatement', label: 'كشف حساب زبون', icon: 'report' },
  { action: 'ledgerSelector', label: 'دفتر الأستاذ', icon: 'ledger' },
  { action: 'currencyRates', label: 'أسعار الصرف', icon: 'currency' },
];

export const QUICK_ACTION_IDS = QUICK_ACTIONS.map(({ action }) => action);
export const DEFAULT_QUICK_ACTION_IDS = QUICK_ACTION_IDS.slice(0, 4);

const digits = ['1', '2', '3', '4', '5', '6', '7', '8', '9'];
/**
 * Forty in all: four function keys, and nine digits with each of four ways of holding modifiers.
 * The spelling must match what `hotkeyFromKeyEvent` builds, with Ctrl before Alt before Shift, or
 * a press would never be found here.
 */
export const ALLOWED_QUICK_ACTION_HOTKEYS: readonly string[] = [
  ...['F1', 'F2', 'F3', 'F4'],
  ...['Ctrl', 'Alt', 'Ctrl+Shift', 'Ctrl+Alt'].flatMap((held) => digits.map((digit) => `${held}+${digit}`)),
];
export const DEFAULT_QUICK_ACTION_HOTKEYS = ['Ctrl+1', 'Ctrl+2', 'Ctrl+3', 'Ctrl+4'];

/** Four different values of the table, whatever is given: gaps are filled with the defaults, then with the rest. */
function fillSlots(given: unknown, defaults: readonly string[], allowed: readonly string[]): string[] {
  // What was given comes first and so wins over the defaults. Anything but an array counts as
  // nothing given.
  const candidates = [...(Array.isArray(given) ? given : []), ...defaults, ...allowed].map(cleanText);
  // The set keeps the first of equal values. Dropped values leave no hole, and later ones move up:
  // hotkeys `['x', 'F2']` become F2, `Ctrl+1`, `Ctrl+2`, `Ctrl+3`. Four results need at least four
  // different values in `allowed`.
  return [...new Set(candidates.filter((value) => allowed.includes(value)))].slice(0, 4);
}

/**
 * A caller may narrow `allowed`; defaults outside it are then passed over as well.
 */
export const normalizeQuickActionIds = (
  ids: unknown,
  allowed: readonly string[] = QUICK_ACTION_IDS,
  defaults: readonly string[] = DEFAULT_QUICK_ACTION_IDS,
): string[] => fillSlots(ids, defaults, allowed);

export const normalizeHotkeys = (
  hotkeys: unknown,
  allowed: readonly string[] = ALLOWED_QUICK_ACTION_HOTKEYS,
  defaults: readonly string[] = DEFAULT_QUICK_ACTION_HOTKEYS,
): string[] => fillSlots(hotkeys, defaults, allowed);

/**
 * The lookup cannot miss, because normalising lets through only ids taken from `QUICK_ACTIONS`.
 */
export const resolveQuickActions = (ids: unknown): QuickAction[] =>
  normalizeQuickActionIds(ids).map((id) => QUICK_ACTIONS.find(({ action }) => action === id)!);

/**
 * Normalised on reading as well as on writing, so a damaged entry or an id that is no longer
 * offered still gives four actions.
 */
export const readQuickActionIds = (storage: PageStorage, databaseName: string): string[] =>
  normalizeQuickActionIds(readStored(storage, quickActionsStorageKey(databaseName)));

export const readHotkeys = (storage: PageStorage, databaseName: string): string[] =>
  normalizeHotkeys(readStored(storage, hotkeysStorageKey(databaseName)));

/** The file of a new year begins with those of the last. */
export function inheritShortcuts(storage: PageStorage, databaseName: string, previous: string): void {
  // Actions and hotkeys are judged apart: a company that has only one of the two still inherits
  // the other.
  for (const keyOf of [quickActionsStorageKey, hotkeysStorageKey]) {
    const known = readStored(storage, keyOf(previous));
    // The value is copied as it was stored; the readers normalise it later.
    if (known && !readStored(storage, keyOf(databaseName))) writeStored(storage, keyOf(databaseName), known);
  }
}

/**
 * Returns what was kept after normalising, which may differ from what was given. Callers should go
 * on with this list.
 */
export function writeQuickActionIds(storage: PageStorage, databaseName: string, ids: unknown): string[] {
  const written = normalizeQuickActionIds(ids);
  writeStored(storage, quickActionsStorageKey(databaseName), written);
  return written;
}

/**
 * The list comes back even when the storage refuses the write, so the hotkeys can still be used.
 */
export function writeHotkeys(storage: PageStorage, databaseName: string, hotkeys: unknown): string[] {
  const written = normalizeHotkeys(hotkeys);
  writeStored(storage, hotkeysStorageKey(databaseName), written);
  return written;
}

/**
 * Just the fields that are read, so that a plain object will do in place of a real event.
 */
export type KeyPress = Pick<KeyboardEvent, 'code' | 'key' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>;

/** Empty when the press is no hotkey. The place of the key counts, so that it is the same on every keyboard layout. */
export function hotkeyFromKeyEvent({ code, key, ctrlKey, altKey, shiftKey, metaKey }: KeyPress): string {
  if (metaKey) return '';
  // Function keys are tried first, by place or by name. Then comes the digit by its place, and
  // only then the digit that was typed, for events whose code names no digit key.
  const pressed =
    [code, key].find((name) => /^F[1-4]$/.test(name)) ??
    /^(?:Digit|Numpad)([1-9])$/.exec(code)?.[1] ??
    /^[1-9]$/.exec(key)?.[0];
  const held = [ctrlKey && 'Ctrl', altKey && 'Alt', shiftKey && 'Shift'];
  // Released modifiers and a missing key fall out here. Ctrl and Shift with `Digit3` give
  // `Ctrl+Shift+3`; Ctrl alone gives `Ctrl`.
  const hotkey = [...held, pressed].filter(Boolean).join('+');
  // The table has the last word, so a bare 3, F5 or `Ctrl+F2` is no hotkey.
  return ALLOWED_QUICK_ACTION_HOTKEYS.includes(hotkey) ? hotkey : '';
}

export function eventMatchesHotkey(press: KeyPress, hotkey: string): boolean {
  const pressed = hotkeyFromKeyEvent(press);
  // Without the first test, any ordinary key would match a blank hotkey.
  return pressed !== '' && pressed === hotkey.trim();
}
