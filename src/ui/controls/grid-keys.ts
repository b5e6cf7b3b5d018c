/** Whoever comes to a field with the keyboard types over what stands there. Statements are added to instead. */

import type { FocusEvent } from 'react';

const TEXT_TYPES = ['text', 'number', 'email', 'password', 'tel', 'url'];

export function canSelectOnFocus(field: EventTarget | null): field is HTMLInputElement | HTMLTextAreaElement {
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return false;
  if (field.disabled || field.readOnly || field.value === '') return false;
  if (field.dataset.entryFieldRole === 'statement') return false;
  return field instanceof HTMLTextAreaElement || TEXT_TYPES.includes(field.type);
}

/** For a document's whole section: `onFocusCapture={selectAllOnFocus}`. Typing then replaces what stands there. */
export function selectAllOnFocus(event: FocusEvent): void {
  if (canSelectOnFocus(event.target)) event.target.select();
}
