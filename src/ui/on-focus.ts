/** Lists of a window that other windows and desktops change too. */

import { useEffect, useEffectEvent } from 'react';

/** Reads at once, and again whenever the user comes to this window: also when it was prepared long before. And when `subject` changes. */
export function useOnFocus(read: () => void, subject?: unknown): void {
  const reread = useEffectEvent(read);
  useEffect(() => {
    reread();
    const listener = () => reread();
    addEventListener('focus', listener);
    return () => removeEventListener('focus', listener);
  }, [subject]);
}
