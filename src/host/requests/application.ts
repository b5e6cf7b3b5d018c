/** What a window asks for itself: its place on the desktop, menus, updates, notices. Popups stand in popups.ts. */
import type { windowRequests } from '../../contract/application.ts';
import { cleanText } from '../../shared/values.ts';
import { SUPPORT_CHAT_URL, SUPPORT_MAIL_COMPOSE_URL } from '../../shared/support.ts';
import { showMessage } from '../questions.ts';
import { getDesktop, state } from '../state.ts';
import { checkForAppUpdates, getUpdateStatus, installReadyUpdate } from '../updater.ts';
import { getChildWindows } from '../windows/children.ts';
import {
  closeMenuOverlayWindow,
  createMenuOverlayWindow,
  placeMenuOverlayWindow,
} from '../windows/menu-overlay.ts';
import { sendWindowMessage } from '../windows/messages.ts';
import {
  getMinimizedChildWindowItems,
  markChildWindowContentReady,
  minimizeChildWindowToDock,
  restoreMinimizedChildWindow,
} from '../windows/showing.ts';
import {
  confirmUnsavedInvoiceLeave,
  confirmUnsavedWorkLoss,
  setInvoiceDirtyState,
} from '../windows/tracking.ts';
import { answer, type Handlers } from './handlers.ts';

export const windowHandlers: Handlers<typeof windowRequests> = {
  minimize(from) {
    if (from && !minimizeChildWindowToDock(from)) from.minimize();
  },
  getMinimizedWindows: getMinimizedChildWindowItems,
  restoreMinimizedWindow: restoreMinimizedChildWindow,
  toggleMaximize(from) {
    if (from?.maximized) from.unmaximize();
    else from?.maximize();
  },
  close: (from) => from?.close(),
  markWindowContentReady(from) {
    markChildWindowContentReady(from);
    return true;
  },

  async quitApp() {
    if (await confirmUnsavedWorkLoss()) getDesktop().quit();
  },
  getUpdateStatus,
  checkForUpdates: checkForAppUpdates,
  installUpdate: installReadyUpdate,

  openMenuOverlay: (request, from) => createMenuOverlayWindow(from, request),
  closeMenuOverlay(from) {
    closeMenuOverlayWindow({ notifyMain: from !== null && from === state.menuOverlayWindow });
    return true;
  },
  menuOverlayReadyToShow(requestId, from) {
    placeMenuOverlayWindow(from, requestId);
    return true;
  },

  openExternalUrl: answer(openSupportAddress, 'Could not open external URL'),

  setInvoiceDirtyState(unsaved, from) {
    setInvoiceDirtyState(from, Boolean(unsaved));
    return true;
  },
  async confirmUnsavedInvoiceLeave(from) {
    return { ok: true, action: (await confirmUnsavedInvoiceLeave(from)) ? 'discard' : 'keep' };
  },

  async showDocumentSaveSuccess(message, from) {
    await showMessage({
      kind: 'info',
      title: 'تم الحفظ',
      message: cleanText(message) || 'تم حفظ المستند بنجاح.',
      buttons: ['موافق'],
      isNews: true,
      owner: from ?? state.mainWindow,
    });
    return true as const;
  },
  notifyDesktopShortcutsChanged(shortcuts, from) {
    const windows = [state.mainWindow, ...getChildWindows().map((child) => child.window)];
    for (const window of windows) {
      if (window !== from) sendWindowMessage(window, 'onDesktopShortcutsChanged', shortcuts);
    }
    return true;
  },
};

const supportHosts = [SUPPORT_MAIL_COMPOSE_URL, SUPPORT_CHAT_URL].map((address) => new URL(address).host);

async function openSupportAddress(text: string): Promise<object> {
  if (!URL.canParse(cleanText(text))) throw new Error('Invalid URL');
  const address = new URL(cleanText(text));
  if (address.protocol !== 'https:' || !supportHosts.includes(address.host)) {
    throw new Error('Unsupported external URL');
  }
  await getDesktop().openAddress(address.href);
  return {};
}
