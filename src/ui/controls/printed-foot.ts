/** What is printed has a name: the foot of each further sheet says it, and a PDF is proposed under it. */

import { useLayoutEffect } from 'react';

/** A page's margin reads nothing but the styles of the root. */
export function usePrintedFoot(text: string): void {
  useLayoutEffect(() => {
    const { style } = document.documentElement;
    const { title } = document;
    style.setProperty('--printed-foot', JSON.stringify(text));
    document.title = text.replace(/[\u2066\u2069]/g, '').replaceAll('/', '-');
    return () => {
      style.removeProperty('--printed-foot');
      document.title = title;
    };
  }, [text]);
}

/** A number reads from left to right, whatever it begins with. */
export const numberInFoot = (number: string): string => `\u2066${number}\u2069`;
