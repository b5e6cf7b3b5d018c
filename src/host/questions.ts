/** What the host asks in front of the window that wants something done. */
import type { DesktopWindow, MessageBox } from '../../platform/desktop/types.ts';
import { getDesktop } from './state.ts';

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
  return (await getDesktop().message(box)) === 1;
}
