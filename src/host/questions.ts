/** What the host asks in front of the window that wants something done. */
import type { DesktopWindow, MessageBox } from '../../platform/desktop/types.ts';
import { getDesktop, state } from './state.ts';
import { isOnScreen } from './windows/children.ts';

/** Over the window that the user works in, when the one that asked is out of sight, as menus are after a click. */
export function showMessage({ owner, ...box }: MessageBox): Promise<number> {
  const desktop = getDesktop();
  const isSeen = owner && !owner.destroyed && owner !== state.menuOverlayWindow && isOnScreen(owner);
  return desktop.message({ ...box, owner: isSeen ? owner : (desktop.focusedWindow ?? state.mainWindow) });
}

interface Question extends Pick<MessageBox, 'title' | 'message' | 'detail'> {
  kind?: 'warning' | 'question';
  /** What it is about to do. Whoever just presses Enter changes nothing. */
  button: string;
  cancel?: string;
}

export async function confirm(
  owner: DesktopWindow | null,
  { button, cancel = 'إلغاء', ...question }: Question,
): Promise<boolean> {
  const buttons = [cancel, button];
  const box = { kind: 'warning', ...question, buttons, defaultButton: 0, cancelButton: 0, owner } as const;
  return (await showMessage(box)) === 1;
}
