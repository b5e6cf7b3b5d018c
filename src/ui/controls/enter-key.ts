/** Enter as the way on from everywhere in a window, as people expect of sign-in windows and wizards. */

import { useEffect, useEffectEvent } from 'react';

/**
 * `act` answers whether the key was meant for it; otherwise the focused control gets it. Neither hears an Enter that
 * ends a text composition or comes from a key held down.
 */
export function useEnterKey(act: (focused: Element) => boolean): void {
  const handle = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    if (!event.repeat && !act(event.target as Element)) return;
    event.preventDefault();
    event.stopPropagation();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handle(event);
    addEventListener('keydown', listener, { capture: true });
    return () => removeEventListener('keydown', listener, { capture: true });
  }, []);
}
