/*
 * Checks the menu tables together with the code that runs their actions and the code that moves a
 * keyboard mark through them. A proxy takes the place of the host's window object and notes every
 * call in `sent`, which starts empty for each test, so that whole requests can be compared. The
 * other tests need no host: they ask which rows are enabled, which rows a company adds, and where
 * a series of keys leads.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DocumentPattern } from '../../shared/documents/document-patterns.ts';
import { commands, isMenuActionEnabled, runMenuAction } from './menu-actions.ts';
import { itemAt, rowAfterKey, type MarkedRow } from './menu-keys.ts';
import { MAIN_MENU_ITEMS, menuItems, type MenuItem } from './menus.ts';

let sent: unknown[][] = [];
beforeEach(() => {
  sent = [];
  globalThis.morvaneWindow = new Proxy(
    {},
    {
      // Whatever method is asked for exists. A call without an argument is noted as the name
      // alone, so that `['openSalesInvoiceWindow']` can be compared exactly.
      get: (_, name) => (argument?: unknown) => sent.push(argument === undefined ? [name] : [name, argument]),
    },
  );
});
afterEach(() => {
  globalThis.morvaneWindow = undefined;
});

/**
 * The default name applies only when `names` is left out: `pattern('1', 'sales')` is labelled 1,
 * while a given object replaces the default whole.
 */
const pattern = (id: string, documentType: string, names: Partial<DocumentPattern> = { nameAr: id }) =>
  ({ id, documentType, ...names }) as DocumentPattern;

const rows = Object.values(MAIN_MENU_ITEMS).flat();
/**
 * Submenus are opened up one level, which is as deep as the table goes.
 */
const everyItem = rows.flatMap((item) => [item, ...(item.children ?? [])]);

test('every entry of the menus opens something', () => {
  // A parent passes because its children do the opening. The one row expected here has neither
  // children nor an action.
  const inert = everyItem.filter(({ action, children }) => !children && !commands[action ?? '']);
  expect(inert.map(({ label }) => label)).toEqual(['التشغيل']);
});

test.each<[string, Partial<MenuItem>, unknown[]]>([
  ['a plain window', { action: 'salesInvoice' }, ['openSalesInvoiceWindow']],
  ['a window with a fixed request', { action: 'createBackup' }, ['openBackupActionWindow', 'create']],
  [
    'a cost centre report, with the title of its entry',
    { action: 'costCenterReport', reportType: 'trial', label: 'ميزان' },
    ['openCostCenterReportWindow', { reportType: 'trial', title: 'ميزان' }],
  ],
  [
    "a document of the company's own type",
    { action: 'customDocument', documentType: 'journal', patternId: '7' },
    ['openDailyVoucherWindow', { patternId: '7' }],
  ],
])('an entry opens %s', (_, item, request) => {
  expect(runMenuAction(item, { hasActiveCompany: true })).toBe(true);
  expect(sent).toEqual([request]);
});

test('without a company only four commands work', () => {
  const enabled = everyItem.filter((item) => isMenuActionEnabled(item, false)).map(({ action }) => action);
  expect(enabled).toEqual(['createFiles', 'openDatabase', 'providerSettings', 'quitProgram']);
  // Left without its second argument, the call counts as having no company, and must send nothing.
  expect(runMenuAction({ action: 'closeDatabase' })).toBe(false);
  expect(sent).toEqual([]);
});

test("the company's own document types follow, each group below a line", () => {
  const patterns = [
    pattern('1', 'sales'),
    pattern('2', 'beginningInventory', { nameAr: ' ', nameEn: 'Opening stock' }),
    pattern('3', 'sales'),
    pattern('4', 'endingInventory'),
    pattern('5', 'receipt'),
  ];
  // The fixed rows come first, so cutting off their number leaves the company's own. A dash shows
  // the line above a row.
  const added = (menu: string) =>
    menuItems(menu, patterns)
      .slice(MAIN_MENU_ITEMS[menu]!.length)
      .map(({ label, separated }) => (separated ? `— ${label}` : label));
  // Pattern 2 has a blank Arabic name and falls back to the English one. Pattern 4 is of a type
  // that no menu takes, so it is missing.
  expect(added('فاتورة')).toEqual(['— 1', '3', '— Opening stock']);
  expect(added('سندات')).toEqual(['— 5']);
});

test('the keyboard passes over disabled rows, and into submenus and out again', () => {
  const walk = (menu: string, hasActiveCompany: boolean, ...keys: string[]) => {
    const items = MAIN_MENU_ITEMS[menu]!;
    let marked: MarkedRow | null = [];
    // Once a key leads out of the menu the mark is null, and later keys leave it so.
    for (const key of keys) marked = marked && rowAfterKey(items, marked, key, hasActiveCompany);
    return marked && itemAt(items, marked)?.label;
  };
  expect(walk('ملف', false, 'End')).toBe('إنهاء البرنامج');
  // Backup, restore and close need a company, so the mark jumps from row 6 to row 2.
  expect(walk('ملف', false, 'End', 'ArrowUp')).toBe('المزود');
  expect(walk('ملف', false, 'End', 'ArrowDown')).toBe('جديد');
  const accounts = (...keys: string[]) => walk('حسابات', true, ...keys);
  expect(accounts('ArrowDown')).toBe('بطاقة حساب');
  expect(accounts('ArrowDown', 'ArrowUp')).toBe('الحسابات الختامية');
  // Up from no mark gives the last row, left enters its submenu, and up from the first child goes
  // round to the last.
  expect(accounts('ArrowUp', 'ArrowLeft', 'ArrowUp')).toBe('التشغيل');
  expect(accounts('Home', 'ArrowDown', 'ArrowDown', 'ArrowLeft')).toBe('دليل مراكز الكلفة');
  expect(accounts('Home', 'ArrowDown', 'ArrowDown', 'ArrowLeft', 'ArrowRight')).toBe('مراكز الكلفة');
  // A row without children has no submenu to enter or leave, so both side keys give null.
  expect(accounts('ArrowDown', 'ArrowLeft')).toBeNull();
  expect(accounts('ArrowDown', 'ArrowRight')).toBeNull();
});
