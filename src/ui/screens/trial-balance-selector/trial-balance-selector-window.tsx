/** Which trial balance to show: of all accounts or of one with those below it, in a currency and a period. */

import { useState } from 'react';
import { CriterionField, useCriterion } from '../../kits/report/criterion.tsx';
import { CurrencyField, useCurrencyFilter } from '../../kits/report/currency-choice.tsx';
import { allLedgerSources } from '../../kits/report/open-window.ts';
import { accountCriterion } from '../../kits/report/records.ts';
import { PeriodFields, SelectorWindow } from '../../kits/report/selector-window.tsx';
import { bridge } from '../../bridge.ts';
import type { ScreenProps } from '../../routes.ts';
import { chosenPeriod, readReportPeriodParams } from '../../window-params.ts';

const accounts = accountCriterion();

export default function TrialBalanceSelectorWindow({ onClose }: ScreenProps) {
  const account = useCriterion(accounts);
  const currency = useCurrencyFilter();
  const [period, setPeriod] = useState(readReportPeriodParams);
  const show = async () => {
    const chosen = await account.resolve();
    if (!chosen) return false;
    await bridge().openTrialBalancePreviewWindow?.({
      ...chosenPeriod(period),
      currencyName: currency.chosen,
      accountId: chosen.item?.id ?? '',
      accountNumber: chosen.item?.accountNumber ?? '',
      accountName: chosen.item?.accountName ?? '',
      sources: allLedgerSources,
    });
    return true;
  };
  return (
    <SelectorWindow
      title="ميزان المراجعة"
      label="خيارات ميزان المراجعة"
      canShow={period.fromDate !== '' && period.toDate !== ''}
      period={period}
      onShow={show}
      onClose={onClose}
    >
      <CriterionField
        criterion={account}
        label="الحساب"
        placeholder="كل الحسابات"
        pickLabel="اختيار حساب"
        autoFocus
      />
      <CurrencyField currency={currency} />
      <PeriodFields period={period} onChange={setPeriod} />
    </SelectorWindow>
  );
}
