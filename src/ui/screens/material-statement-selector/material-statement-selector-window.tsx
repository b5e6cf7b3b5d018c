/** Which statement to show: of a material, in a period and a currency, and of one party, warehouse or unit. */

import { useEffect, useState } from 'react';
import type { AccountPickerSelection } from '../../../contract/application.ts';
import { currencyOptionLabel } from '../../../shared/currencies/currencies.ts';
import { normalizeUnitName } from '../../../shared/stock/units.ts';
import { ask, bridge } from '../../bridge.ts';
import { Check } from '../../controls/check.tsx';
import { Field } from '../../controls/field.tsx';
import { InlineSelect } from '../../controls/selects.tsx';
import { WarehousePickerField } from '../../controls/warehouse-picker-field.tsx';
import { loadCurrencyOptions, useChangedCurrencies } from '../../documents.ts';
import { CriterionField, useCriterion } from '../../kits/report/criterion.tsx';
import { accountCriterion, materialCriterion } from '../../kits/report/records.ts';
import { PeriodFields, SelectorWindow } from '../../kits/report/selector-window.tsx';
import { useWarehouseCards } from '../../lookups.ts';
import type { ScreenProps } from '../../routes.ts';
import { chosenPeriod, readMaterialStatementParams } from '../../window-params.ts';

const materials = materialCriterion('المادة مطلوبة');
const { texts, ...account } = accountCriterion();
const accounts = { ...account, texts: { ...texts, none: 'لا يوجد حساب مطابق' } };

const request = readMaterialStatementParams();
const { materialId, materialNumber, materialName, accountId, accountNumber, accountName } = request;
const requestedMaterial =
  materialId || materialNumber || materialName
    ? { id: Number(materialId), materialNumber, materialName }
    : null;
const requestedAccount = accountId
  ? ({ id: Number(accountId), accountNumber, accountName } as AccountPickerSelection)
  : null;

/** Every unit once, however it is written. */
function useUnitNames(): string[] {
  const [names, setNames] = useState<string[]>([]);
  useEffect(() => {
    void ask('listMaterialCards').then((answer) => {
      if (!answer.ok) return;
      const written = answer.materials.flatMap(({ unitName, unit2Name, unit3Name }) => [
        unitName,
        unit2Name,
        unit3Name,
      ]);
      const units = new Map([...written].reverse().map((name) => [normalizeUnitName(name), name]));
      setNames([...units.values()].filter(Boolean).reverse());
    });
  }, []);
  return names;
}

export default function MaterialStatementSelectorWindow({ onClose }: ScreenProps) {
  const material = useCriterion(materials, requestedMaterial);
  const party = useCriterion(accounts, requestedAccount);
  const [period, setPeriod] = useState({ fromDate: request.fromDate, toDate: request.toDate });
  const [currencies, setCurrencies] = useState<readonly string[]>([]);
  const [limits, setLimits] = useState(() => {
    const { currencyName, warehouseName, unitName, showWarehouse, showUnit } = request;
    return { currencyName, warehouseName, unitName, showWarehouse, showUnit };
  });
  const limit = (change: Partial<typeof limits>) => setLimits((known) => ({ ...known, ...change }));
  const warehouses = useWarehouseCards();
  const units = useUnitNames();
  useEffect(() => {
    void loadCurrencyOptions(request.currencyName).then(({ defaultCurrencyName, currencyOptions }) => {
      setCurrencies(currencyOptions);
      setLimits((known) => ({
        ...known,
        currencyName: currencyOptions.includes(known.currencyName) ? known.currencyName : defaultCurrencyName,
      }));
    });
  }, []);

  useChangedCurrencies(({ currencyOptions }) => setCurrencies(currencyOptions));

  const show = async () => {
    const chosen = await material.resolve();
    const account = chosen?.item && (await party.resolve());
    if (!chosen?.item || !account) return false;
    const { id, materialNumber, materialName } = chosen.item;
    await bridge().openMaterialStatementPreviewWindow?.({
      ...chosenPeriod(period),
      ...limits,
      ...{ materialId: id || '', materialNumber, materialName },
      accountId: account.item?.id ?? '',
      accountNumber: account.item?.accountNumber ?? '',
      accountName: account.item?.accountName ?? '',
      reportTitle: request.reportTitle,
    });
    return true;
  };
  const isNamed = material.text.trim() !== '';
  return (
    <SelectorWindow
      title={request.reportTitle}
      label="خيارات كشف مادة"
      canShow={isNamed && period.fromDate !== '' && period.toDate !== ''}
      hint={isNamed ? undefined : 'اختر مادة أولاً'}
      period={period}
      onShow={show}
      onClose={onClose}
    >
      <CriterionField
        criterion={material}
        label="المادة"
        placeholder="ابحث عن مادة"
        pickLabel="اختيار مادة"
        autoFocus
      />
      <PeriodFields period={period} onChange={setPeriod} />
      <CriterionField criterion={party} label="الحساب" placeholder="كل الحسابات" pickLabel="اختيار حساب" />
      <div className="form__pair">
        <Field label="المستودع">
          <WarehousePickerField
            mayBeEmpty
            value={limits.warehouseName}
            options={warehouses}
            placeholder="كل المستودعات"
            onChange={(warehouseName) => limit({ warehouseName })}
          />
        </Field>
        <Field label="الوحدة">
          <InlineSelect
            value={limits.unitName}
            options={['', ...new Set([limits.unitName, ...units].filter(Boolean))]}
            optionLabel={(unit) => unit || 'كل الوحدات'}
            onChange={(unitName) => limit({ unitName })}
          />
        </Field>
      </div>
      <div className="form__pair">
        <Field label="العملة">
          <InlineSelect
            value={limits.currencyName}
            options={currencies}
            optionLabel={currencyOptionLabel}
            onChange={(currencyName) => limit({ currencyName })}
          />
        </Field>
        <div className="form__choices" role="group" aria-label="خيارات أعمدة كشف المادة">
          <Check
            label="إظهار عمود المستودع"
            checked={limits.showWarehouse}
            onChange={({ target }) => limit({ showWarehouse: target.checked })}
          />
          <Check
            label="إظهار عمود الوحدة"
            checked={limits.showUnit}
            onChange={({ target }) => limit({ showUnit: target.checked })}
          />
        </div>
      </div>
    </SelectorWindow>
  );
}
