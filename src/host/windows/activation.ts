/** Brings windows to the front, and hands the keyboard on when the window that has it goes away. */
import type { Bounds, DesktopWindow } from '../../../platform/desktop/types.ts';
import { getDesktop, state } from '../state.ts';
import { isOnScreen, type ChildWindow } from './children.ts';
import { createChildWindowStackManager } from './stack.ts';

export const childWindowStackManager = createChildWindowStackManager(isOnScreen);

const FRAME_COUNT = 6;
const FRAME_TIME = 12;

export function bringWindowToFront(window: DesktopWindow | null): void {
  if (!window || window.destroyed) return;
  if (window === state.mainWindow) return window.show();
  const generation = childWindowStackManager.beginActivation(window);
  try {
    window.show();
  } finally {
    childWindowStackManager.finishActivation(generation);
  }
}

/** Left to itself, a desktop gives the keyboard to the main window, or to another program. */
export function handFocusOn(window: DesktopWindow): void {
  if (!getDesktop().likeWindows || !window.focused) return;
  bringWindowToFront(childWindowStackManager.getTopVisible(window) ?? state.mainWindow);
}

/** The window shrinks a little and fades, and is gone. */
export function closeChildWindowWithAnimation(child: ChildWindow): void {
  const { window } = child;
  child.closing = true;
  child.wanted = false;
  if (!getDesktop().likeWindows || !window.visible || window.minimized) return end(window);
  const start = window.bounds;
  window.setMinimumSize(0, 0);
  let frame = 0;
  const timer = setInterval(() => {
    const { opacity, bounds } = getClosingFrame(start, ++frame);
    window.setOpacity(opacity);
    window.setBounds(bounds);
    window.unmaximize();
    if (frame < FRAME_COUNT && !window.destroyed) return;
    clearInterval(timer);
    end(window);
  }, FRAME_TIME);
}

/** The keyboard moves first, so that it never leaves the program. */
function end(window: DesktopWindow): void {
  handFocusOn(window);
  window.destroy();
}

export function getClosingFrame(start: Bounds, frame: number): { opacity: number; bounds: Bounds } {
  const eased = (frame / FRAME_COUNT) ** 2;
  const width = Math.round(start.width * (1 - 0.04 * eased));
  const height = Math.round(start.height * (1 - 0.04 * eased));
  return {
    opacity: Math.max(0.01, 1 - eased),
    bounds: {
      x: start.x + Math.round((start.width - width) / 2),
      y: start.y + Math.round((start.height - height) / 2),
      width,
      height,
    },
  };
}
