/** Which saved invoice belongs to an order that was approved before. */

import { useEffect, useState } from 'react';
import type { InvoiceRecord } from '../../../contract/invoice-records.ts';
import type { OrderInboxKind, OrderInboxRecord } from '../../../contract/order-inbox.ts';
import { ask } from '../../bridge.ts';
import { Icon } from '../../controls/icon.tsx';
import { Dialog } from '../../controls/questions.tsx';
import { Empty, Notice } from '../../controls/status.tsx';
import { describeFailure } from '../../failures.ts';
import { Money } from './order-parts.tsx';
import { formatOrderDate } from './order-values.ts';

const lists = { sales: 'getSalesInvoices', purchase: 'getPurchaseInvoices' } as const;

interface InvoiceLinkPickerProps {
  kind: OrderInboxKind;
  order: OrderInboxRecord;
  busy: boolean;
  error: string;
  onLink: (invoice: InvoiceRecord) => void;
  onNew: () => void;
  onClose: () => void;
}

/** The host searches: a company has tens of thousands of invoices. */
const PAUSE_MS = 200;

function useLinkableInvoices(kind: OrderInboxKind, orderId: number, search: string) {
  const [state, setState] = useState<{ invoices?: readonly InvoiceRecord[]; failure?: string }>({});
  useEffect(() => {
    let isAwaited = true;
    const read = async () => {
      const answer = await ask(lists[kind], { forOrder: { id: orderId, search: search.trim() } });
      if (!isAwaited) return;
      setState(
        answer.ok
          ? { invoices: answer.invoices.toReversed() }
          : { invoices: [], failure: describeFailure(answer.error, 'تعذر تحميل الفواتير') },
      );
    };
    const timer = setTimeout(() => void read(), search ? PAUSE_MS : 0);
    return () => {
      isAwaited = false;
      clearTimeout(timer);
    };
  }, [kind, orderId, search]);
  return state;
}

export function InvoiceLinkPicker(props: InvoiceLinkPickerProps) {
  const { kind, order, busy, error, onLink, onNew, onClose } = props;
  const [search, setSearch] = useState('');
  const { invoices, failure } = useLinkableInvoices(kind, order.id, search);
  const problem = error || failure;
  return (
    <Dialog
      title="ربط فاتورة محفوظة"
      sign="link"
      confirm="إنشاء فاتورة جديدة"
      busy={busy}
      ignoresEscape
      onConfirm={onNew}
      onCancel={() => !busy && onClose()}
      body={
        <>
          <span className="control">
            <Icon name="search" />
            <input
              type="text"
              data-default
              aria-label="بحث في الفواتير"
              placeholder="ابحث برقم الفاتورة أو اسم الطرف"
              autoComplete="off"
              spellCheck={false}
              value={search}
              onChange={({ target }) => setSearch(target.value)}
            />
          </span>
          <div className="panel linkable-invoices">
            {!invoices && <Empty loading>جارٍ تحميل الفواتير…</Empty>}
            {invoices?.length === 0 && !failure && <Empty>لا توجد فواتير متاحة تطابق البحث.</Empty>}
            {invoices?.map((invoice) => (
              <button
                key={invoice.id}
                type="button"
                className="list__row"
                disabled={busy}
                onClick={() => onLink(invoice)}
              >
                <span className="list__main">
                  <b>#{invoice.invoiceNumber || invoice.id}</b>
                  <small className="soft">
                    {invoice.supplier} · {formatOrderDate(invoice.invoiceDate)}
                  </small>
                </span>
                <Money amount={invoice.totalForeign} currency={invoice.currencyName} />
              </button>
            ))}
          </div>
          {problem && <Notice text={problem} />}
        </>
      }
    >
      اختر الفاتورة التي حُفظت لهذا الطلب. سيُفتح رقمها نفسه لاحقًا، وستظهر تعديلاتها وحالة حذفها هنا.
    </Dialog>
  );
}
