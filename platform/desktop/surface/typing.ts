/** Types a key into the page. The browser does nothing for key events that scripts make, so it is done here. */

import type { Press } from './type-ahead.ts';

/** `step` leads to the next field or back, as Tab does. */
export function typeKey(press: Press, step: (back: boolean) => void) {
  if (press.text !== undefined) return paste(press.text);
  const event = (name: string) => new KeyboardEvent(name, { ...press, bubbles: true, cancelable: true });
  const target = document.activeElement ?? document.body;
  if (target.dispatchEvent(event('keydown'))) {
    if (press.ctrlKey) command(press);
    else if (!press.altKey) act(press, step);
  }
  (document.activeElement ?? document.body).dispatchEvent(event('keyup'));
}

const commands: Partial<Record<string, string>> = {
  ...{ KeyA: 'selectAll', KeyC: 'copy', KeyX: 'cut', KeyZ: 'undo', KeyY: 'redo' },
};

function command({ code, key }: Press) {
  const name = commands[code];
  if (name) document.execCommand(name);
  else if ((key === 'Backspace' || key === 'Delete') && isText(document.activeElement)) {
    getSelection()?.modify('extend', key === 'Delete' ? 'forward' : 'backward', 'word');
    document.execCommand('delete');
  }
}

function act({ key, shiftKey }: Press, step: (back: boolean) => void) {
  const field = document.activeElement;
  if (key === 'Tab') step(shiftKey);
  else if (!isText(field)) {
    const clicks = key === 'Enter' ? 'button, a, summary' : key === ' ' ? 'button, input, summary' : '';
    if (clicks && field?.matches(clicks)) (field as HTMLElement).click();
  } else if (key === 'Enter' && field instanceof HTMLInputElement) submit(field.form);
  else if (key === 'Enter') document.execCommand('insertLineBreak');
  else if (key === 'Backspace') document.execCommand('delete');
  else if (key === 'Delete') document.execCommand('forwardDelete');
  else if (key === 'Home') field.setSelectionRange(0, 0);
  else if (key === 'End') field.setSelectionRange(field.value.length, field.value.length);
  else if (key === 'ArrowLeft' || key === 'ArrowRight')
    getSelection()?.modify(shiftKey ? 'extend' : 'move', key === 'ArrowLeft' ? 'left' : 'right', 'character');
  else if (key.length === 1) insert(key);
}

/** Date fields are buttons, and take only this event. */
function paste(text: string) {
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  if ((document.activeElement ?? document.body).dispatchEvent(event)) insert(text);
}

/** Pages may write it otherwise, as they do with what the browser types: a command alone would tell them nothing. */
function insert(data: string) {
  const init = { inputType: 'insertText', data, bubbles: true, cancelable: true };
  const target = document.activeElement ?? document.body;
  if (target.dispatchEvent(new InputEvent('beforeinput', init)))
    document.execCommand('insertText', false, data);
}

const boxes = ['checkbox', 'radio', 'button', 'submit'];
const isText = (field: Element | null): field is HTMLInputElement | HTMLTextAreaElement =>
  field instanceof HTMLTextAreaElement || (field instanceof HTMLInputElement && !boxes.includes(field.type));

/** Through the button, which may be disabled. */
function submit(form: HTMLFormElement | null) {
  const button = [...(form?.elements ?? [])].find((element) => element.matches('[type="submit"]'));
  if (button) (button as HTMLElement).click();
  else form?.requestSubmit();
}
