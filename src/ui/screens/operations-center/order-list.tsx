/** The orders of one inbox, searched and filtered. */

import { useMemo, useState } from 'react';
import type { OrderInboxKind, OrderInboxRecord } from '../../../contract/order-inbox.ts';
import { Button } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Empty } from '../../controls/status.tsx';
import { Table, type Column } from '../../controls/table.tsx';
import {
  connectorLabel,
  findOrders,
  formatOrderAmount,
  formatOrderDate,
  KIND_WORDS,
  ORDER_FILTER_TABS,
  statusSign,
  type OrderFilter,
} from './order-values.ts';
import type { Orders } from './use-inbox.ts';

const columnsOf = (kind: OrderInboxKind): Column<OrderInboxRecord>[] => [
  {
    id: 'party',
    label: `الطلب و${KIND_WORDS[kind].party}`,
    value: ({ customerName }) => customerName,
    note: ({ id }) => `طلب #${id}`,
  },
  {
    id: 'source',
    label: 'المصدر',
    width: 82,
    value: ({ sourceName }) => connectorLabel(sourceName),
    hint: ({ sourceName }) => sourceName,
  },
  { id: 'updated', label: 'تاريخ التحديث', width: 138, value: ({ updatedAt }) => formatOrderDate(updatedAt) },
  {
    id: 'total',
    label: 'الإجمالي',
    kind: 'num',
    width: 122,
    value: ({ total, currency, isBrief, isUnreadable }) =>
      isBrief ? '…' : isUnreadable ? '—' : formatOrderAmount(total, currency),
    note: ({ currency }) => currency,
  },
  {
    id: 'status',
    label: 'الحالة',
    width: 122,
    value: (order) => statusSign(order).label,
    badge: (order) => statusSign(order).tone,
    icon: (order) => statusSign(order).icon,
  },
  { id: 'open', label: '', width: 38, value: () => '', icon: () => 'next' },
];

interface OrderListProps {
  kind: OrderInboxKind;
  /** Undefined until they are read. */
  orders: Orders | undefined;
  hasFailed: boolean;
  selectedId: number | null;
  onSelect: (id: number) => void;
  onNew: () => void;
}

export function OrderList({ kind, orders, hasFailed, selectedId, onSelect, onNew }: OrderListProps) {
  const [filter, setFilter] = useState<OrderFilter>('all');
  const [search, setSearch] = useState('');
  const visible = useMemo(() => findOrders(orders ?? [], filter, search), [orders, filter, search]);
  const columns = useMemo(() => columnsOf(kind), [kind]);
  const words = KIND_WORDS[kind];
  return (
    <section className="panel panel--grow" aria-label="جميع الطلبات">
      <header className="panel__head">
        <h3 className="panel__title">جميع الطلبات</h3>
        <span className="soft">{visible.length} طلب معروض</span>
        <span className="control panel__aside">
          <Icon name="search" />
          <input
            type="text"
            aria-label="بحث في الطلبات"
            placeholder={`ابحث عن ${words.party} أو رقم طلب`}
            autoComplete="off"
            spellCheck={false}
            value={search}
            onChange={({ target }) => setSearch(target.value)}
          />
          <Icon name="filter" />
        </span>
      </header>
      <div className="panel__head">
        <div className="tabs" role="group" aria-label="حالة الطلب">
          {ORDER_FILTER_TABS.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              className="tab"
              aria-pressed={id === filter}
              onClick={() => setFilter(id)}
            >
              {label}
            </button>
          ))}
        </div>
      </div>
      <Table
        label={`قائمة طلبات ${words.order}`}
        columns={columns}
        rows={visible}
        rowKey={({ id }) => id}
        keepsPlace
        selectedKey={selectedId}
        onSelect={({ id }) => onSelect(id)}
      >
        <NothingShown
          kind={kind}
          isRead={orders !== undefined}
          {...{ hasFailed, onNew }}
          isEmpty={orders?.length === 0}
        />
      </Table>
    </section>
  );
}

interface NothingShownProps {
  kind: OrderInboxKind;
  isRead: boolean;
  hasFailed: boolean;
  isEmpty: boolean;
  onNew: () => void;
}

function NothingShown({ kind, isRead, hasFailed, isEmpty, onNew }: NothingShownProps) {
  if (!isRead)
    return hasFailed ? <Empty>تعذر تحميل الطلبات</Empty> : <Empty loading>جارٍ تحميل الطلبات…</Empty>;
  if (!isEmpty) {
    return (
      <Empty>
        <b>لا توجد طلبات تطابق البحث</b>
        <br />
        جرّب حالة أخرى أو غيّر عبارة البحث.
      </Empty>
    );
  }
  return (
    <div className="empty" role="status">
      <p>
        <b>لا توجد طلبات {KIND_WORDS[kind].order} بعد</b>
        <br />
        {kind === 'sales'
          ? 'أرسل طلبًا تجريبيًا من الهاتف أو أنشئ طلبًا محليًا.'
          : 'أنشئ طلب شراء محليًا للمراجعة.'}
      </p>
      <Button icon="plus" onClick={onNew}>
        إنشاء طلب
      </Button>
    </div>
  );
}
