/** Keys that concern more than one window. A page that uses one of them itself comes first. */

import type { Place } from './sides.ts';
import { pressOf } from './type-ahead.ts';

export function shareWindowKeys(place: Place) {
  const share = (event: KeyboardEvent) => {
    if (event.defaultPrevented) return;
    const isUsed = isSwitch(event) ? place.switchWindow(event.shiftKey) : place.passOn(pressOf(event));
    if (isUsed) event.preventDefault();
  };
  addEventListener(
    'keydown',
    (event) => {
      removeEventListener('keydown', share);
      if (isSwitch(event) || isHotkey(event)) addEventListener('keydown', share); // after all listeners of the page
    },
    true,
  );
}

export const isSwitch = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key === 'F6' && !ctrlKey && !altKey && !metaKey;

/** Never a key that types: on many keyboards Ctrl and Alt together write a third character. */
const isHotkey = (event: KeyboardEvent) =>
  !event.getModifierState('AltGraph') &&
  (/^F\d+$/.test(event.key) || ((event.ctrlKey || event.altKey) && /^(Digit|Numpad)\d$/.test(event.code)));
