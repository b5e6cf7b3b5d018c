/** How typed text finds records, and how names and numbers are compared across the screens. */

import { cleanText } from './values.ts';

export const normalizeKey = (value: unknown): string => cleanText(value).toLowerCase();

/** The same with runs of blanks made one: for names that people type anew in each document. */
export const normalizeKeyText = (value: unknown): string => normalizeKey(value).replace(/\s+/g, ' ');

/** The key under which names of materials and units are matched. */
export const getBeginningInventoryMaterialKey = normalizeKey;

export const isDigitsOnly = (value: unknown): boolean => /^\d+$/.test(cleanText(value));

export interface LookupMatch<Item> {
  record: Item;
  /** 1-based place in the searched list. */
  position: number;
}

/** The records of which some text contains the typed one. An empty text finds nothing. */
export function findLookupMatches<Item>(
  records: readonly Item[],
  text: unknown,
  accessors: readonly ((record: Item) => unknown)[],
): LookupMatch<Item>[] {
  const query = normalizeKey(text);
  if (query === '') return [];
  const matches: LookupMatch<Item>[] = [];
  records.forEach((record, index) => {
    if (accessors.some((read) => normalizeKey(read(record)).includes(query)))
      matches.push({ record, position: index + 1 });
  });
  return matches;
}

/** The record that is meant, when there can be no doubt. */
export function findSingleLookupMatch<Item>(
  records: readonly Item[],
  text: unknown,
  accessors: readonly ((record: Item) => unknown)[],
): Item | null {
  const matches = findLookupMatches(records, text, accessors);
  return matches.length === 1 ? matches[0]!.record : null;
}
