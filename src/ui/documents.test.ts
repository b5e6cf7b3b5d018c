import { afterEach, expect, test, vi } from 'vitest';
import type { Bridge } from '../contract/bridge.ts';
import { loadCurrencyOptions, notifyDocumentSaved, offlineSaveMessage } from './documents.ts';

afterEach(() => vi.unstubAllGlobals());

const company = { name: 'أ', file: '', database: 'MorDb001', provider: '', currencyName: 'SYP' };
const currency = (currencyName: string, isBase = false) => ({ currencyName, isBase });

test.each([
  {
    name: 'the base currency',
    list: { ok: true, currencies: [currency('EUR'), currency('TRY', true)] },
    options: ['TRY', 'EUR'],
  },
  {
    name: "the company's currency",
    list: { ok: true, currencies: [currency('EUR')] },
    options: ['SYP', 'EUR'],
  },
  { name: "the company's, alone, when the list can't be read", list: { ok: false }, options: ['SYP'] },
])('a currency select begins with $name', async ({ list, options }) => {
  vi.stubGlobal('morvaneWindow', {
    getActiveDatabase: async () => company,
    listCurrencies: async () => list,
  });
  expect(await loadCurrencyOptions('USD')).toEqual({
    defaultCurrencyName: options[0],
    currencyOptions: options,
  });
});

test('a page without a host still has a currency', async () => {
  expect((await loadCurrencyOptions('Dollar')).currencyOptions).toEqual(['USD']);
});

test.each<[string, Bridge, string[]]>([
  ['the host shows the notice', { showDocumentSaveSuccess: async () => true }, []],
  ['the host fails', { showDocumentSaveSuccess: () => Promise.reject(new Error('gone')) }, ['تم الحفظ']],
  ['there is no host', {}, ['تم الحفظ']],
])('a save is confirmed when %s', async (_, morvaneWindow, alerts) => {
  const alert = vi.fn();
  vi.stubGlobal('morvaneWindow', morvaneWindow);
  vi.stubGlobal('alert', alert);
  await notifyDocumentSaved('تم الحفظ');
  expect(alert.mock.calls.flat()).toEqual(alerts);
});

test('a save that waits for the connection says so', () => {
  expect(offlineSaveMessage({ offline: true }, 'تم')).toContain('بانتظار عودة الاتصال');
  expect(offlineSaveMessage(undefined, 'تم')).toBe('تم');
});
