import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DesktopWindow } from '../../../platform/desktop/types.ts';
import type { MenuOverlayRequest } from '../../contract/application.ts';
import { answerRequest } from '../requests/index.ts';
import { state } from '../state.ts';
import { startTestDesktop, type TestDesktop } from '../testing.ts';
import { createChildWindow } from './tracking.ts';
import { focusChildWindow, markChildWindowContentReady } from './showing.ts';

let host: TestDesktop;

beforeEach(() => (host = startTestDesktop()));
afterEach(() => host.main.close());

const settled = () => new Promise((done) => setImmediate(done));
const parked = { x: -32000, y: -32000 };

/** The main shell asks for a menu below a button of its own. */
function ask(menu: string): DesktopWindow {
  const rect = { x: 1000, y: 10, width: 80, height: 32 };
  const request: Partial<MenuOverlayRequest> = { menu, rect, width: 176, height: 260 };
  expect(answerRequest(host.main, 'openMenuOverlay', request)).toBe(true);
  return state.menuOverlayWindow!;
}

const menusSent = () => host.sent.map(({ payload }) => payload as { menu: string; requestId: number });

test('only the latest menu is drawn, and stands in its place once that is done', async () => {
  const overlay = ask('files');
  ask('accounts');
  host.load(overlay);
  await settled();
  expect(menusSent()).toMatchObject([
    { menu: 'accounts', hasActiveCompany: false, customInvoicePatterns: [] },
  ]);
  const [{ requestId } = { requestId: 0 }] = menusSent();
  answerRequest(overlay, 'menuOverlayReadyToShow', requestId - 1);
  answerRequest(host.main, 'menuOverlayReadyToShow', requestId);
  expect(overlay.bounds).toMatchObject(parked);
  answerRequest(overlay, 'menuOverlayReadyToShow', requestId);
  expect(overlay.bounds).toMatchObject({ x: 1040 - 88, y: 52 });
  expect(host.main.focused).toBe(true);
});

test('turning to a window closes the menu, and a late report does not bring it back', async () => {
  const overlay = ask('files');
  host.load(overlay);
  await settled();
  const { requestId } = menusSent().at(-1)!;
  const { window } = createChildWindow({
    route: 'sales-invoice',
    title: '',
    width: 9,
    height: 9,
    owner: host.main,
  });
  focusChildWindow(window);
  markChildWindowContentReady(window);
  await settled();
  expect(host.sent.at(-1)).toMatchObject({ window: host.main.id, event: 'onMenuOverlayClosed' });
  answerRequest(overlay, 'menuOverlayReadyToShow', requestId);
  expect(overlay.bounds).toMatchObject(parked);
});

test.each([
  { who: 'the main shell', hears: false },
  { who: 'the menu', hears: true },
])('when $who closes the menu, the main shell hears of it: $hears', async ({ who, hears }) => {
  const overlay = ask('files');
  host.load(overlay);
  await settled();
  answerRequest(who === 'the menu' ? overlay : host.main, 'closeMenuOverlay', undefined);
  expect(host.sent.some(({ event }) => event === 'onMenuOverlayClosed')).toBe(hears);
});
