/** Every control in its states, for the eye and for the tests. Only a development server shows this window. */

import { useMemo, useState } from 'react';
import { currencyOptionLabel } from '../../../shared/currencies/currencies.ts';
import { formatAmount } from '../../../shared/formats.ts';
import { findLookupMatches } from '../../../shared/lookup.ts';
import { useWarehouseCards } from '../../lookups.ts';
import type { ScreenProps } from '../../routes.ts';
import { Button } from '../button.tsx';
import { Check } from '../check.tsx';
import { DatePickerInput } from '../date-picker-input.tsx';
import { Field } from '../field.tsx';
import { selectAllOnFocus } from '../grid-keys.ts';
import { Icon } from '../icon.tsx';
import { FormattedAmountInput, NumberInput, PasswordInput, TextArea, TextInput } from '../inputs.tsx';
import { Code, Num } from '../number.tsx';
import { PickerInput } from '../picker-input.tsx';
import { askUser, tellUser } from '../questions.tsx';
import { BalanceSummaryFooter, ReportPeriodRange } from '../report-parts.tsx';
import { AppSelect, InlineSelect } from '../selects.tsx';
import { Empty, StatusLine } from '../status.tsx';
import { Table, type Column } from '../table.tsx';
import { Tabs } from '../tabs.tsx';
import { WarehousePickerField } from '../warehouse-picker-field.tsx';
import { Window } from '../window.tsx';

const LONG = 'شركة الأمل الكبرى للتجارة العامة والاستيراد والتصدير والصناعات الغذائية المحدودة المسؤولية';

interface Account {
  id: number;
  number: string;
  name: string;
  balance: number;
}

const accounts: Account[] = Array.from({ length: 10_000 }, (_, index) => ({
  id: index + 1,
  number: String(121000 + index),
  name: index % 97 === 3 ? `${LONG} ${index}` : `زبون رقم ${index + 1}`,
  balance: ((index * 7919) % 200_000) / 10 - 10_000,
}));

const columns: Column<Account>[] = [
  { id: 'number', label: 'الرقم', kind: 'code', width: 90, value: (account) => account.number },
  { id: 'name', label: 'الحساب', value: (account) => account.name },
  {
    id: 'balance',
    label: 'الرصيد',
    kind: 'num',
    width: 'amount',
    value: (account) => formatAmount(account.balance),
  },
];

const CURRENCIES = [
  'USD',
  'EUR',
  'TRY',
  'AED',
  'SYP',
  'SAR',
  'JOD',
  'IQD',
  'KWD',
  'QAR',
  'EGP',
  'LBP',
  'GBP',
  'CHF',
];

export default function ControlsSheetWindow({ onClose }: ScreenProps) {
  const [text, setText] = useState('طلبية الأسبوع');
  const [rate, setRate] = useState('34.6');
  const [day, setDay] = useState('2026-05-14');
  const [payment, setPayment] = useState('');
  const [currency, setCurrency] = useState('USD');
  const warehouses = useWarehouseCards();
  const [from, setFrom] = useState('المستودع الرئيسي');
  const [to, setTo] = useState('');
  const [bulletinDay, setBulletinDay] = useState('');
  const [tab, setTab] = useState<'lists' | 'fields'>('fields');
  const [search, setSearch] = useState('');
  const [selected, setSelected] = useState<number | null>(null);
  const [answer, setAnswer] = useState('');
  const found = useMemo(
    () =>
      search.trim() === ''
        ? accounts
        : findLookupMatches(accounts, search, [(row) => row.number, (row) => row.name]).map(
            (match) => match.record,
          ),
    [search],
  );

  const ask = async () => {
    const isConfirmed = await askUser({
      title: 'تأكيد حذف الفاتورة',
      text: 'سيتم حذف هذه الفاتورة وأسطرها من الملف المفتوح.',
      sign: 'delete',
      confirm: 'تأكيد الحذف',
    });
    setAnswer(isConfirmed ? 'حذفت' : 'بقيت');
  };

  return (
    <Window
      title="القطع المشتركة"
      icon="settings"
      backdrop="document"
      onClose={onClose}
      end={<Code>v1</Code>}
    >
      <div className="commandbar">
        <div className="commandbar__group">
          <Button kind="primary" icon="save">
            حفظ
          </Button>
          <Button icon="new" disabled>
            جديد
          </Button>
          <Button icon="print" busy>
            طباعة
          </Button>
          <Button kind="danger" icon="delete" onClick={() => void ask()}>
            حذف
          </Button>
          <Button
            icon="info"
            label="رسالة"
            onClick={() => void tellUser('تنبيه', 'المستودع خالٍ من هذه المادة', 'warning')}
          />
          <Button kind="link">نسيت كلمة المرور؟</Button>
        </div>
        <StatusLine state={answer ? 'saved' : 'idle'} message={answer} />
        <ReportPeriodRange fromDate="2026-01-01" toDate="2026-05-14" />
      </div>
      <div className="window__body" onFocusCapture={selectAllOnFocus}>
        <Tabs
          label="أقسام الصفحة"
          selected={tab}
          onSelect={setTab}
          tabs={[
            { id: 'fields', label: 'الحقول' },
            { id: 'lists', label: 'القوائم' },
          ]}
        >
          {tab === 'fields' ? (
            <>
              <section className="fields" aria-label="حقول مستند">
                <Field label="العملة" width={158}>
                  <InlineSelect
                    value={currency}
                    options={CURRENCIES}
                    onChange={setCurrency}
                    optionLabel={currencyOptionLabel}
                    searchable
                  />
                </Field>
                <Field label="التعادل" width={100}>
                  <FormattedAmountInput value={rate} onChange={(event) => setRate(event.target.value)} />
                </Field>
                <Field label="الدفع" width={110}>
                  <AppSelect value={payment} onChange={(event) => setPayment(event.target.value)}>
                    <option value="">بدون</option>
                    <option value="cash">نقدي</option>
                    <option value="credit">آجل</option>
                    <option value="old" disabled>
                      قديم
                    </option>
                    <option value="long">{LONG}</option>
                  </AppSelect>
                </Field>
                <Field label="التاريخ" width={122}>
                  <DatePickerInput value={day} onChange={setDay} />
                </Field>
                <Field label="الحساب">
                  <PickerInput
                    value={text}
                    onChange={(event) => setText(event.target.value)}
                    onPick={() => setAnswer('فتح الدليل')}
                  />
                </Field>
                <Field label="عنوان طويل جداً لا يتسع له مكانه في السطر" width={120}>
                  <TextInput defaultValue={LONG} />
                </Field>
              </section>
              <section className="fields" aria-label="حقول تفتح نوافذ">
                <Field label="من المستودع" width={200}>
                  <WarehousePickerField value={from} options={warehouses} onChange={setFrom} />
                </Field>
                <Field label="إلى المستودع" width={200}>
                  <WarehousePickerField value={to} options={warehouses} onChange={setTo} />
                </Field>
                <Field label="تاريخ النشرة" width={122}>
                  <DatePickerInput value={bulletinDay} onChange={setBulletinDay} externalWindow />
                </Field>
              </section>
              <div className="row">
                <section className="panel panel--pad panel--grow" aria-label="بطاقة">
                  <div className="form">
                    <Field label="رقم المادة" required error="رقم المادة مستخدم بالفعل">
                      <TextInput kind="code" defaultValue="M-1042" />
                    </Field>
                    <Field label="السعر">
                      <NumberInput value="-1,250.50" />
                    </Field>
                    <Field label="للقراءة">
                      <TextInput defaultValue={LONG} readOnly />
                    </Field>
                    <Field label="مقفل">
                      <TextInput defaultValue="131 - الصندوق" disabled />
                    </Field>
                    <Field label="تاريخ مقفل">
                      <DatePickerInput value="2026-05-14" onChange={setDay} disabled />
                    </Field>
                    <Field label="كلمة المرور">
                      <PasswordInput defaultValue="secret" />
                    </Field>
                    <Field label="ملاحظات">
                      <TextArea defaultValue="يحفظ بعيداً عن الضوء" />
                    </Field>
                    <div>
                      <Check label="فعال" defaultChecked /> <Check label="مقفل" disabled />{' '}
                      <Check kind="radio" name="unit" label="الوحدة 1" defaultChecked />{' '}
                      <Check kind="radio" name="unit" label="الوحدة 2" />{' '}
                      <Check kind="switch" label="ترحيل آلي" />
                    </div>
                  </div>
                </section>
                <section className="panel panel--grow" aria-label="مواد الفاتورة">
                  <div className="scroll">
                    <table className="grid">
                      <colgroup>
                        <col style={{ inlineSize: 36 }} />
                        <col />
                        <col style={{ inlineSize: 90 }} />
                        <col style={{ inlineSize: 100 }} />
                        <col style={{ inlineSize: 84 }} />
                        <col style={{ inlineSize: 30 }} />
                      </colgroup>
                      <thead>
                        <tr>
                          <th className="grid__no">#</th>
                          <th>المادة</th>
                          <th>الكمية</th>
                          <th>السعر</th>
                          <th>عملة السطر</th>
                          <th aria-label="حذف" />
                        </tr>
                      </thead>
                      <tbody>
                        {['زيت زيتون بكر 1 لتر', 'أرز بسمتي 5 كغ', LONG, ''].map((item, index) => (
                          <tr key={index}>
                            <td className="grid__no">{index + 1}</td>
                            <td>
                              <input aria-label="المادة" defaultValue={item} />
                            </td>
                            <td>
                              <input className="num" aria-label="الكمية" defaultValue={item && '48.00'} />
                            </td>
                            <td>
                              <input className="num" aria-label="السعر" defaultValue={item && '-6.75'} />
                            </td>
                            <td>
                              <InlineSelect
                                value={currency}
                                options={CURRENCIES}
                                onChange={setCurrency}
                                optionLabel={currencyOptionLabel}
                                ariaLabel="عملة السطر"
                                searchable
                              />
                            </td>
                            <td>
                              <button
                                type="button"
                                className="grid__delete"
                                tabIndex={-1}
                                aria-label="حذف السطر"
                                title="حذف السطر"
                                disabled={index === 3}
                                onClick={() => setAnswer(`حذف السطر ${index + 1}`)}
                              >
                                <Icon name="close" />
                              </button>
                            </td>
                          </tr>
                        ))}
                      </tbody>
                    </table>
                  </div>
                </section>
              </div>
              <p>
                الرصيد بين النص <Num>-1,250.50</Num> والعملة <Code>USD</Code> والسند <Code>SI-0148</Code>{' '}
                وبعده نص.
              </p>
              <StatusLine state="saving" message="جار الحفظ في قاعدة بيانات SQL Server" />
              <StatusLine state="error" message="أكمل السطر: المادة والكمية والسعر مطلوبة" />
            </>
          ) : (
            <section className="panel panel--grow" aria-label="الحسابات">
              <div className="commandbar">
                <Field label="بحث" inline>
                  <TextInput value={search} onChange={(event) => setSearch(event.target.value)} />
                </Field>
              </div>
              <Table
                label="الحسابات"
                columns={columns}
                rows={found}
                rowKey={(account) => account.id}
                selectedKey={selected}
                onSelect={(account) => setSelected(account.id)}
                onOpen={(account) => setAnswer(account.name)}
              >
                <Empty icon="search">لا يوجد حساب مطابق</Empty>
              </Table>
              <BalanceSummaryFooter
                items={[
                  { label: 'مدين', value: '12,945.25' },
                  { label: 'الرصيد', value: '-4,983.15', emphasis: true, tone: 'loss' },
                ]}
              />
            </section>
          )}
        </Tabs>
      </div>
    </Window>
  );
}
