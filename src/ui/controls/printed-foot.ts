/** The foot of each further sheet says what it belongs to. */

import { useLayoutEffect } from 'react';

/** A page's margin reads nothing but the styles of the root. */
export function usePrintedFoot(text: string): void {
  useLayoutEffect(() => {
    const { style } = document.documentElement;
    style.setProperty('--printed-foot', JSON.stringify(text));
    return () => void style.removeProperty('--printed-foot');
  }, [text]);
}

/** A number reads from left to right, whatever it begins with. */
export const numberInFoot = (number: string): string => `\u2066${number}\u2069`;
