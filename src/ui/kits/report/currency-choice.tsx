/** The currency of a report, at first the company's own. */

import { useEffect, useState } from 'react';
import { currencyOptionLabel } from '../../../shared/currencies/currencies.ts';
import { Field } from '../../controls/field.tsx';
import { InlineSelect } from '../../controls/selects.tsx';
import { loadCurrencyOptions, useChangedCurrencies } from '../../documents.ts';

export interface CurrencyChoice {
  chosen: string;
  options: readonly string[];
  choose: (currencyName: string) => void;
}

export function useCurrencyChoice(): CurrencyChoice {
  const [chosen, choose] = useState('');
  const [options, setOptions] = useState<readonly string[]>([]);
  useEffect(() => {
    void loadCurrencyOptions().then(({ defaultCurrencyName, currencyOptions }) => {
      setOptions(currencyOptions);
      choose((known) => known || defaultCurrencyName);
    });
  }, []);
  useChangedCurrencies(({ currencyOptions }) => setOptions(currencyOptions));
  return { chosen, options, choose };
}

export const CurrencyField = ({ currency }: { currency: CurrencyChoice }) => (
  <Field label="العملة">
    <InlineSelect
      value={currency.chosen}
      options={currency.options}
      optionLabel={currencyOptionLabel}
      onChange={currency.choose}
    />
  </Field>
);
