/** Which final account to show: of what period, in which currency, and how its stock is valued. */

import { useEffect, useState, type CSSProperties } from 'react';
import { classifyFinalAccountName } from '../../../shared/accounts/trial-balance.ts';
import { formatInverseRate10, formatRate10 } from '../../../shared/formats.ts';
import { ask, bridge } from '../../bridge.ts';
import { Field } from '../../controls/field.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Code } from '../../controls/number.tsx';
import { InlineSelect } from '../../controls/selects.tsx';
import { RateFields } from '../../kits/document/rate-fields.tsx';
import { CurrencyField, useCurrencyChoice } from '../../kits/report/currency-choice.tsx';
import {
  DEFAULT_PRICING_METHOD,
  FINAL_ACCOUNT_ROOTS,
  INVENTORY_PRICING_METHODS,
  pricingMethodLabel,
  REVALUATION_TYPES,
  warehouseLabel,
} from '../../kits/report/final-account-kinds.ts';
import { allLedgerSources } from '../../kits/report/open-window.ts';
import { PeriodFields, SelectorWindow } from '../../kits/report/selector-window.tsx';
import { useWarehouseCards } from '../../lookups.ts';
import type { ScreenProps } from '../../routes.ts';
import { readReportPeriodParams, readWindowParam } from '../../window-params.ts';

const asked = classifyFinalAccountName(readWindowParam('accountType'));

export default function FinalAccountSelectorWindow({ onClose }: ScreenProps) {
  const [accountType, setAccountType] = useState(asked);
  const [period, setPeriod] = useState(readReportPeriodParams);
  const [warehouseName, setWarehouseName] = useState('');
  const [inventoryPricingPolicy, setPolicy] = useState<string>(DEFAULT_PRICING_METHOD);
  const [revaluationType, setRevaluationType] = useState('historical-cost');
  const warehouses = useWarehouseCards();
  const currency = useCurrencyChoice();
  const [rates, setRates] = useRatesOf(currency.chosen, period.toDate);

  const isComplete = period.fromDate !== '' && period.toDate !== '';
  const isInOrder = period.fromDate <= period.toDate;
  const show = async () => {
    await bridge().openFinalAccountPreviewWindow?.({
      ...{ accountType, ...period, warehouseName, currencyName: currency.chosen, ...rates },
      ...{ inventoryPricingPolicy, revaluationType, sources: allLedgerSources },
    });
    return true;
  };
  return (
    <SelectorWindow
      title="الحسابات الختامية"
      label="خيارات التقرير"
      backdrop="final-account"
      canShow={isComplete && isInOrder}
      hint={isComplete ? 'تاريخ البداية يجب أن يسبق تاريخ النهاية.' : undefined}
      summary={[accountType, warehouseLabel(warehouseName), currency.chosen].filter(Boolean).join(' · ')}
      hideMinimizeAndMaximize
      onShow={show}
      onClose={onClose}
    >
      <fieldset className="form__part">
        <legend>
          الحساب الختامي <span className="soft">اختر الحساب الذي تريد استعراضه</span>
        </legend>
        {FINAL_ACCOUNT_ROOTS.map(({ type, rootNumber, description, icon }) => (
          <label key={type} className="check kind">
            <input
              type="radio"
              name="accountType"
              aria-label={type}
              checked={type === accountType}
              autoFocus={type === asked}
              onChange={() => setAccountType(type)}
            />
            <Icon name={icon} />
            <b>{type}</b>
            <span className="soft">{description}</span>
            <Code>{rootNumber}</Code>
          </label>
        ))}
      </fieldset>
      <fieldset className="form__part" style={widerLabels}>
        <legend>
          المحددات <span className="soft">الفترة والمستودع والعملة وسياسة التقييم</span>
        </legend>
        <PeriodFields period={period} onChange={setPeriod} />
        <Field label="المستودع">
          <InlineSelect
            value={warehouseName}
            options={['', ...warehouses]}
            optionLabel={warehouseLabel}
            onChange={setWarehouseName}
          />
        </Field>
        <Field label="سياسة تحديد سعر البضاعة">
          <InlineSelect
            value={inventoryPricingPolicy}
            options={INVENTORY_PRICING_METHODS}
            optionLabel={pricingMethodLabel}
            onChange={setPolicy}
          />
        </Field>
        <div className="form__pair">
          <CurrencyField currency={currency} />
          <Field label="نوع التعادل">
            <InlineSelect
              value={revaluationType}
              options={Object.keys(REVALUATION_TYPES)}
              optionLabel={(type) => REVALUATION_TYPES[type] ?? type}
              onChange={setRevaluationType}
            />
          </Field>
        </div>
        <div className="form__pair">
          <RateFields rates={rates} onRates={setRates} isInForm />
        </div>
      </fieldset>
    </SelectorWindow>
  );
}

const widerLabels = { '--label-w': '156px' } as CSSProperties;

const NO_RATE = '1.00000';

/** Those of the period's last day, until somebody types others. */
function useRatesOf(currencyName: string, rateDate: string) {
  const [rates, setRates] = useState({ equivalentRate: NO_RATE, exchangeRate: NO_RATE });
  useEffect(() => {
    if (!currencyName || !rateDate) return;
    let isCurrent = true;
    void ask('getCurrencyRateAt', { currencyName, rateDate }).then((answer) => {
      if (!isCurrent || !answer.ok) return;
      const equivalentRate = formatRate10(answer.equivalentRate, NO_RATE);
      const exchangeRate = formatRate10(answer.exchangeRate, formatInverseRate10(equivalentRate, NO_RATE));
      setRates({ equivalentRate, exchangeRate });
    });
    return () => void (isCurrent = false);
  }, [currencyName, rateDate]);
  return [rates, setRates] as const;
}
