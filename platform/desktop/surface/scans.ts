/** A barcode scanner types as a keyboard does, only faster than any hand, and ends with Enter. */

import type { Press } from './type-ahead.ts';

/** In milliseconds, from key to key. */
const LONGEST_GAP = 40;
const SHORTEST_SCAN = 6;

/** Answers the text that ends with this key. Keys that had to wait count as they were pressed. */
export function createScanReader(): (press: Press) => string | null {
  let text = '';
  let last = -Infinity;
  return ({ key, at, ctrlKey, altKey, metaKey }) => {
    if (key === 'Shift') return null; // part of a letter
    const before = at - last <= LONGEST_GAP ? text : '';
    last = at;
    text = key.length === 1 && !ctrlKey && !altKey && !metaKey ? before + key : '';
    return key === 'Enter' && before.length >= SHORTEST_SCAN ? before : null;
  };
}
