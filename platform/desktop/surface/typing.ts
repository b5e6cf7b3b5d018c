/** Types a key into the page. The browser does nothing for key events that scripts make, so it is done here. */

import type { Press } from './type-ahead.ts';

/** `step` leads to the next field or back, as Tab does. */
export function typeKey(press: Press, step: (back: boolean) => void) {
  const event = (name: string) => new KeyboardEvent(name, { ...press, bubbles: true, cancelable: true });
  const target = document.activeElement ?? document.body;
  if (target.dispatchEvent(event('keydown'))) act(press, step);
  (document.activeElement ?? document.body).dispatchEvent(event('keyup'));
}

function act({ key, shiftKey }: Press, step: (back: boolean) => void) {
  const field = document.activeElement;
  const isText = field instanceof HTMLTextAreaElement || (field instanceof HTMLInputElement && !isBox(field));
  if (key === 'Tab') step(shiftKey);
  else if (!isText) {
    const clicks = key === 'Enter' ? 'button, a, summary' : key === ' ' ? 'button, input, summary' : '';
    if (clicks && field?.matches(clicks)) (field as HTMLElement).click();
  } else if (key === 'Enter' && field instanceof HTMLInputElement) submit(field.form);
  else if (key === 'Enter') document.execCommand('insertLineBreak');
  else if (key === 'Backspace') document.execCommand('delete');
  else if (key === 'Delete') document.execCommand('forwardDelete');
  else if (key === 'Home') field.setSelectionRange(0, 0);
  else if (key === 'End') field.setSelectionRange(field.value.length, field.value.length);
  else if (key.length === 1) document.execCommand('insertText', false, key);
}

const isBox = (field: HTMLInputElement) => ['checkbox', 'radio', 'button', 'submit'].includes(field.type);

/** Through the button, which may be disabled. */
function submit(form: HTMLFormElement | null) {
  const button = [...(form?.elements ?? [])].find((element) => element.matches('[type="submit"]'));
  if (button) (button as HTMLElement).click();
  else form?.requestSubmit();
}
