/** A list of records that a picker or directory reads, and the sentence that stands where it has none. */

import { useState } from 'react';
import { findLookupMatches, findSingleLookupMatch } from '../../shared/lookup.ts';
import { Empty } from '../controls/status.tsx';
import { useFollowedRead, type Kinds } from './followed-read.ts';
import type { Reply } from './replies.ts';
import { describeFailure } from '../failures.ts';

export interface List<Item> {
  items: readonly Item[];
  isLoading: boolean;
  /** Why the last read failed. */
  message: string;
  /** With its article: "المستودعات". */
  records: string;
  /** Reads again; what is listed stays until the answer is there. */
  read: () => void;
  /** For lists that the host sends by itself. */
  replace: (items: readonly Item[]) => void;
}

/** `kinds`: what is listed. It is read again, unseen, when one of them is saved or deleted in another window. */
export function useList<Item>(
  records: string,
  request: () => Promise<Reply<readonly Item[]>>,
  kinds: Exclude<Kinds, 'all'> = [],
): List<Item> {
  const [state, setState] = useState({ items: [] as readonly Item[], isLoading: true, message: '' });
  const readNow = useFollowedRead(kinds, async () => {
    const reply = await request();
    setState(({ items }) => ({
      items: reply.ok ? (reply.value ?? []) : items,
      isLoading: false,
      message: reply.ok ? '' : describeFailure(reply.error, `تعذر قراءة ${records}`),
    }));
  });
  const read = () => {
    setState(({ items }) => ({ items, isLoading: true, message: '' }));
    void readNow();
  };
  const replace = (items: readonly Item[]) => setState({ items, isLoading: false, message: '' });
  return { ...state, records, read, replace };
}

const accessorsOf = <Item,>(searched: readonly (keyof Item)[]) =>
  searched.map((field) => (item: Item) => item[field]);

/** All records without a search text, else those of which some field contains it. */
export const findInList = <Item,>(
  items: readonly Item[],
  search: string,
  searched: readonly (keyof Item)[],
): readonly Item[] =>
  search.trim() === ''
    ? items
    : findLookupMatches(items, search, accessorsOf(searched)).map(({ record }) => record);

/** The one record that Enter takes without asking. */
export const findMeantInList = <Item,>(
  items: readonly Item[],
  search: string,
  searched: readonly (keyof Item)[],
): Item | null => findSingleLookupMatch(items, search, accessorsOf(searched));

interface NothingListedProps {
  list: Pick<List<never>, 'isLoading' | 'message' | 'records'>;
  nothing: string;
}

export const NothingListed = ({ list, nothing }: NothingListedProps) => (
  <Empty loading={list.isLoading}>
    {list.isLoading ? `جاري تحميل ${list.records}` : list.message || nothing}
  </Empty>
);
