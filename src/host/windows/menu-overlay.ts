/**
 * The menus of the main window open in a window of their own, above all child windows. It waits off the screen, and
 * moves into place once its page has drawn the very menu that is asked for.
 */
import type { Bounds, DesktopWindow } from '../../../platform/desktop/types.ts';
import type { MenuOverlayRequest } from '../../contract/application.ts';
import type { MenuOverlayShow } from '../../contract/events.ts';
import { cleanText } from '../../shared/values.ts';
import { getDesktop, state } from '../state.ts';
import { sendWindowMessage } from './messages.ts';
import { getMenuOverlayBounds } from './menu-overlay-position.ts';

const MENU_OVERLAY_PARKED_BOUNDS: Bounds = { x: -32000, y: -32000, width: 1, height: 1 };

interface OpenMenu {
  show: MenuOverlayShow;
  bounds: Bounds;
}

let openMenu: OpenMenu | null = null;
let menuOverlayRequestId = 0;
let menuOverlayReady = false;

export function ensureMenuOverlayWindow(): void {
  if (state.menuOverlayWindow) return;
  const overlay = getDesktop().open({
    route: 'menu-overlay',
    title: '',
    ...MENU_OVERLAY_PARKED_BOUNDS,
    backdrop: 'transparent',
    resizable: false,
    movable: false,
    onTop: true,
    listed: false,
    focusable: false,
  });
  state.menuOverlayWindow = overlay;
  menuOverlayReady = false;
  overlay.load('window=menu-overlay');
  overlay.showInactive();
  overlay.on('loading', () => (menuOverlayReady = false));
  overlay.on('loaded', () => {
    menuOverlayReady = true;
    sendMenuOverlayPayload();
  });
  overlay.on('closed', () => {
    state.menuOverlayWindow = null;
    openMenu = null;
  });
}

/** False when nothing opens: the asking window is gone. */
export function createMenuOverlayWindow(from: DesktopWindow | null, request: MenuOverlayRequest): boolean {
  if (!from || from.destroyed) return false;
  ensureMenuOverlayWindow();
  if (!state.menuOverlayWindow) return false;
  const workArea = getDesktop().workArea(from.bounds);
  const place = { ...request, sourceBounds: from.bounds, sourceZoomFactor: from.zoom };
  openMenu = {
    show: {
      menu: cleanText(request.menu),
      requestId: (menuOverlayRequestId += 1),
      hasActiveCompany: Boolean(request.hasActiveCompany),
      customInvoicePatterns: Array.isArray(request.customInvoicePatterns)
        ? request.customInvoicePatterns
        : [],
      markedRow: Array.isArray(request.markedRow) ? request.markedRow : [],
    },
    bounds: getMenuOverlayBounds(place, workArea),
  };
  sendMenuOverlayPayload();
  return true;
}

/** A menu that is asked for while the page loads is sent when it listens. */
function sendMenuOverlayPayload(): void {
  if (openMenu && menuOverlayReady) {
    sendWindowMessage(state.menuOverlayWindow, 'onMenuOverlayShow', openMenu.show);
  }
}

/** The page has drawn a menu. Only the one that is open now counts. */
export function placeMenuOverlayWindow(from: DesktopWindow | null, requestId: number): void {
  if (!from || from !== state.menuOverlayWindow || requestId !== openMenu?.show.requestId) return;
  from.setBounds(openMenu.bounds);
  from.showInactive();
}

export function closeMenuOverlayWindow({ notifyMain = false } = {}): void {
  const overlay = state.menuOverlayWindow;
  openMenu = null;
  if (!overlay) return;
  overlay.setBounds(MENU_OVERLAY_PARKED_BOUNDS);
  if (notifyMain) sendWindowMessage(state.mainWindow, 'onMenuOverlayClosed', undefined);
}

/** Whoever goes on in any window has left the menu. */
export function closeMenuOverlayForWindow(window: DesktopWindow): void {
  if (openMenu && window !== state.menuOverlayWindow) closeMenuOverlayWindow({ notifyMain: true });
}
