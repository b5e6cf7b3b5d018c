/** What stands on paper alone is drawn when the page is printed: drawn along with the window, each key would wait for it. */

import { useEffect, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';

export function OnPaper({ draw }: { draw: () => ReactNode }) {
  const [isPrinting, setPrinting] = useState(false);
  useEffect(() => {
    // The page is copied as soon as this event is over.
    const begin = () => flushSync(() => setPrinting(true));
    const end = () => setPrinting(false);
    addEventListener('beforeprint', begin);
    addEventListener('afterprint', end);
    return () => {
      removeEventListener('beforeprint', begin);
      removeEventListener('afterprint', end);
    };
  }, []);
  return isPrinting && draw();
}
