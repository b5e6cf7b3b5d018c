/** Lists of a window that other windows and desktops change too. */

import { useEffect, useEffectEvent } from 'react';

/** Reads at once, and again whenever the user comes to this window: also when it was prepared long before. */
export function useOnFocus(read: () => void): void {
  const reread = useEffectEvent(read);
  useEffect(() => {
    reread();
    const listener = () => reread();
    addEventListener('focus', listener);
    return () => removeEventListener('focus', listener);
  }, []);
}
