/** Number and code fields hold Latin digits, from whatever keyboard, sheet or message they come. */

import { toLatinDigits } from '../../shared/values.ts';

/** For the page's `beforeinput`. Writes as the keyboard does, so that undo and the caret stay right. */
export function typeLatinDigits(event: InputEvent): void {
  const { target, data } = event;
  if (!data || !(target instanceof HTMLInputElement) || !target.matches('.num, .control.code')) return;
  const latin = toLatinDigits(data);
  if (latin === data || !event.cancelable) return;
  event.preventDefault();
  document.execCommand('insertText', false, latin);
}
