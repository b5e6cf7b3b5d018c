/** The window with the main shell. All others stand above it, and end with it. */
import { session } from '../data/session.ts';
import { closeSplashWindow } from './splash.ts';
import { getDesktop, state } from './state.ts';
import { cancelWindowPreparations } from './windows/open.ts';
import { scheduleWindowDisplayFit } from './windows/display.ts';
import { closeMenuOverlayForWindow } from './windows/menu-overlay.ts';
import { confirmUnsavedWorkLoss, hasUnsavedWork } from './windows/tracking.ts';
import { fitWindowOptionsToWorkArea } from './windows/window-layout.ts';

/** Hidden until the first working window is ready. Answers when its page listens or can't be loaded. */
export function createWindow(): Promise<void> {
  const desktop = getDesktop();
  const size = { width: 1420, height: 900, minWidth: 1120, minHeight: 720 };
  const window = desktop.open({
    route: 'main',
    title: 'مورفان | Morvane',
    backdrop: '#e2eaed',
    menus: true,
    ...fitWindowOptionsToWorkArea(size, desktop.workArea('pointer'), 0),
  });
  state.mainWindow = window;
  window.load('');

  window.on('restore', () => scheduleWindowDisplayFit(window, 0));
  window.on('focus', () => closeMenuOverlayForWindow(window));
  // Its child windows go with it, without questions of their own.
  let mayEnd = false;
  window.on('closeRequest', (request) => {
    if (!mayEnd && hasUnsavedWork()) {
      request.prevent();
      void confirmUnsavedWorkLoss().then((agreed) => {
        mayEnd = agreed;
        if (agreed) window.close();
      });
      return;
    }
    session.isClosingAllWindows = true;
    cancelWindowPreparations();
    state.menuOverlayWindow?.destroy();
    closeSplashWindow();
  });
  window.on('closed', () => {
    state.mainWindow = null;
    session.isClosingAllWindows = false;
  });
  return new Promise((done) => {
    window.on('loaded', () => done());
    window.on('failed', () => done());
  });
}

export function showMainWindowForStartup(): void {
  state.mainWindow?.maximize();
  state.mainWindow?.show();
}
