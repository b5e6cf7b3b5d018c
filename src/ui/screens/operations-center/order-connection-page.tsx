/** Whether phones, connector and accounting use the same server of the company. It only tells: their settings are theirs. */

import { useEffect, useState } from 'react';
import type {
  ConnectorSummaryItem,
  OrderConnectionState,
  SalesOrderConnection,
} from '../../../contract/order-inbox.ts';
import { cleanText } from '../../../shared/values.ts';
import { ask } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Field } from '../../controls/field.tsx';
import { Icon } from '../../controls/icon.tsx';
import { TextInput } from '../../controls/inputs.tsx';
import { AppSelect } from '../../controls/selects.tsx';
import { StatusLine, type StatusLineProps } from '../../controls/status.tsx';
import { describeFailure } from '../../failures.ts';
import { formatOrderDate } from './order-values.ts';

const SEEN_LATELY_MS = 120_000;

const isSeenLately = ({ lastSeenAt }: ConnectorSummaryItem): boolean =>
  Date.now() - new Date(cleanText(lastSeenAt)).getTime() < SEEN_LATELY_MS;

interface CardState {
  text: string;
  isGood?: boolean;
  note: string;
}

function connectorState(result: OrderConnectionState | null): CardState {
  const source = result?.selected;
  const note = source?.lastSeenAt
    ? `آخر ظهور: ${formatOrderDate(source.lastSeenAt)}`
    : 'اختر مصدرًا ثم افحص حالته.';
  if (!result) return { text: 'بانتظار الفحص', note };
  if (!source) return { text: 'المصدر غير موجود', note };
  return isSeenLately(source) ? { text: 'متصل حديثًا', isGood: true, note } : { text: 'آخر اتصال قديم', note };
}

const phoneState = (result: OrderConnectionState | null): CardState => ({
  text: result ? `${result.receivedCount} طلب وصل` : 'بانتظار الفحص',
  note: result?.lastReceivedAt
    ? `آخر وصول: ${formatOrderDate(result.lastReceivedAt)}`
    : 'يظهر الاتصال الفعلي بعد إرسال طلب تجريبي من الهاتف.',
});

export function OrderConnectionPage() {
  const [form, setForm] = useState<SalesOrderConnection>({ apiUrl: '', sourceId: '' });
  const [result, setResult] = useState<OrderConnectionState | null>(null);
  const [work, setWork] = useState<'save' | 'test' | null>(null);
  const [status, setStatus] = useState<StatusLineProps>({});
  const fail = (error: string | undefined, sentence: string) =>
    setStatus({ state: 'error', message: describeFailure(error, sentence) });

  useEffect(() => {
    void ask('getSalesOrderConnection').then((answer) => {
      // What was typed before the answer came stays.
      if (answer.ok) setForm((now) => (now.apiUrl || now.sourceId ? now : answer.settings));
      else setStatus({ state: 'error', message: describeFailure(answer.error, 'تعذر تحميل الإعدادات') });
    });
  }, []);

  const test = async (settings: SalesOrderConnection) => {
    setWork('test');
    const answer = await ask('testSalesOrderConnection', settings);
    setWork(null);
    setResult(answer.ok ? answer : null);
    if (!answer.ok) fail(answer.error, 'تعذر فحص الاتصال');
  };
  const testForm = () => {
    setStatus({});
    void test(form);
  };
  const save = async () => {
    setWork('save');
    setStatus({});
    const answer = await ask('saveSalesOrderConnection', form);
    if (!answer.ok) {
      setWork(null);
      return fail(answer.error, 'تعذر الحفظ');
    }
    setForm(answer.settings);
    setStatus({ state: 'saved', message: 'حُفظت إعدادات هذه الشركة' });
    await test(answer.settings);
  };

  const isBusy = work !== null;
  const sources = result?.connectors ?? [];
  const isListed = sources.some(({ sourceId }) => sourceId === form.sourceId);
  const cannotAsk = isBusy || form.apiUrl.trim() === '';
  return (
    <section className="orders">
      <header className="toolbar">
        <div className="heading">
          <p>مركز العمليات / الاتصال</p>
          <h2 className="heading__title">اتصال التطبيقات</h2>
          <p>تحقق من أن الهاتف والموصل والمحاسبة تستخدم خادم الشركة نفسه.</p>
        </div>
        <div className="toolbar toolbar__end">
          <Button icon="refresh" disabled={isBusy} onClick={testForm}>
            فحص الآن
          </Button>
        </div>
      </header>
      <section className="panel panel--pad" aria-label="خادم الشركة">
        <div className="heading">
          <h3 className="heading__title">خادم الشركة</h3>
          <p>ضع نفس عنوان API المحفوظ في تطبيق الهاتف و Quorvel.</p>
        </div>
        <div className="form">
          <Field label="عنوان الخادم">
            <TextInput
              type="url"
              kind="code"
              placeholder="https://orders.example.com"
              value={form.apiUrl}
              onChange={({ target }) => setForm({ ...form, apiUrl: target.value })}
            />
          </Field>
          <Field label="مصدر المحاسبة">
            <AppSelect
              value={form.sourceId}
              placeholder="اختر المصدر"
              onChange={({ target }) => setForm({ ...form, sourceId: target.value })}
            >
              <option value="">اختر المصدر</option>
              {sources.map((source) => (
                <option key={source.sourceId} value={cleanText(source.sourceId)}>
                  {`${cleanText(source.displayName) || cleanText(source.sourceName)} · ${cleanText(source.sourceId)}`}
                </option>
              ))}
              {form.sourceId && !isListed && <option value={form.sourceId}>{form.sourceId}</option>}
            </AppSelect>
          </Field>
        </div>
        <div className="toolbar">
          <Button kind="primary" icon="save" disabled={cannotAsk} onClick={() => void save()}>
            حفظ الإعدادات
          </Button>
          <Button icon="search" disabled={cannotAsk} onClick={testForm}>
            {isBusy ? 'جارٍ الفحص…' : 'اكتشاف المصادر'}
          </Button>
          <StatusLine {...status} />
        </div>
      </section>
      <div className="figures">
        <ConnectionCard title="Quorvel" state={connectorState(result)} />
        <ConnectionCard title="طلبات الهاتف" state={phoneState(result)} />
      </div>
      <p className="tip">
        يحفظ هذا العنوان للعرض والفحص داخل شركة المحاسبة. يجب ضبط العنوان نفسه داخل تطبيق الهاتف و Quorvel؛ لا
        تتغير إعداداتهما من هنا.
      </p>
    </section>
  );
}

const ConnectionCard = ({ title, state }: { title: string; state: CardState }) => (
  <section className="figure" aria-label={title}>
    <h3 className="figure__label">{title}</h3>
    <p className="figure__value" data-tone={state.isGood ? 'success' : undefined}>
      {state.isGood && <Icon name="check" />} {state.text}
    </p>
    <p className="figure__trend">{state.note}</p>
  </section>
);
