/** Says in the title bar of the window in use that it isn't idle, or that it hasn't got what was typed ahead. */

import type { Bounds } from '../types.ts';
import type { TypedAhead } from './type-ahead.ts';

const texts = { waits: 'جارٍ إدخال ما كتبته…', lost: 'لم يُدخل آخر ما كتبته', arrived: '' };
/** In milliseconds. */
const READING_TIME = 6000;

export function createTypedNote() {
  const note = Object.assign(document.createElement('div'), { className: 'desktop-typed badge' });
  note.setAttribute('role', 'status');
  let shown: TypedAhead = 'arrived';
  let end: ReturnType<typeof setTimeout> | undefined;
  const show = (what: TypedAhead) => {
    clearTimeout(end);
    if (what === 'lost') end = setTimeout(() => show('arrived'), READING_TIME);
    if (what === shown) return;
    shown = what;
    note.classList.toggle('badge--warning', what === 'lost');
    note.textContent = texts[what];
  };
  return {
    note,
    tell: (what: TypedAhead) => {
      // What has got lost is told for as long as it takes to read.
      if (what !== 'arrived' || shown === 'waits') show(what);
    },
    place(window: Bounds | null) {
      note.toggleAttribute('data-hidden', !window);
      note.style.left = `${window?.x ?? 0}px`;
      note.style.top = `${window?.y ?? 0}px`;
    },
  };
}
