/** Number and code fields hold Latin digits, from whatever keyboard, sheet or message they come. */

export const toLatinDigits = (text: string): string =>
  text
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .replaceAll('٫', '.')
    .replaceAll('٬', ',');

/** For the page's `beforeinput`. Writes as the keyboard does, so that undo and the caret stay right. */
export function typeLatinDigits(event: InputEvent): void {
  const { target, data } = event;
  if (!data || !(target instanceof HTMLInputElement) || !target.matches('.num, .control.code')) return;
  const latin = toLatinDigits(data);
  if (latin === data || !event.cancelable) return;
  event.preventDefault();
  document.execCommand('insertText', false, latin);
}
