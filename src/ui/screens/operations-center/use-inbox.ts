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

const isSameOrder = (known: OrderInboxRecord | undefined, now: OrderInboxRecord): boolean =>
  known?.id === now.id && known.updatedAt === now.updatedAt && known.status === now.status;

/** The new list, or the known one where it says the same. An order that was read whole isn't brief again. */
function mergeOrders(known: Orders, answered: Orders): Orders {
  const knownById = new Map(known.map((order) => [order.id, order]));
  const merged = answered.map((order) => {
    const before = knownById.get(order.id);
    return before && isSameOrder(before, order) && (order.isBrief || !before.isBrief) ? before : order;
  });
  const isSame = merged.length === known.length && merged.every((order, index) => order === known[index]);
  return isSame ? known : merged;
}

interface Inbox {
  /** Why the last read failed. What was listed before stays. */
  failure: string;
  forgetFailure: () => void;
  read: () => Promise<void>;
  /** With all that its source says by now: it may change an order without renewing its time. */
  readWhole: (id: number) => Promise<OrderInboxRecord | undefined>;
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
  const state = useRef<string>(undefined);
  const take = useLatest((answered: Orders) => {
    const merged = orders ? mergeOrders(orders, answered) : answered;
    if (merged !== orders) onOrders(merged);
  });
  const takeOne = useLatest((whole: OrderInboxRecord) =>
    onOrders((orders ?? []).map((order) => (order.id === whole.id ? whole : order))),
  );
  const readWhole = async (id: number) => {
    const answer = await ask(inboxRequests[kind].lists, { id, withoutPhotos: true });
    const whole = answer.ok && answer.orders.find((order) => order.id === id);
    if (!whole) return undefined;
    takeOne(whole);
    return whole;
  };
  const read = async () => {
    const own = (reads.current += 1);
    await windowIsShown;
    const answer = await ask(inboxRequests[kind].lists, { withoutPhotos: true, known: state.current });
    if (own !== reads.current) return;
    setFailure(answer.ok ? '' : describeFailure(answer.error, 'تعذر تحميل الطلبات'));
    if (!answer.ok || answer.isUnchanged) return;
    state.current = answer.state;
    take(answer.orders);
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
  return { failure, forgetFailure: () => setFailure(''), read, readWhole };
}
