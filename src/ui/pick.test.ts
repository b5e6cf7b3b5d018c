import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pick } from './pick.ts';

let listeners: Record<string, Set<(payload: unknown) => void>>;
const emit = (event: string, payload: unknown) => listeners[event]?.forEach((hear) => hear(payload));
const opened = vi.fn((_request: unknown) => Promise.resolve());

beforeEach(() => {
  listeners = {};
  const requests = { openAccountPickerWindow: opened, openWarehousePickerWindow: opened };
  const events = new Proxy(requests, {
    get: (known, name: string) =>
      Reflect.get(known, name) ??
      ((hear: (payload: unknown) => void) => {
        const all = (listeners[name] ??= new Set());
        all.add(hear);
        return () => all.delete(hear);
      }),
  });
  vi.stubGlobal('morvaneWindow', events);
});
afterEach(() => vi.unstubAllGlobals());

const account = (id: number) => ({ id, accountNumber: String(id), accountName: 'حساب' });

test('each of two fields gets the answer of its own picker', async () => {
  const [chosen, closed] = [pick('account-picker', { search: '13' }), pick('warehouse-picker', {})];
  expect(opened.mock.calls).toEqual([[{ search: '13' }], [{}]]);
  emit('onLookupPickerCanceled', { pickerType: 'warehouse-picker' });
  emit('onAccountSelected', account(131));
  expect(await Promise.all([chosen, closed])).toEqual([account(131), null]);
});

test('a window that lost its picker to another one waits no longer, and its field stays as it is', async () => {
  const lost = pick('account-picker', {});
  emit('onLookupPickerCanceled', { pickerType: 'account-picker', isTakenOver: true });
  expect(await lost).toBeUndefined();
});

test('a field that calls the picker of another leaves that one as it is', async () => {
  const [first, second] = [pick('account-picker', {}), pick('account-picker', {})];
  emit('onAccountSelected', account(41));
  emit('onAccountSelected', account(42));
  expect(await Promise.all([first, second])).toEqual([undefined, account(41)]);
  expect(Object.values(listeners).map((all) => all.size)).toEqual([0, 0]);
});

test('a picker that cannot open changes nothing', async () => {
  opened.mockRejectedValueOnce(new Error('gone'));
  expect(await pick('account-picker', {})).toBeUndefined();
  vi.stubGlobal('morvaneWindow', undefined);
  expect(await pick('account-picker', {})).toBeUndefined();
});
