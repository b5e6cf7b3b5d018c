/** One inbox: its list, the chosen order beside it, and the questions about that order. */

import { useEffect, useRef } from 'react';
import type { OrderInboxKind } from '../../../contract/order-inbox.ts';
import { Button } from '../../controls/button.tsx';
import { Notice } from '../../controls/status.tsx';
import { InvoiceLinkPicker } from './invoice-link-picker.tsx';
import { Inspector, OrderDetails } from './order-details.tsx';
import { LocalOrderEditor } from './order-editor.tsx';
import { OrderList } from './order-list.tsx';
import { KIND_WORDS } from './order-values.ts';
import { ApprovalDialog, RejectionDialog } from './review-questions.tsx';
import type { Orders } from './use-inbox.ts';
import { useReview, type Review } from './use-review.ts';

interface OrderReviewProps {
  kind: OrderInboxKind;
  /** Undefined until they are read. */
  orders: Orders | undefined;
  onOrders: (orders: Orders) => void;
}

export function OrderReview({ kind, orders, onOrders }: OrderReviewProps) {
  const review = useReview(kind, orders, onOrders);
  const { selected, error, question, draft } = review;
  const words = KIND_WORDS[kind];
  const main = useRef<HTMLElement>(null);
  // A button that was pressed may be gone with what it did: the keys then go to the list, or to what begins one.
  useEffect(() => {
    if (document.activeElement === document.body)
      main.current?.querySelector<HTMLElement>('.report, .empty .btn')?.focus({ preventScroll: true });
  });
  return (
    <>
      <section className="orders" ref={main} aria-label={`طلبات ${words.order}`}>
        <header className="toolbar">
          <div className="heading">
            <p>{kind === 'sales' ? 'المبيعات / الطلبات' : 'المشتريات / الطلبات'}</p>
            <h2 className="heading__title">طلبات {words.order}</h2>
            <p>مكان واحد لمراجعة الطلبات واتخاذ القرار.</p>
          </div>
          <div className="toolbar toolbar__end">
            <Button icon="refresh" label="تحديث الطلبات" title="تحديث" onClick={() => void review.read()} />
            <Button icon="plus" onClick={review.startNew}>
              طلب جديد
            </Button>
          </div>
        </header>
        {error && !draft && !question && (
          <Notice text={error} closeLabel="إغلاق الخطأ" onClose={review.closeError} />
        )}
        <OrderList
          kind={kind}
          orders={orders}
          hasFailed={review.hasFailed}
          selectedId={selected?.id ?? null}
          onSelect={review.select}
          onNew={review.startNew}
        />
        {review.toast && (
          <div className="toasts">
            <Notice
              text={review.toast}
              tone="success"
              closeLabel="إغلاق الإشعار"
              onClose={review.closeToast}
            />
          </div>
        )}
      </section>
      {selected && !selected.isBrief ? (
        <OrderDetails kind={kind} order={selected} review={review} />
      ) : (
        <Inspector title="تفاصيل الطلب">
          {selected ? 'جارٍ قراءة الطلب…' : 'اختر طلبًا من القائمة لعرض الأصناف والمبالغ وإجراءات المراجعة.'}
        </Inspector>
      )}
      <Questions kind={kind} review={review} />
      {draft && (
        <LocalOrderEditor
          kind={kind}
          order={draft}
          onChange={review.type}
          onClose={() => void review.closeEditor()}
          onSave={() => void review.saveDraft()}
          busy={review.isBusy}
          error={error}
        />
      )}
    </>
  );
}

function Questions({ kind, review }: { kind: OrderInboxKind; review: Review }) {
  if (!review.question) return null;
  const { about, order } = review.question;
  const { isBusy: busy, error, closeQuestion: onClose } = review;
  const shared = { kind, order, busy, error, onClose };
  if (about === 'approval')
    return <ApprovalDialog {...shared} onApprove={() => void review.approve(order)} />;
  if (about === 'rejection') {
    return <RejectionDialog {...shared} onReject={(reason) => void review.reject(order, reason)} />;
  }
  return (
    <InvoiceLinkPicker
      {...shared}
      onLink={(invoice) => void review.linkInvoice(order, invoice)}
      onNew={() => void review.openNewInvoice(order)}
    />
  );
}
