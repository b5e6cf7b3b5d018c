/** Adds one currency: chosen from the world's list, or typed. */

import { useEffect, useId, useMemo, useState, type FormEvent } from 'react';
import type { Currency } from '../../../contract/records.ts';
import {
  CURRENCY_RECORD_TEMPLATES,
  CURRENCY_RECORDS_BY_CODE,
} from '../../../shared/currencies/currency-catalogue.ts';
import { currencyOptionLabel } from '../../../shared/currencies/currencies.ts';
import { formatInverseRate10, formatQuantity3, formatUnitCost } from '../../../shared/formats.ts';
import { parseRate } from '../../../shared/numbers.ts';
import { ask } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Check } from '../../controls/check.tsx';
import { BasicDropdown } from '../../controls/dropdown.tsx';
import { Field } from '../../controls/field.tsx';
import { FormattedAmountInput, TextInput } from '../../controls/inputs.tsx';
import { keysWaitFor } from '../../controls/lookups-under-way.ts';
import { StatusLine, type StatusLineProps } from '../../controls/status.tsx';
import { Window } from '../../controls/window.tsx';
import { refuseMistypedField } from '../../controls/typed-texts.ts';
import { describeFailure } from '../../failures.ts';
import { useTypedWork } from '../../kits/typed-work.ts';
import type { ScreenProps } from '../../routes.ts';
import { isKnownAs } from './currency-rows.ts';

const blank = {
  currencyName: '',
  latinName: '',
  symbol: '',
  partsName: '',
  latinPartsName: '',
  partsPrecision: '100',
  rate: '',
  exchangeRate: '',
  isBase: false,
};

const texts = ['currencyName', 'latinName', 'symbol', 'partsName', 'rate', 'exchangeRate'] as const;

/** "1 ليرة جديدة = 100 SYP": whether that is what was meant is seen at once. */
function describeRate({ currencyName, rate, exchangeRate }: typeof blank, base: string | undefined) {
  const [units, worth] = [parseRate(rate), parseRate(exchangeRate)];
  if (!base || !currencyName.trim() || !(units > 0 && worth > 0)) return null;
  const numberText = (value: number) => (value < 1 ? formatUnitCost(value) : formatQuantity3(value));
  // Each amount by itself: between names in two scripts the numbers would change their sides.
  const sentence = (one: string, value: number, other: string) => (
    <p className="soft">
      <bdi>1 {one}</bdi> ={' '}
      <bdi>
        {numberText(value)} {other}
      </bdi>
    </p>
  );
  const name = currencyName.trim();
  return (
    <div>
      {sentence(name, worth, base)}
      {worth < 1 && sentence(base, units, name)}
    </div>
  );
}

export function CurrencyEditor({ onClose }: ScreenProps) {
  const [currencies, setCurrencies] = useState<readonly Currency[] | null>(null);
  const [code, setCode] = useState('');
  const [form, setForm] = useState(blank);
  const [status, setStatus] = useState<StatusLineProps>({});
  const formId = useId();
  const fail = (message: string) => setStatus({ state: 'error', message });

  const { leaveFor, noteSave } = useTypedWork(() =>
    texts.some((name) => status.state !== 'saved' && form[name] !== blank[name]),
  );
  useEffect(() => {
    void ask('listCurrencies').then((answer) => {
      if (!answer.ok) return fail(describeFailure(answer.error, 'تعذر قراءة العملات'));
      setCurrencies(answer.currencies);
      setForm((typed) => ({ ...typed, isBase: answer.currencies.length === 0 }));
    });
  }, []);
  const offered = useMemo(() => {
    const used = (currencies ?? []).map((currency) =>
      CURRENCY_RECORD_TEMPLATES.find((template) => isKnownAs(currency, template)),
    );
    return CURRENCY_RECORD_TEMPLATES.filter((template) => !used.includes(template)).map(
      ({ currencyName }) => ({
        id: currencyName,
        label: currencyOptionLabel(currencyName),
      }),
    );
  }, [currencies]);

  const choose = (chosen: string) => {
    const template = CURRENCY_RECORDS_BY_CODE.get(chosen);
    if (!template) return;
    const { currencyName, latinName, symbol, partsName, latinPartsName, partsPrecision } = template;
    setCode(chosen);
    setForm({ ...form, currencyName, latinName, symbol, partsName, latinPartsName, partsPrecision });
  };
  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (status.state === 'saving') return;
    const mistyped = refuseMistypedField();
    if (mistyped) return fail(mistyped);
    setStatus({ state: 'saving' });
    const answer = await ask('saveCurrency', { ...form, id: null });
    if (!answer.ok) return fail(describeFailure(answer.error, 'تعذر حفظ العملة'));
    setStatus({ state: 'saved', message: 'تم حفظ العملة' });
    onClose();
  };

  const text = (name: 'currencyName' | 'latinName' | 'symbol' | 'partsName') => ({
    value: form[name],
    onChange: ({ target }: { target: { value: string } }) => setForm({ ...form, [name]: target.value }),
  });
  /** The first currency is the base currency, and worth 1. */
  const isFirst = currencies?.length === 0;
  const rate = (name: 'rate' | 'exchangeRate', other: 'rate' | 'exchangeRate') => ({
    value: isFirst ? '1' : form[name],
    readOnly: isFirst,
    onChange: ({ target }: { target: { value: string } }) =>
      setForm({ ...form, [name]: target.value, [other]: formatInverseRate10(target.value, '') }),
  });
  return (
    <Window title="إضافة عملة" icon="currency" onClose={() => leaveFor(onClose)} hideMinimizeAndMaximize>
      <div className="window__body window__body--dialog">
        <form className="form" id={formId} onSubmit={(event) => void noteSave(keysWaitFor(save(event)))}>
          <Field label="العملة">
            <BasicDropdown
              label="اختر العملة"
              items={offered}
              selectedId={code}
              autoFocus
              onChoose={({ id }) => choose(id)}
              search={{ placeholder: 'ابحث بالرمز أو اسم العملة', nothingFound: 'لا توجد عملة مطابقة' }}
            />
          </Field>
          <Field label="العملة">
            <TextInput kind="code" {...text('currencyName')} />
          </Field>
          <Field label="رمز">
            <TextInput {...text('symbol')} />
          </Field>
          <Field label="اسم العملة">
            <TextInput {...text('latinName')} />
          </Field>
          <Field label="جزء">
            <TextInput {...text('partsName')} />
          </Field>
          <Field label="المكافئ">
            <FormattedAmountInput {...rate('rate', 'exchangeRate')} />
          </Field>
          <Field label="التعادل">
            <FormattedAmountInput {...rate('exchangeRate', 'rate')} />
          </Field>
          {describeRate(form, currencies?.find(({ isBase }) => isBase)?.currencyName)}
          <Check
            label="عملة رئيسية للملف"
            checked={form.isBase}
            onChange={({ target }) => setForm({ ...form, isBase: target.checked })}
          />
        </form>
        <StatusLine {...status} />
      </div>
      <footer className="window__footer">
        <Button onClick={() => leaveFor(onClose)}>إغلاق</Button>
        <Button kind="primary" icon="save" type="submit" form={formId} busy={status.state === 'saving'}>
          موافق
        </Button>
      </footer>
    </Window>
  );
}
