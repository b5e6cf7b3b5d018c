/** The orders of one inbox, read again and again while somebody works with them. */

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { OrderInboxKind, OrderInboxRecord } from '../../../contract/order-inbox.ts';
import { ask } from '../../bridge.ts';
import { describeFailure } from '../../failures.ts';
import { useOnFocus } from '../../on-focus.ts';
import { windowIsShown } from '../../page-start.ts';
import { useLatest } from '../../pick.ts';

export const inboxRequests = {
  sales: {
    lists: 'listSalesOrderInbox',
    saves: 'saveSalesOrderInbox',
    reviews: 'setSalesOrderInboxStatus',
    links: 'updateSalesOrderInboxFromInvoice',
  },
  purchase: {
    lists: 'listPurchaseOrderInbox',
    saves: 'savePurchaseOrderInbox',
    reviews: 'setPurchaseOrderInboxStatus',
    links: 'updatePurchaseOrderInboxFromInvoice',
  },
} as const;

export type Orders = readonly OrderInboxRecord[];

const RELOAD_MS = 30_000;
/** While the host still reads what has come. */
const BRIEF_RELOAD_MS = 2_000;

const isSameList = (before: Orders | undefined, now: Orders): boolean =>
  before?.length === now.length &&
  now.every(({ id, status, updatedAt, isBrief }, index) => {
    const known = before[index]!;
    return (
      known.id === id && known.updatedAt === updatedAt && known.status === status && known.isBrief === isBrief
    );
  });

interface Inbox {
  /** Why the last read failed. What was listed before stays. */
  failure: string;
  forgetFailure: () => void;
  read: () => Promise<void>;
}

/** `isPaused`: somebody decides about an order or types one, and needs no other list meanwhile. */
export function useInbox(
  kind: OrderInboxKind,
  orders: Orders | undefined,
  onOrders: (orders: Orders) => void,
  isPaused: boolean,
): Inbox {
  const [failure, setFailure] = useState('');
  const reads = useRef(0);
  const take = useLatest((answered: Orders) => {
    if (!isSameList(orders, answered)) onOrders(answered);
  });
  const read = async () => {
    const own = (reads.current += 1);
    await windowIsShown;
    const answer = await ask(inboxRequests[kind].lists, { withoutPhotos: true });
    if (own !== reads.current) return;
    setFailure(answer.ok ? '' : describeFailure(answer.error, 'تعذر تحميل الطلبات'));
    if (answer.ok) take(answer.orders);
  };
  useOnFocus(() => void read());
  const readAgain = useEffectEvent(read);
  const isIncomplete = orders?.some(({ isBrief }) => isBrief) ?? false;
  useEffect(() => {
    if (isPaused) return undefined;
    const pause = isIncomplete ? BRIEF_RELOAD_MS : RELOAD_MS;
    const timer = setInterval(() => !document.hidden && void readAgain(), pause);
    return () => clearInterval(timer);
  }, [isPaused, isIncomplete]);
  return { failure, forgetFailure: () => setFailure(''), read };
}
