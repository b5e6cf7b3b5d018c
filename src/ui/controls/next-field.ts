/** Enter leads through the fields of a card, as it does through the cells of a document. */

import type { KeyboardEvent } from 'react';

const TYPED_IN = ':enabled:not([readonly], [type=checkbox], [type=radio])';

export function focusNextField(card: Element, field: Element): void {
  const fields = [...card.querySelectorAll('input')];
  fields
    .slice(fields.findIndex((one) => field === one) + 1)
    .find((next) => next.matches(TYPED_IN))
    ?.focus();
}

/** For the element around fields that know no Enter of their own. */
export function goOnWithEnter(event: KeyboardEvent<HTMLElement>): void {
  const field = event.target as HTMLElement;
  if (event.key !== 'Enter' || event.defaultPrevented || event.ctrlKey || event.nativeEvent.isComposing)
    return;
  if (!field.matches('input')) return;
  event.preventDefault();
  focusNextField(event.currentTarget, field);
}
