/*
 * Checks how quick actions and hotkeys are read, filled up, stored and inherited, and which key
 * presses count as hotkeys. Small objects with `getItem` and `setItem` take the place of the
 * browser's storage, so no page is needed.
 */
import { expect, test } from 'vitest';
import {
  hotkeyFromKeyEvent,
  inheritShortcuts,
  readHotkeys,
  readQuickActionIds,
  writeHotkeys,
  type KeyPress,
} from './quick-actions.ts';

/**
 * Answers with the same text for any key and forgets what is written.
 */
const storageOf = (value: string | null) => ({ getItem: () => value, setItem: () => undefined });

// Nothing stored, broken JSON and a value that is no array all give the defaults. In the last case
// the repeated and the unknown id drop out, and the first three defaults fill the gaps.
test.each([
  { stored: null, ids: ['salesInvoice', 'receiptVoucher', 'accountDirectory', 'materialCard'] },
  { stored: '{"broken', ids: ['salesInvoice', 'receiptVoucher', 'accountDirectory', 'materialCard'] },
  { stored: '{"0":"x"}', ids: ['salesInvoice', 'receiptVoucher', 'accountDirectory', 'materialCard'] },
  {
    stored: '["journalEntry","journalEntry","unknown"]',
    ids: ['journalEntry', 'salesInvoice', 'receiptVoucher', 'accountDirectory'],
  },
])('four different quick actions come of $stored', ({ stored, ids }) => {
  expect(readQuickActionIds(storageOf(stored), 'MorDb001')).toEqual(ids);
});

test('hotkeys are kept for one company, and a storage that is full costs nothing else', () => {
  const kept = new Map<string, string>();
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  };
  const hotkeys = ['F1', 'Ctrl+1', 'Ctrl+2', 'Ctrl+3'];
  // F1 takes a slot, so the default `Ctrl+4` no longer fits.
  expect(writeHotkeys(storage, ' MorDb001', ['F1', 'ctrl+1'])).toEqual(hotkeys);
  // The company's name is trimmed and put in lower case for the key, so other spellings find the
  // same entry.
  expect([...kept.keys()]).toEqual(['morvane:workspace-keyboard-shortcuts:mordb001']);
  expect(readHotkeys(storage, 'MORDB001')).toEqual(hotkeys);
  inheritShortcuts(storage, 'MorDb002', 'MorDb001');
  expect(readHotkeys(storage, 'MorDb002')).toEqual(hotkeys);
  // Once a company has hotkeys of its own, inheriting again must leave them alone.
  writeHotkeys(storage, 'MorDb002', ['F4']);
  inheritShortcuts(storage, 'MorDb002', 'MorDb001');
  expect(readHotkeys(storage, 'MorDb002')[0]).toBe('F4');
  expect(readHotkeys(storage, '')).toEqual(['Ctrl+1', 'Ctrl+2', 'Ctrl+3', 'Ctrl+4']);
  // A failed write must not reach the caller, who still gets the full list.
  const full = {
    ...storage,
    setItem: () => {
      throw new Error('full');
    },
  };
  expect(writeHotkeys(full, 'MorDb001', hotkeys)).toEqual(hotkeys);
});

const held = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false };
const [ctrl, alt, shift] = [{ ctrlKey: true }, { altKey: true }, { shiftKey: true }];

// The place of the key wins over what it types: `Digit3` counts as 3 even when it types # or an
// Arabic digit, and `Numpad7` as 7 even when it means Home.
test.each<[string, Partial<KeyPress>]>([
  ['F2', { code: 'F2', key: 'F2' }],
  ['', { code: 'F2', key: 'F2', ...ctrl }],
  ['', { code: 'F5', key: 'F5' }],
  ['Ctrl+Shift+3', { code: 'Digit3', key: '#', ...ctrl, ...shift }],
  ['Ctrl+Alt+3', { code: 'Digit3', key: '٣', ...ctrl, ...alt }],
  ['Alt+7', { code: 'Numpad7', key: 'Home', ...alt }],
  ['', { code: 'Digit3', key: '3', ...shift }],
  ['', { code: 'Digit3', key: '3', ...alt, ...shift }],
  ['', { code: 'Digit3', key: '3', ...ctrl, ...alt, ...shift }],
  ['', { code: 'Digit0', key: '0', ...ctrl }],
  ['', { code: 'ControlLeft', key: 'Control', ...ctrl }],
  ['', { code: 'Digit1', key: '1', ...ctrl, metaKey: true }],
])('"%s" is the hotkey of %j', (hotkey, press) => {
  // The press is spread last, so it overrides the released modifiers.
  expect(hotkeyFromKeyEvent({ code: '', key: '', ...held, ...press })).toBe(hotkey);
});
