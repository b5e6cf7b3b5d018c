import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DesktopWindow, FileQuestion } from '../../../platform/desktop/types.ts';
import type { RequestName } from '../../contract/bridge.ts';
import type { WindowRoute } from '../../contract/screens.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { getOpenWindow, getOpenWindows } from '../windows/children.ts';
import { answerRequest } from './index.ts';

let host: TestDesktop;
let folder: string;
let chosenPath: string | null;
const fileQuestions: FileQuestion[] = [];
const openPath = vi.fn(() => Promise.reject(new Error('no program for it')));

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval'] });
  folder = await mkdtemp(join(tmpdir(), 'morvane-'));
  fileQuestions.length = 0;
  host = startTestDesktop({
    folders: { userData: '', documents: '', downloads: '/downloads' },
    saveFile(question) {
      fileQuestions.push(question);
      return Promise.resolve(chosenPath);
    },
    openPath,
  });
});

afterEach(async () => {
  host.main.close();
  await settled();
  vi.useRealTimers();
  await rm(folder, { recursive: true });
});

const settled = () => new Promise((done) => setImmediate(done));
const ask = (from: DesktopWindow | null, name: RequestName, argument?: unknown) =>
  answerRequest(from, name, argument);

async function show(route: WindowRoute) {
  await settled();
  const window = getOpenWindow(route)!;
  host.load(window);
  ask(window, 'markWindowContentReady');
  await settled();
  return window;
}

async function open(name: RequestName, route: WindowRoute) {
  ask(host.main, name);
  return show(route);
}

async function close(window: DesktopWindow) {
  window.close();
  await settled();
  vi.advanceTimersByTime(100);
  await settled();
}

/** Window, event and payload since the last look. */
const heard = () => host.sent.splice(0).map(({ window, event, payload }) => [window, event, payload]);

test.each<[RequestName, RequestName, WindowRoute, string]>([
  ['openAccountPickerWindow', 'selectAccountCard', 'account-picker', 'onAccountSelected'],
  ['openCostCenterPickerWindow', 'selectCostCenter', 'cost-center-picker', 'onCostCenterSelected'],
  ['openCurrencyPickerWindow', 'selectCurrency', 'currency-picker', 'onCurrencySelected'],
  ['openMaterialPickerWindow', 'selectMaterialCard', 'material-picker', 'onMaterialSelected'],
  [
    'openMaterialGroupPickerWindow',
    'selectMaterialGroup',
    'material-group-picker',
    'onMaterialGroupSelected',
  ],
  ['openWarehousePickerWindow', 'selectWarehouseCard', 'warehouse-picker', 'onWarehouseSelected'],
])('%s serves the window that asked last, and once', async (opening, selection, route, event) => {
  const invoice = await open('openSalesInvoiceWindow', 'sales-invoice');
  const journal = await open('openJournalEntryWindow', 'journal-entry');
  ask(invoice, opening, { search: 'a' });
  const picker = await show(route);
  expect(host.address(picker)).toEqual({ window: route, search: 'a' });
  expect(picker.owner).toBe(invoice);
  heard();

  ask(journal, opening, {});
  expect(picker.owner).toBe(journal);
  expect(heard()).toMatchObject([
    [picker.id, 'onLookupSearchRequested', { window: route, search: '' }],
    [invoice.id, 'onLookupPickerCanceled', { pickerType: route, isTakenOver: true }],
  ]);

  const record = { id: 7 };
  expect(ask(host.main, selection, record)).toBe(true);
  expect(heard()).toEqual([]);
  ask(picker, selection, record);
  ask(picker, selection, { id: 8 });
  await settled();
  vi.advanceTimersByTime(100);
  await settled();
  expect(heard()).toEqual([[journal.id, event, record]]);
  expect(picker.destroyed).toBe(true);
  expect(host.desktop.focusedWindow).toBe(journal);

  // Whoever works elsewhere by then stays there.
  for (const next of [invoice, journal]) {
    host.click(invoice);
    ask(invoice, opening);
    const left = await show(route);
    if (next === journal) host.click(journal);
    left.close();
    expect(heard()).toEqual([[invoice.id, 'onLookupPickerCanceled', { pickerType: route }]]);
    expect(host.desktop.focusedWindow).toBe(next);
    vi.advanceTimersByTime(100);
    await settled();
    expect([left.destroyed, host.desktop.focusedWindow, heard()]).toEqual([true, next, []]);
  }
});

test('a card that was opened in a picker goes with it, unless something is typed there', async () => {
  const warehouse = await open('openWarehouseCardWindow', 'warehouse-card');
  const invoice = await open('openSalesInvoiceWindow', 'sales-invoice');
  ask(invoice, 'openWarehousePickerWindow');
  const ofWarehouses = await show('warehouse-picker');
  ask(ofWarehouses, 'openWarehouseCardWindow'); // open before
  ask(ofWarehouses, 'selectWarehouseCard', { id: 7 });

  ask(invoice, 'openAccountPickerWindow');
  const picker = await show('account-picker');
  const addAccount = (accountName: string) => {
    ask(picker, 'openAccountCardWindow', { action: 'new', accountName });
    return getOpenWindows('account-card').at(-1)!;
  };
  const [saved, typed] = [addAccount('بقالة الندى'), addAccount('مطعم الشام')];
  for (const window of [saved, typed]) host.load(window);
  ask(typed, 'setInvoiceDirtyState', true);
  ask(picker, 'selectAccountCard', { id: 7 });
  await settled();
  vi.advanceTimersByTime(100);
  expect([warehouse, saved, typed].map(({ destroyed }) => destroyed)).toEqual([false, true, false]);
  expect(host.desktop.focusedWindow).toBe(invoice);
});

test('a picker outlives nobody who waits for it', async () => {
  const invoice = await open('openSalesInvoiceWindow', 'sales-invoice');
  ask(invoice, 'openMaterialPickerWindow');
  const picker = await show('material-picker');
  await close(invoice);
  expect(picker.destroyed).toBe(true);
  heard();
  expect(ask(picker, 'selectMaterialCard', { id: 1 })).toBe(true);
  expect(heard()).toEqual([]);
});

// ---- PDF files of previews

const period = { fromDate: '2026/01/01', toDate: '2026-12-31' };

test.each<[RequestName, object, title: string, name: string]>([
  [
    'printLedgerPreview',
    { accountLabel: '131 - الصندوق', ...period },
    'حفظ دفتر الأستاذ',
    'دفتر الأستاذ - 131 - الصندوق - 2026 01 01 - 2026-12-31',
  ],
  ['printLedgerPreview', { accountLabel: 'دفتر الأستاذ' }, 'حفظ دفتر الأستاذ', 'دفتر الأستاذ'],
  [
    'printTrialBalancePreview',
    period,
    'حفظ ميزان المراجعة',
    'ميزان المراجعة - كل الحسابات - 2026 01 01 - 2026-12-31',
  ],
  [
    'printTrialBalancePreview',
    { accountLabel: 'a\n<b>', toDate: 'x' },
    'حفظ ميزان المراجعة',
    'ميزان المراجعة - a b',
  ],
  ['printFinalAccountPreview', {}, 'حفظ الميزانية', 'الميزانية'],
])('%s of %j suggests a name', async (request, argument, title, name) => {
  chosenPath = null;
  expect(await ask(host.main, request, argument)).toEqual({ ok: false, canceled: true });
  expect(fileQuestions).toMatchObject([{ title, path: `/downloads/${name}.pdf`, owner: host.main }]);
});

test('the page is written over an older file and opened', async () => {
  chosenPath = join(folder, 'report.pdf');
  await writeFile(chosenPath, 'an older and longer report');
  vi.spyOn(host.main, 'printToPdf').mockResolvedValue(new TextEncoder().encode('%PDF'));
  expect(await ask(host.main, 'printLedgerPreview', {})).toEqual({ ok: true, filePath: chosenPath });
  expect(await readFile(chosenPath, 'utf8')).toBe('%PDF');
  expect(openPath).toHaveBeenCalledWith(chosenPath);
});

test('an export that fails says why', async () => {
  chosenPath = join(folder, 'report.pdf');
  expect(await ask(host.main, 'printLedgerPreview', {})).toEqual({ ok: false, error: 'تعذر إنشاء ملف PDF' });
  vi.spyOn(host.main, 'printToPdf').mockResolvedValue(new Uint8Array(1));
  chosenPath = folder;
  expect(await ask(host.main, 'printLedgerPreview', {})).toMatchObject({
    ok: false,
    error: expect.stringContaining('EISDIR'),
  });
  expect(await ask(null, 'printFinalAccountPreview', {})).toEqual({
    ok: false,
    error: 'تعذر الوصول إلى نافذة الحساب الختامي',
  });
});
