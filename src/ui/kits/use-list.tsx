/** A list of records that a picker or directory reads, and the sentence that stands where it has none. */

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { findLookupMatches } from '../../shared/lookup.ts';
import { Empty } from '../controls/status.tsx';
import type { Reply } from './replies.ts';

export interface List<Item> {
  items: readonly Item[];
  isLoading: boolean;
  /** Why the last read failed. */
  message: string;
  /** With its article: "المستودعات". */
  records: string;
  /** Reads again; what is listed stays until the answer is there. */
  read: () => Promise<void>;
  /** For lists that the host sends by itself. */
  replace: (items: readonly Item[]) => void;
}

export function useList<Item>(records: string, request: () => Promise<Reply<readonly Item[]>>): List<Item> {
  const [state, setState] = useState({ items: [] as readonly Item[], isLoading: true, message: '' });
  const newest = useRef(0);
  const replace = (items: readonly Item[]) => {
    newest.current += 1;
    setState({ items, isLoading: false, message: '' });
  };
  const read = async () => {
    const number = ++newest.current;
    setState(({ items }) => ({ items, isLoading: true, message: '' }));
    const reply = await request();
    if (number !== newest.current) return;
    if (reply.ok) return replace(reply.value ?? []);
    const message = reply.error || `تعذر قراءة ${records}`;
    setState(({ items }) => ({ items, isLoading: false, message }));
  };
  const readFirst = useEffectEvent(read);
  useEffect(() => void readFirst(), []);
  return { ...state, records, read, replace };
}

/** All records without a search text, else those of which some field contains it. */
export const findInList = <Item,>(
  items: readonly Item[],
  search: string,
  searched: readonly (keyof Item)[],
): readonly Item[] =>
  search.trim() === ''
    ? items
    : findLookupMatches(
        items,
        search,
        searched.map((field) => (item: Item) => item[field]),
      ).map(({ record }) => record);

interface NothingListedProps {
  list: Pick<List<never>, 'isLoading' | 'message' | 'records'>;
  nothing: string;
}

export const NothingListed = ({ list, nothing }: NothingListedProps) => (
  <Empty loading={list.isLoading}>
    {list.isLoading ? `جاري تحميل ${list.records}` : list.message || nothing}
  </Empty>
);
