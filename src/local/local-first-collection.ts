/** Which of two copies of a record counts: this desktop's own or the server's. */
import { storedNumber } from '../shared/numbers.ts';
import { cleanText, readField } from '../shared/values.ts';

export interface LocalFirstCollectionResult<Item> {
  count: number;
  entries: Item[];
  /** Only while there is nothing to show. */
  loading: boolean;
}

/** What the server answered last, if it has answered at all. */
export interface ListCache<Item> {
  loaded: boolean;
  entries?: readonly Item[] | null;
}

export function buildLocalFirstCollectionResult<Item>(
  { loaded, entries: cached }: ListCache<Item>,
  merge: (entries: Item[]) => Item[] = (entries) => entries,
): LocalFirstCollectionResult<Item> {
  const entries = merge(Array.isArray(cached) ? [...cached] : []);
  return { count: entries.length, entries, loading: !loaded && entries.length === 0 };
}

/** Whether the server's record may replace the copy: never one that was changed or deleted here. */
export function shouldAcceptCloudRecord(copy: object | null | undefined, incomingRevision: unknown): boolean {
  if (!copy) return true;
  if (Number(readField(copy, 'deleted')) === 1) return false;
  if (cleanText(readField(copy, 'sync_state')) !== 'synced') return false;
  return storedNumber(incomingRevision) > storedNumber(readField(copy, 'base_revision'));
}
