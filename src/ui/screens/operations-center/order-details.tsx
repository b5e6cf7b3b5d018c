/** One order beside the list: what it says, and what can be decided about it. */

import { useEffect, useState, type ReactNode } from 'react';
import type { OrderInboxKind, OrderInboxRecord } from '../../../contract/order-inbox.ts';
import { isOrderPhoto, orderLineAmount, parseOrderNumber } from '../../../shared/documents/orders.ts';
import { cleanText } from '../../../shared/values.ts';
import { ask } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Num } from '../../controls/number.tsx';
import { InvoiceStateChip, Money, OrderStatusBadge } from './order-parts.tsx';
import {
  connectorLabel,
  formatOrderAmount,
  formatOrderDate,
  formatOrderPrice,
  hasInvoice,
  KIND_WORDS,
} from './order-values.ts';
import type { Review } from './use-review.ts';

interface OrderDetailsProps {
  kind: OrderInboxKind;
  order: OrderInboxRecord;
  review: Review;
}

/** What stands beside the connection, or while no order is chosen. */
export const Inspector = ({ title, children }: { title: string; children: ReactNode }) => (
  <aside className="panel panel--pad order-details" aria-label={title}>
    <h2 className="panel__title">{title}</h2>
    <p className="soft">{children}</p>
  </aside>
);

export const OrderDetails = ({ kind, order, review }: OrderDetailsProps) => (
  <aside className="panel order-details" aria-label="تفاصيل الطلب">
    <header className="panel__head">
      <span className="soft">تفاصيل الطلب</span>
      <span className="panel__aside">
        <Button kind="quiet" icon="close" label="إلغاء تحديد الطلب" onClick={() => review.select(null)} />
      </span>
    </header>
    <div className="panel__body" tabIndex={0} role="group" aria-label={`طلب #${order.id}`} key={order.id}>
      <div>
        <h2 className="heading__title">طلب #{order.id}</h2>
        <p>{order.customerName}</p>
        <p className="order-details__signs">
          <OrderStatusBadge order={order} /> <InvoiceStateChip order={order} />
        </p>
      </div>
      {!order.isUnreadable && <Content kind={kind} order={order} />}
    </div>
    {order.isUnreadable ? (
      <footer className="panel__foot">
        <p>
          <b>تعذرت قراءة هذا الطلب</b>كتبه مصدره بصيغة غير معروفة. اطلب من صاحبه إرساله من جديد.
        </p>
      </footer>
    ) : (
      <Actions kind={kind} order={order} review={review} />
    )}
  </aside>
);

const Content = ({ kind, order }: Omit<OrderDetailsProps, 'review'>) => (
  <>
    <div className="sum">
      <p className="sum__row sum__row--total">
        إجمالي الطلب <Money amount={order.total} currency={order.currency} />
      </p>
    </div>
    <Facts order={order} />
    <section>
      <h3>الأصناف</h3>
      {order.lines.map((line, index) => (
        <p className="order-line" key={index}>
          {line.itemName}
          <small>
            {parseOrderNumber(line.quantity)} {line.unit} × <Num>{formatOrderPrice(line.unitPrice)}</Num>{' '}
            {order.currency}
          </small>
          <Num>{formatOrderAmount(orderLineAmount(line), order.currency)}</Num>
        </p>
      ))}
    </section>
    {order.notes && (
      <section>
        <h3>ملاحظات</h3>
        <p className="order-details__text">{order.notes}</p>
      </section>
    )}
    {order.hasPhoto &&
      (order.isPhotoTooLarge ? (
        <p className="soft">صورة الطلب أكبر من أن تُعرض. اطلب من مصدره صورة أصغر.</p>
      ) : (
        <OrderPhoto kind={kind} id={order.id} />
      ))}
    {order.status === 'rejected' && order.rejectionReason && (
      <section>
        <h3>سبب الرفض</h3>
        <p className="order-details__text">{order.rejectionReason}</p>
      </section>
    )}
  </>
);

function Facts({ order }: { order: OrderInboxRecord }) {
  const { invoiceState, invoiceId, lastInvoiceId, lines } = order;
  const isDeleted = invoiceState === 'deleted';
  return (
    <dl className="facts">
      <dt>المصدر</dt>
      <dd title={order.sourceName}>{connectorLabel(order.sourceName)}</dd>
      <dt>تاريخ الإنشاء</dt>
      <dd>{formatOrderDate(order.createdAt)}</dd>
      <dt>التسليم المطلوب</dt>
      <dd>{formatOrderDate(order.requestedDate)}</dd>
      <dt>الأصناف</dt>
      <dd>{lines.length}</dd>
      {invoiceState && (
        <>
          <dt>الفاتورة</dt>
          <dd>
            {isDeleted
              ? `محذوفة · #${cleanText(lastInvoiceId) || '—'}`
              : `#${cleanText(invoiceId) || '—'} · ${invoiceState === 'edited' ? 'معدّلة' : 'محفوظة'}`}
          </dd>
        </>
      )}
      {cleanText(lastInvoiceId) !== '' && !isDeleted && (
        <>
          <dt>فاتورة سابقة</dt>
          <dd>حُذفت #{cleanText(lastInvoiceId)}</dd>
        </>
      )}
    </dl>
  );
}

/** So long an order must stay chosen: on the way through the list with the arrows no photo is needed. */
const PAUSE_MS = 150;

function OrderPhoto({ kind, id }: { kind: OrderInboxKind; id: number }) {
  const [photo, setPhoto] = useState<string | null>();
  useEffect(() => {
    let isShown = true;
    const timer = setTimeout(() => {
      void ask('getOrderPhoto', { kind, id }).then((answer) => {
        if (isShown) setPhoto(answer.ok && isOrderPhoto(answer.photoDataUrl) ? answer.photoDataUrl : null);
      });
    }, PAUSE_MS);
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, [kind, id]);
  return (
    <section>
      <h3>صورة الطلب</h3>
      {photo && <img className="photo" src={photo} alt="صورة مرفقة بالطلب" onError={() => setPhoto(null)} />}
      {photo === undefined && <span className="spinner" role="status" aria-label="جارٍ تحميل الصورة" />}
      {photo === null && <p className="soft">تعذر عرض الصورة</p>}
    </section>
  );
}

function Actions({ kind, order, review }: OrderDetailsProps) {
  const { isBusy } = review;
  if (order.status === 'approved' || order.status === 'rejected') {
    return (
      <footer className="panel__foot">
        {order.status === 'approved' && <InvoiceButton kind={kind} order={order} review={review} />}
        <Button disabled={isBusy} onClick={() => void review.returnToReview(order)}>
          إعادة للمراجعة
        </Button>
      </footer>
    );
  }
  return (
    <footer className="panel__foot">
      <p>
        <b>القرار المحاسبي</b>راجع التفاصيل ثم اعتمد الطلب أو أعده للتعديل.
      </p>
      <Button kind="primary" icon="check" disabled={isBusy} onClick={() => review.ask('approval', order)}>
        مراجعة واعتماد
      </Button>
      {hasInvoice(order) ? (
        // The order follows its invoice: what is typed in the order alone would be lost when that is saved again.
        <Button icon="invoice" onClick={() => void review.openInvoice(order)}>
          {`فتح فاتورة ${KIND_WORDS[kind].invoice}`}
        </Button>
      ) : (
        <Button icon="edit" onClick={() => void review.edit(order)}>
          تعديل
        </Button>
      )}
      <Button kind="danger" icon="close" disabled={isBusy} onClick={() => review.ask('rejection', order)}>
        رفض
      </Button>
    </footer>
  );
}

function InvoiceButton({ kind, order, review }: OrderDetailsProps) {
  const [label, act] = hasInvoice(order)
    ? [`فتح فاتورة ${KIND_WORDS[kind].invoice}`, () => review.openInvoice(order)]
    : order.invoiceState === 'deleted'
      ? ['إنشاء فاتورة بديلة', () => review.openNewInvoice(order)]
      : ['ربط أو إنشاء فاتورة', () => review.ask('link', order)];
  return (
    <Button kind="primary" icon="invoice" disabled={review.isBusy} onClick={() => void act()}>
      {label}
    </Button>
  );
}
