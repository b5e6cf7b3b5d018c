/** A list of records that a picker or directory reads, and the sentence that stands where it has none. */

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { WindowDocumentKind } from '../../contract/records.ts';
import { findLookupMatches } from '../../shared/lookup.ts';
import { useHostEvent } from '../bridge.ts';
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
  read: () => void;
  /** For lists that the host sends by itself. */
  replace: (items: readonly Item[]) => void;
}

/** `kinds`: what is listed. It is read again, unseen, when one of them is saved or deleted in another window. */
export function useList<Item>(
  records: string,
  request: () => Promise<Reply<readonly Item[]>>,
  kinds: readonly WindowDocumentKind[] = [],
): List<Item> {
  const [state, setState] = useState({ items: [] as readonly Item[], isLoading: true, message: '' });
  const reading = useRef<{ isOutdated: boolean } | null>(null);

  /** One after the other: changes that come meanwhile share the next one. */
  const readOnce = async (): Promise<void> => {
    if (reading.current) return void (reading.current.isOutdated = true);
    const run = (reading.current = { isOutdated: false });
    const reply = await request();
    if (reading.current !== run) return; // the host has sent the list itself
    reading.current = null;
    const message = reply.ok ? '' : reply.error || `تعذر قراءة ${records}`;
    setState(({ items, isLoading }) => ({
      items: reply.ok ? (reply.value ?? []) : items,
      isLoading: isLoading && run.isOutdated,
      message,
    }));
    if (run.isOutdated) await readOnce();
  };
  const read = () => {
    setState(({ items }) => ({ items, isLoading: true, message: '' }));
    void readOnce();
  };
  const replace = (items: readonly Item[]) => {
    reading.current = null;
    setState({ items, isLoading: false, message: '' });
  };

  const readFirst = useEffectEvent(readOnce);
  useEffect(() => void readFirst(), []);
  useHostEvent('onAccountingDocumentsChanged', ({ documentType }) => {
    if (kinds.some((kind) => kind === documentType)) void readOnce();
  });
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
