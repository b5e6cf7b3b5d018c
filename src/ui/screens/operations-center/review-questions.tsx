/** What is asked before an order is approved or rejected. */

import { useState } from 'react';
import type { OrderInboxKind, OrderInboxRecord } from '../../../contract/order-inbox.ts';
import { cleanText } from '../../../shared/values.ts';
import { Field } from '../../controls/field.tsx';
import { Icon } from '../../controls/icon.tsx';
import { TextArea } from '../../controls/inputs.tsx';
import { Dialog } from '../../controls/questions.tsx';
import { Notice } from '../../controls/status.tsx';
import { Money } from './order-parts.tsx';
import { hasInvoice, KIND_WORDS } from './order-values.ts';

interface ReviewQuestionProps {
  kind: OrderInboxKind;
  order: OrderInboxRecord;
  busy: boolean;
  onClose: () => void;
}

interface ApprovalDialogProps extends ReviewQuestionProps {
  onApprove: () => void;
}

export function ApprovalDialog({ kind, order, busy, onClose, onApprove }: ApprovalDialogProps) {
  const words = KIND_WORDS[kind];
  return (
    <Dialog
      caption="المراجعة النهائية"
      title={`اعتماد طلب ${words.order} #${order.id}`}
      confirm="فتح الفاتورة واعتماد الطلب"
      cancel="رجوع"
      busy={busy}
      onConfirm={onApprove}
      onCancel={() => !busy && onClose()}
      body={
        <dl className="facts">
          <dt>{words.party}</dt>
          <dd>{order.customerName}</dd>
          <dt>الأصناف</dt>
          <dd>{order.lines.length}</dd>
          <dt>الإجمالي</dt>
          <dd>
            <Money amount={order.total} currency={order.currency} />
          </dd>
        </dl>
      }
    >
      ستُفتح فاتورة {words.invoice} بالمورد أو العميل والأصناف والكميات والأسعار من الطلب. راجع الفاتورة قبل
      حفظها، ثم سيظهر قرار الاعتماد لصاحب الطلب على الهاتف.
    </Dialog>
  );
}

interface RejectionDialogProps extends ReviewQuestionProps {
  error: string;
  onReject: (reason: string) => void;
}

export function RejectionDialog({ kind, order, busy, error, onClose, onReject }: RejectionDialogProps) {
  const [reason, setReason] = useState('');
  const isInvoiced = hasInvoice(order);
  const confirm = isInvoiced ? 'تأكيد الرفض ومعالجة الفاتورة' : 'تأكيد الرفض';
  return (
    <Dialog
      caption="قرار المحاسبة"
      title={`رفض طلب ${KIND_WORDS[kind].order} #${order.id}`}
      sign="refuse"
      confirm={busy ? 'جارٍ الرفض…' : confirm}
      busy={busy}
      isIncomplete={reason.trim() === ''}
      ignoresEscape
      onConfirm={() => onReject(reason.trim())}
      onCancel={() => !busy && onClose()}
      body={
        <>
          {isInvoiced && (
            <div className="notice" data-tone="warning">
              <Icon name="warning" />
              <p>
                <b>الفاتورة المرتبطة #{cleanText(order.invoiceId)}</b>إذا كانت الفاتورة لا تزال محفوظة فسيتم
                حذفها مع قيدها وتأثيرها على المخزون. إذا حُذفت مسبقًا فسيُصحَّح ارتباط الطلب بها. لا يمكن التراجع
                عن الرفض من الطلب.
              </p>
            </div>
          )}
          <Field label="سبب الرفض" required>
            <TextArea
              data-default
              rows={3}
              maxLength={2000}
              placeholder="اشرح سبب رفض الطلب…"
              value={reason}
              onChange={({ target }) => setReason(target.value)}
            />
          </Field>
          {error && <Notice text={error} />}
        </>
      }
    >
      اكتب سبب الرفض ليظهر لصاحب الطلب في التطبيق.
    </Dialog>
  );
}
