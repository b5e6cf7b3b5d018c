/*
 * Runs the main window in a real page and checks that its parts follow the host. `openPage` takes
 * the answers that the host gives by method name, and returns the page with a record of its
 * requests and `emit`, which plays a host event. The tests act through keys, clicks and events,
 * then compare what the page shows or has asked for. Much of this arrives late, so they poll or
 * wait for it before they go on.
 */
import { expect, test } from 'vitest';
import { findAccessibilityFaults, openPage } from '../../../tests/open-page.ts';
import type { MenuOverlayRequest } from '../../contract/application.ts';
import { itemAt, rowAfterKey } from './menu-keys.ts';
import { menuItems } from './menus.ts';

const company = {
  name: 'ملفات الشركة لعام 2026',
  file: 'MorDb001.mdf',
  database: 'MorDb001',
  provider: 'sqlserver',
  currencyName: 'USD',
};
/**
 * The answers of a host with a company open and no choice of another under way.
 */
const open = { hasActiveDatabase: true, getActiveDatabase: company, getDatabaseSelectionState: false };
const size = { width: 1366, height: 768 };

test('menus work with the keyboard alone', async () => {
  const { page, requests, emit } = await openPage('main', { ...open, openMenuOverlay: true }, size);
  await page.getByRole('main', { name: 'لوحة الشركة' }).waitFor();
  // The menu and the path of its marked row, as last sent to the host. Earlier requests stay in
  // the record, so the search runs from the end.
  const shown = () => {
    const { menu, markedRow } = requests.findLast(({ name }) => name === 'openMenuOverlay')!
      .argument as MenuOverlayRequest;
    return [menu, ...markedRow];
  };
  const menuOf = (name: string) => page.getByRole('button', { name, exact: true });

  const items = menuItems('إدارة', []);
  // Worked out with the functions of the shell itself, so that the test holds when rows are moved.
  const first = rowAfterKey(items, [], 'Home', true)!;
  await page.keyboard.press('F10');
  // F10 puts the focus on the first menu. The bar runs from right to left, so the right arrow
  // steps back from there and comes round to the last menu. This moves the focus only and opens
  // nothing.
  await page.keyboard.press('ArrowRight');
  expect(await menuOf('إدارة').getAttribute('aria-expanded')).toBe('false');
  await page.keyboard.press('Enter');
  await expect.poll(shown).toEqual(['إدارة', ...first]);
  expect(await menuOf('إدارة').getAttribute('aria-expanded')).toBe('true');
  // The overlay is drawn apart from this page, so the marked row is also told in a status text.
  expect(await page.getByRole('status').first().textContent()).toBe(itemAt(items, first)!.label);
  expect(await findAccessibilityFaults(page)).toEqual([]);

  // The marked row has no submenu, so the left arrow goes on to the next menu, from the last round
  // to the first. It opens with no row marked.
  await page.keyboard.press('ArrowLeft');
  await expect.poll(shown).toEqual(['ملف']);
  await page.keyboard.press('ArrowUp');
  // Up from no mark goes to the last of seven rows, the one that quits.
  await expect.poll(shown).toEqual(['ملف', 6]);
  await page.keyboard.press('Escape');
  expect(await menuOf('ملف').getAttribute('aria-expanded')).toBe('false');
  // Escape leaves the focus on the menu's button. From there the up arrow opens the menu at its
  // last row, and Enter runs it.
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await expect
    .poll(() => requests.map(({ name }) => name).slice(-2))
    .toEqual(['openQuitConfirmWindow', 'closeMenuOverlay']);

  await menuOf('مواد').click();
  await expect.poll(shown).toEqual(['مواد']);
  // The host can close the overlay by itself, and the bar must not go on showing the menu as open.
  await emit('onMenuOverlayClosed', undefined);
  expect(await menuOf('مواد').getAttribute('aria-expanded')).toBe('false');
  // F10 begins at the first menu again, although another was used last.
  await page.keyboard.press('F10');
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('ملف');
});

test('the workspace follows the company: opened, being chosen, closed', async () => {
  const { page, emit } = await openPage('main', { hasActiveDatabase: false }, size);
  const menu = page.getByRole('button', { name: 'حسابات', exact: true });
  const workspace = page.getByRole('main', { name: 'لوحة الشركة' });
  await page.getByText('لا يوجد ملف شركة مفتوح').waitFor();
  expect(await findAccessibilityFaults(page)).toEqual([]);
  expect(await menu.isDisabled()).toBe(true);
  await emit('onActiveDatabaseChanged', company);
  await workspace.waitFor();
  expect(await menu.isEnabled()).toBe(true);
  // While a company is being chosen the workspace goes away, though no event has closed the
  // company.
  await emit('onDatabaseSelectionStateChanged', true);
  await workspace.waitFor({ state: 'detached' });
  expect(await menu.isDisabled()).toBe(true);
  // The workspace returns without a new company event, so the page must have kept the company.
  await emit('onDatabaseSelectionStateChanged', false);
  await workspace.waitFor();
  await emit('onActiveDatabaseChanged', null);
  await page.getByText('لا يوجد ملف شركة مفتوح').waitFor();
});

test('a window of an unknown name is the main one, and stands still while nothing may be written', async () => {
  // Every plain object inherits a property called `constructor`, so a careless lookup of windows
  // by name would find something here.
  const { page, emit } = await openPage('constructor', open);
  await page.getByRole('main', { name: 'لوحة الشركة' }).waitFor();
  const status = { state: 'idle', lastError: '', lastSyncedAt: '', localMode: false } as const;
  const isReadOnly = () => page.evaluate(() => document.documentElement.hasAttribute('data-read-only'));
  // Both ways are tried, because the mark has to go away again too.
  for (const readOnly of [true, false]) {
    await emit('onOfflineSyncStatus', { ...status, readOnly, pendingCount: 0, failedCount: 0 });
    await expect.poll(isReadOnly).toBe(readOnly);
  }
});

test('operations that wait on this desktop are told of, and shown with a click', async () => {
  const { page, timesAsked, emit } = await openPage(
    'main',
    { ...open, openOfflineSyncQueueWindow: true },
    size,
  );
  await page.getByRole('main', { name: 'لوحة الشركة' }).waitFor();
  const badge = page.getByRole('button', { name: 'عمليات المزامنة' });
  // With nothing waiting there is no badge at all.
  expect(await badge.count()).toBe(0);
  const status = {
    state: 'pending',
    lastError: '',
    lastSyncedAt: '',
    readOnly: false,
    localMode: false,
  } as const;
  await emit('onOfflineSyncStatus', { ...status, pendingCount: 2, failedCount: 1 });
  // Two pending and one failed are counted together.
  expect(await badge.innerText()).toBe('عمليات المزامنة: 3');
  // A picture is kept only when `SHOTS` names a folder.
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/shell.png` });
  await badge.click();
  await expect.poll(() => timesAsked('openOfflineSyncQueueWindow')).toBe(1);
});

test('a session is kept alive in each company that opens', async () => {
  let offline = false;
  const { page, requests, emit } = await openPage('main', {
    ...open,
    // A function rather than a fixed answer, so that a later beat sees the changed `offline`.
    heartbeatActiveSession: () => ({ ok: true, offline }),
  });
  const beats = () => requests.filter(({ name }) => name === 'heartbeatActiveSession').length;
  await expect.poll(beats).toBe(1);
  await page.getByText('قاعدة البيانات متصلة').waitFor();
  offline = true;
  await emit('onActiveDatabaseChanged', { ...company, database: 'MorDb002' });
  // The change of company brings the second beat, and its answer changes the text on the page.
  await expect.poll(beats).toBe(2);
  await page.getByText('انقطع الاتصال بقاعدة البيانات').waitFor();
});

test('windows put away come back from the dock, and an open menu stays', async () => {
  const { page, lastArgument, emit } = await openPage('main', { ...open, openMenuOverlay: true });
  await page.getByRole('button', { name: 'ملف', exact: true }).click();
  await emit('onMinimizedWindowsChanged', [
    { id: 4, title: 'دليل المواد' },
    { id: 9, title: '' },
  ]);
  // Found by the word that the dock shows for a window without a title, so the id asked for must
  // be 9.
  await page.getByRole('group', { name: 'النوافذ المصغرة' }).getByRole('button', { name: 'نافذة' }).click();
  await expect.poll(() => lastArgument('restoreMinimizedWindow')).toBe(9);
});
