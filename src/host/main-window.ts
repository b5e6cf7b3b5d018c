/** The window with the main shell. All others stand above it, and end with it. */
import { session } from '../data/session.ts';
import { closeSplashWindow } from './splash.ts';
import { getDesktop, state } from './state.ts';
import { cancelWindowPreparations } from './windows/open.ts';
import { scheduleWindowDisplayFit } from './windows/display.ts';
import { closeMenuOverlayForWindow } from './windows/menu-overlay.ts';
import { fitWindowOptionsToWorkArea } from './windows/window-layout.ts';

/** Hidden until the first working window is ready. `ready` runs once, when its page listens or can't be loaded. */
export function createWindow(ready: () => void): void {
  const desktop = getDesktop();
  const size = { width: 1420, height: 900, minWidth: 1120, minHeight: 720 };
  const window = desktop.open({
    route: 'main',
    title: 'مورفان | Morvane',
    backdrop: '#e2eaed',
    ...fitWindowOptionsToWorkArea(size, desktop.workArea('pointer'), 0),
  });
  state.mainWindow = window;
  window.load('');

  const stops = [window.on('loaded', () => start()), window.on('failed', () => start())];
  const start = () => {
    for (const stop of stops) stop();
    ready();
  };
  window.on('restore', () => scheduleWindowDisplayFit(window, 0));
  window.on('focus', () => closeMenuOverlayForWindow(window));
  // Never refused, and without questions: its child windows go with it.
  window.on('closeRequest', () => {
    session.isClosingAllWindows = true;
    cancelWindowPreparations();
    state.menuOverlayWindow?.destroy();
    closeSplashWindow();
  });
  window.on('closed', () => {
    state.mainWindow = null;
    session.isClosingAllWindows = false;
  });
}

export function showMainWindowForStartup(): void {
  state.mainWindow?.maximize();
  state.mainWindow?.show();
}
