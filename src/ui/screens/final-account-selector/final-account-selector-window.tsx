/** Which final account to show: of what period, and how its stock is valued. */

import { useState, type CSSProperties } from 'react';
import { classifyFinalAccountName } from '../../../shared/accounts/trial-balance.ts';
import { bridge } from '../../bridge.ts';
import { Field } from '../../controls/field.tsx';
import { Icon } from '../../controls/icon.tsx';
import { Code } from '../../controls/number.tsx';
import { InlineSelect } from '../../controls/selects.tsx';
import {
  DEFAULT_PRICING_METHOD,
  FINAL_ACCOUNT_ROOTS,
  INVENTORY_PRICING_METHODS,
  pricingMethodLabel,
  warehouseLabel,
} from '../../kits/report/final-account-kinds.ts';
import { allLedgerSources } from '../../kits/report/open-window.ts';
import { PeriodFields, SelectorWindow } from '../../kits/report/selector-window.tsx';
import { useWarehouseCards } from '../../lookups.ts';
import type { ScreenProps } from '../../routes.ts';
import { chosenPeriod, readReportPeriodParams, readWindowParam } from '../../window-params.ts';

const asked = classifyFinalAccountName(readWindowParam('accountType'));

export default function FinalAccountSelectorWindow({ onClose }: ScreenProps) {
  const [accountType, setAccountType] = useState(asked);
  const [period, setPeriod] = useState(readReportPeriodParams);
  const [warehouseName, setWarehouseName] = useState('');
  const [inventoryPricingPolicy, setPolicy] = useState<string>(DEFAULT_PRICING_METHOD);
  const warehouses = useWarehouseCards();

  const isComplete = period.fromDate !== '' && period.toDate !== '';
  const isInOrder = period.fromDate <= period.toDate;
  const show = async () => {
    await bridge().openFinalAccountPreviewWindow?.({
      ...{
        accountType,
        ...chosenPeriod(period),
        warehouseName,
        inventoryPricingPolicy,
        sources: allLedgerSources,
      },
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
      summary={`${accountType} · ${warehouseLabel(warehouseName)}`}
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
          المحددات <span className="soft">الفترة والمستودع وسياسة التقييم</span>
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
      </fieldset>
    </SelectorWindow>
  );
}

const widerLabels = { '--label-w': '156px' } as CSSProperties;
