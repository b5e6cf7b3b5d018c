import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DesktopWindow } from '../../../platform/desktop/types.ts';
import type { RequestName } from '../../contract/bridge.ts';
import { answerRequest } from '../requests/index.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { getDatePickerBounds } from './date-picker.ts';
import { createChildWindow } from './tracking.ts';
import { focusChildWindow, markChildWindowContentReady } from './showing.ts';

let host: TestDesktop;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval'] });
  host = startTestDesktop();
});

afterEach(async () => {
  host.main.close();
  await settled();
  vi.useRealTimers();
});

const settled = () => new Promise((done) => setImmediate(done));
const ask = (from: DesktopWindow, name: RequestName, argument?: unknown) =>
  answerRequest(from, name, argument);

function openWorkWindow(): DesktopWindow {
  const { window } = createChildWindow({
    route: 'sales-invoice',
    title: '',
    width: 660,
    height: 370,
    owner: host.main,
  });
  focusChildWindow(window);
  markChildWindowContentReady(window);
  host.load(window);
  return window;
}

const anchor = { left: 300, top: 100, right: 420, bottom: 130 };
const press = (from: DesktopWindow, requestId: string) =>
  ask(from, 'openDatePickerWindow', { requestId, value: '2026-03-01', anchor });
const findPopup = () => host.desktop.windows.find((window) => window.bounds.width === 238)!;
const isShown = () => findPopup().bounds.x > 0;

async function start() {
  const window = openWorkWindow();
  await settled();
  const opening = press(window, 'from');
  const popup = findPopup();
  return { window, popup, opening };
}

async function startReady() {
  const { window, popup, opening } = await start();
  host.load(popup);
  expect(ask(popup, 'markDatePickerReady')).toBe(true);
  expect(await opening).toBe(true);
  await settled();
  return { window, popup };
}

test('only the latest field is shown once the page listens, under that field', async () => {
  const { window, popup } = await start();
  press(window, 'to');
  expect(isShown()).toBe(false);
  expect(ask(window, 'markDatePickerReady')).toBe(false);
  host.load(popup);
  ask(popup, 'markDatePickerReady');
  expect(host.sent).toMatchObject([
    { window: popup.id, event: 'onDatePickerShow', payload: { requestId: 'to', value: '2026-03-01' } },
  ]);
  const { x, y } = window.bounds;
  expect(popup.bounds).toEqual({ x: x + 420 - 238, y: y + 130 + 6, width: 238, height: 296 });
  expect(host.desktop.focusedWindow).toBe(popup);
});

test('a second press closes it, also when the popup has lost the keyboard to the press', async () => {
  const { window } = await startReady();
  host.click(window);
  await settled();
  vi.advanceTimersByTime(39);
  expect(press(window, 'from')).toBe(false);
  expect(isShown()).toBe(false);
  expect(press(window, 'from')).toBe(true);
  expect(isShown()).toBe(true);
  host.click(window);
  await settled();
  vi.advanceTimersByTime(40);
  expect(isShown()).toBe(false);
  expect(press(window, 'from')).toBe(true);
});

test('a date goes to the window that asked last, and nowhere else', async () => {
  const { popup } = await startReady();
  const other = openWorkWindow();
  await settled();
  press(other, 'bulletin');
  host.sent.length = 0;
  const choice = { requestId: 'bulletin', value: ' 2026-03-05 ' };
  expect(ask(other, 'selectDatePickerDate', choice)).toBe(false);
  expect(ask(popup, 'selectDatePickerDate', choice)).toBe(true);
  expect(host.sent).toEqual([
    {
      window: other.id,
      event: 'onDatePickerDateSelected',
      payload: { requestId: 'bulletin', value: '2026-03-05' },
    },
  ]);
  expect(isShown()).toBe(false);
  expect(host.desktop.focusedWindow).toBe(other);
});

test('Escape gives the keyboard back, and sends no date', async () => {
  const { window, popup } = await startReady();
  host.sent.length = 0;
  expect(ask(popup, 'hideDatePickerWindow')).toBe(true);
  expect([isShown(), host.sent, host.desktop.focusedWindow]).toEqual([false, [], window]);
});

test('the popup goes with its window, and the next field gets a new one', async () => {
  const { window, popup } = await startReady();
  window.destroy();
  expect(popup.destroyed).toBe(true);
  expect(press(window, 'from')).toBe(false);
  const next = openWorkWindow();
  const opening = press(next, 'from');
  await settled();
  expect(isShown()).toBe(false);
  host.load(findPopup());
  ask(findPopup(), 'markDatePickerReady');
  expect(await opening).toBe(true);
  expect(isShown()).toBe(true);
});

test.each([
  {
    where: 'near the lower edge: above the field',
    page: [900, 900],
    expected: [900 + 420 - 238, 900 + 100 - 296 - 6],
  },
  { where: 'near the left edge', page: [-300, 100], expected: [8, 100 + 130 + 6] },
  { where: 'in a work area that is too low for both', page: [900, 900], height: 400, expected: [1082, 96] },
  { where: 'without a field', page: [500, 100], anchor: {}, expected: [500 - 238, 106] },
])('$where', ({ page: [x = 0, y = 0], expected, height = 1040, anchor: given = anchor }) => {
  host.resize(1920, height);
  const bounds = getDatePickerBounds(given as typeof anchor, { x, y, width: 660, height: 370 });
  expect([bounds.x, bounds.y]).toEqual(expected);
});
