/** Where a local order is typed, or one that waits for its review is corrected. The host checks it when it is saved. */

import { useEffect, useId, useRef, type KeyboardEvent } from 'react';
import type { OrderForm, OrderInboxKind, OrderInboxLine } from '../../../contract/order-inbox.ts';
import { orderTotal } from '../../../shared/documents/orders.ts';
import { Button } from '../../controls/button.tsx';
import { DatePickerInput } from '../../controls/date-picker-input.tsx';
import { Field } from '../../controls/field.tsx';
import { selectAllOnFocus } from '../../controls/grid-keys.ts';
import { NumberInput, TextArea, TextInput } from '../../controls/inputs.tsx';
import { Modal } from '../../controls/modal.tsx';
import { Notice } from '../../controls/status.tsx';
import { Money } from './order-parts.tsx';
import { KIND_WORDS, newOrderLine } from './order-values.ts';

interface LocalOrderEditorProps {
  kind: OrderInboxKind;
  order: OrderForm;
  onChange: (order: OrderForm) => void;
  onClose: () => void;
  onSave: () => void;
  busy: boolean;
  error: string;
}

/** Enter leads from field to field, and on to the button for the next line. A date opens by the arrow down. */
function goOnWithEnter(event: KeyboardEvent<HTMLElement>) {
  const { key, target, currentTarget, nativeEvent } = event;
  const isField = (target as Element).matches('input, [role="combobox"][aria-expanded="false"]');
  if (key !== 'Enter' || nativeEvent.isComposing || !isField) return;
  event.preventDefault();
  const stops = [...currentTarget.querySelectorAll<HTMLElement>('.control, [data-adds]')];
  stops[stops.indexOf(target as HTMLElement) + 1]?.focus();
}

export function LocalOrderEditor(props: LocalOrderEditorProps) {
  const { kind, order, onChange, onClose, onSave, busy, error } = props;
  const id = useId();
  const words = KIND_WORDS[kind];
  const isNew = !order.id;
  const lines = useRef<HTMLElement>(null);
  const count = order.lines.length;
  const known = useRef(count);
  useEffect(() => {
    if (count > known.current)
      lines.current?.querySelector<HTMLElement>('[role="group"]:last-of-type input')?.focus();
    known.current = count;
  }, [count]);
  const text = (field: 'customerName' | 'currency' | 'discount' | 'allowance' | 'notes') => ({
    value: String(order[field] ?? ''),
    onChange: ({ target }: { target: { value: string } }) => onChange({ ...order, [field]: target.value }),
  });
  const setLine = (index: number, change: Partial<OrderInboxLine>) =>
    onChange({
      ...order,
      lines: order.lines.map((line, at) => (at === index ? { ...line, ...change } : line)),
    });
  return (
    <Modal onLeave={onClose}>
      <section
        className="panel order-editor"
        role="dialog"
        aria-modal="true"
        tabIndex={-1}
        aria-label={isNew ? `طلب ${words.newOrder} جديد` : `تعديل طلب ${words.order}`}
        onFocusCapture={selectAllOnFocus}
        onKeyDown={goOnWithEnter}
      >
        <header className="panel__head">
          <div className="heading">
            <p>طلب {words.newOrder}</p>
            <h2 className="heading__title">{isNew ? 'طلب محلي جديد' : `تعديل الطلب #${order.id}`}</h2>
            <p>أدخل التفاصيل ثم احفظ الطلب للمراجعة.</p>
          </div>
          <span className="panel__aside">
            <Button kind="quiet" icon="close" label="إغلاق" tabIndex={-1} onClick={onClose} />
          </span>
        </header>
        <div className="panel__body">
          <section aria-labelledby={`${id}-basics`}>
            <h3 id={`${id}-basics`}>المعلومات الأساسية</h3>
            <div className="fields">
              <Field label={words.party}>
                <TextInput data-default maxLength={200} {...text('customerName')} />
              </Field>
              <Field label="العملة" width={120}>
                <TextInput maxLength={30} {...text('currency')} />
              </Field>
              <Field label="تاريخ التسليم المطلوب" width={158}>
                <DatePickerInput
                  value={order.requestedDate ?? ''}
                  onChange={(requestedDate) => onChange({ ...order, requestedDate })}
                />
              </Field>
            </div>
          </section>
          <section ref={lines} aria-labelledby={`${id}-lines`}>
            <h3 id={`${id}-lines`}>
              الأصناف <span className="soft">{count} صنف</span>
            </h3>
            {order.lines.map((line, index) => (
              <OrderLineFields
                key={index}
                number={index + 1}
                line={line}
                isOnly={count === 1}
                onChange={(change) => setLine(index, change)}
                onRemove={() => onChange({ ...order, lines: order.lines.filter((_, at) => at !== index) })}
              />
            ))}
            <Button
              icon="plus"
              data-adds
              onClick={() => onChange({ ...order, lines: [...order.lines, newOrderLine()] })}
            >
              إضافة صنف
            </Button>
          </section>
          <section aria-labelledby={`${id}-more`}>
            <h3 id={`${id}-more`}>التعديلات والملاحظات</h3>
            <div className="fields">
              <Field label="خصم الطلب" width={120}>
                <NumberInput takesDecimalComma {...text('discount')} />
              </Field>
              <Field label="إضافة الطلب" width={120}>
                <NumberInput takesDecimalComma {...text('allowance')} />
              </Field>
              <Field label="ملاحظات للمحاسب">
                <TextArea
                  rows={2}
                  maxLength={2000}
                  placeholder="تفاصيل التسليم أو تعليمات إضافية…"
                  {...text('notes')}
                />
              </Field>
            </div>
          </section>
        </div>
        <footer className="panel__foot">
          <span className="soft">الإجمالي التقديري</span>
          <strong className="order-editor__total">
            <Money amount={orderTotal(order)} currency={order.currency} />
          </strong>
          <span className="toolbar__end" />
          <Button onClick={onClose}>إلغاء</Button>
          <Button kind="primary" icon="save" busy={busy} onClick={onSave}>
            {busy ? 'جارٍ الحفظ…' : 'حفظ الطلب'}
          </Button>
          {error && <Notice text={error} />}
        </footer>
      </section>
    </Modal>
  );
}

interface OrderLineFieldsProps {
  number: number;
  line: OrderInboxLine;
  isOnly: boolean;
  onChange: (change: Partial<OrderInboxLine>) => void;
  onRemove: () => void;
}

function OrderLineFields({ number, line, isOnly, onChange, onRemove }: OrderLineFieldsProps) {
  const text = (field: 'itemName' | 'unit' | 'quantity' | 'unitPrice' | 'discount' | 'allowance') => ({
    value: String(line[field] ?? ''),
    onChange: ({ target }: { target: { value: string } }) => onChange({ [field]: target.value }),
  });
  return (
    <div className="fields order-editor__line" role="group" aria-label={`الصنف ${number}`}>
      <b className="order-editor__number">الصنف {number}</b>
      <Field label="اسم الصنف">
        <TextInput maxLength={200} {...text('itemName')} />
      </Field>
      <Field label="الوحدة" width={84}>
        <TextInput maxLength={80} {...text('unit')} />
      </Field>
      <Field label="الكمية" width={76}>
        <NumberInput takesDecimalComma {...text('quantity')} />
      </Field>
      <Field label="سعر الوحدة" width={104}>
        <NumberInput takesDecimalComma {...text('unitPrice')} />
      </Field>
      <Field label="الخصم" width={84}>
        <NumberInput takesDecimalComma {...text('discount')} />
      </Field>
      <Field label="الإضافة" width={84}>
        <NumberInput takesDecimalComma {...text('allowance')} />
      </Field>
      <Button kind="danger" disabled={isOnly} onClick={onRemove}>
        حذف
      </Button>
    </div>
  );
}
