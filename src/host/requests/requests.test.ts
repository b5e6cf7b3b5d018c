import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import sql from 'mssql';
import type { DesktopWindow } from '../../../platform/desktop/types.ts';
import { session } from '../../data/session.ts';
import { warehouseCard } from '../../ui/testing.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { answerAs } from './faults.ts';
import { answer, listRecords, readRecord, saveDocument } from './handlers.ts';
import { answerRequest, bridge } from './index.ts';

let host: TestDesktop;
const opened = vi.fn(() => Promise.resolve());

beforeAll(() => (host = startTestDesktop({ openAddress: opened })));
afterAll(() => host.main.close());

test('pages see a request only when somebody answers it', () => {
  const names = bridge.requests.map(([name]) => name);
  expect(names).toContain('minimize');
  for (const name of ['toString', 'eraseEverything']) {
    expect(names).not.toContain(name);
    expect(() => answerRequest(host.main, name, undefined)).toThrow(`Unknown request: ${name}`);
  }
});

test('a fault of the program is logged with its request, and never shown', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const broken = {} as { window: DesktopWindow };
  const fails = answer(() => ({ title: broken.window.title }), 'تعذر حفظ المستودع');
  expect(await answerAs('saveWarehouseCard', () => fails(undefined))).toEqual({
    ok: false,
    error: 'تعذر حفظ المستودع',
  });
  expect(() => answerAs('minimize', () => broken.window.minimize())).toThrow('حدث خطأ غير متوقع');
  const lines = log.mock.calls.map(([text, error]) => [text, error instanceof TypeError]);
  expect(lines).toEqual([
    ['The request saveWarehouseCard failed:', true],
    ['The request minimize failed:', true],
  ]);
  log.mockRestore();
});

const refuse = (message: string) => () => Promise.reject(new Error(message));
const lostServer = Object.assign(new Error('socket hang up'), { code: 'ECONNRESET' });
const slowServer = new sql.RequestError('Timeout: Request failed to complete in 120000ms', 'ETIMEOUT');
const read = { count: 1, warehouses: [{ id: 7 }] };

test.each([
  ['a list', listRecords('warehouses', () => Promise.resolve(read), 'تعذر'), { ok: true, ...read }],
  [
    'a list that fails',
    listRecords('warehouses', refuse(''), 'تعذر قراءة المستودعات'),
    { ok: false, error: 'تعذر قراءة المستودعات', count: 0, warehouses: [] },
  ],
  [
    'a list whose server is gone',
    listRecords('warehouses', () => Promise.reject(lostServer), 'تعذر قراءة المستودعات'),
    {
      ok: false,
      error: 'تعذر قراءة المستودعات: تعذر الاتصال بالخادم. أعد المحاولة بعد قليل.',
      count: 0,
      warehouses: [],
    },
  ],
  [
    'a list whose server works on something else',
    listRecords('warehouses', () => Promise.reject(slowServer), 'تعذر قراءة المستودعات'),
    {
      ok: false,
      error: 'تعذر قراءة المستودعات: الخادم مشغول بعملية طويلة. أعد المحاولة بعد قليل.',
      count: 0,
      warehouses: [],
    },
  ],
  [
    'a file that another program shows',
    answer(() => Promise.reject(Object.assign(new Error('EBUSY: resource busy'), { code: 'EBUSY' })), 'تعذر'),
    { ok: false, error: expect.stringContaining('تعذر: الملف مفتوح') as unknown },
  ],
  ['a record', readRecord('entry', () => Promise.resolve(null), 'تعذر'), { ok: true, entry: null }],
  [
    'a record that fails',
    readRecord('entry', refuse('القيد مقفل'), 'تعذر'),
    { ok: false, error: 'القيد مقفل', entry: null },
  ],
  [
    'work that fails at once',
    answer(
      (): { rows: number[] } => {
        throw new Error('لا');
      },
      'تعذر',
      { rows: [] },
    ),
    { ok: false, error: 'لا', rows: [] },
  ],
])('%s', async (_name, handler, expected) => {
  session.activeDatabase = { name: '', file: '', database: 'MorDb001', provider: '' };
  session.activeUserName = 'admin';
  expect(await (handler as (...given: unknown[]) => unknown)(undefined, null)).toEqual(expected);
  session.activeDatabase = null;
});

test('without an open company nothing is read or saved', async () => {
  const list = listRecords('warehouses', () => Promise.resolve(read), 'تعذر');
  expect(await list()).toMatchObject({ ok: false, error: 'No open database' });
  expect(await saveDocument('warehouse-card', 'تعذر')(warehouseCard(1, 'رئيسي'))).toEqual({
    ok: false,
    error: 'No open database',
  });
});

test.each([
  ['https://wa.me/12025550100?text=%D8%B3', { ok: true }],
  ['http://wa.me/12025550100', { ok: false, error: 'Unsupported external URL' }],
  ['https://wa.me.example/', { ok: false, error: 'Unsupported external URL' }],
  ['https://wa.me@example.com/', { ok: false, error: 'Unsupported external URL' }],
  ['file:///etc/passwd', { ok: false, error: 'Unsupported external URL' }],
  ['', { ok: false, error: 'Invalid URL' }],
])('the browser opens %j: %j', async (address, expected) => {
  opened.mockClear();
  expect(await answerRequest(host.main, 'openExternalUrl', address)).toEqual(expected);
  expect(opened).toHaveBeenCalledTimes(expected.ok ? 1 : 0);
});

test('a request of a window that has closed does nothing, and its notice stands over the main window', async () => {
  for (const name of ['minimize', 'toggleMaximize', 'close']) {
    expect(answerRequest(null, name, undefined)).toBeUndefined();
  }
  expect(answerRequest(null, 'openMenuOverlay', {})).toBe(false);
  expect(await answerRequest(null, 'confirmUnsavedInvoiceLeave', undefined)).toEqual({
    ok: true,
    action: 'keep',
  });
  expect(await answerRequest(null, 'showDocumentSaveSuccess', ' ')).toBe(true);
  expect(host.questions.at(-1)).toMatchObject({ message: 'تم حفظ المستند بنجاح.', owner: host.main });
});
