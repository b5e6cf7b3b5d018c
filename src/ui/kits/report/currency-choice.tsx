/** In which currency a report is shown, or of which currency the lines are that it counts. */

import { useEffect, useState } from 'react';
import { currencyOptionLabel, normalizeCurrencyCode } from '../../../shared/currencies/currencies.ts';
import { Field } from '../../controls/field.tsx';
import { InlineSelect } from '../../controls/selects.tsx';
import { loadCurrencyOptions, useChangedCurrencies } from '../../documents.ts';

export interface CurrencyChoice {
  chosen: string;
  options: readonly string[];
  choose: (currencyName: string) => void;
}

/** At first the company's own. */
function useCurrencyChoice(): CurrencyChoice {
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

const ALL = 'كل العملات';

/** At first every line counts. A currency, the company's own too, leaves those of all others out. */
export function useCurrencyFilter(): CurrencyChoice {
  const { options } = useCurrencyChoice();
  const [chosen, choose] = useState('');
  return { chosen, options: ['', ...options], choose };
}

/** For the heading: which lines count, and what the amounts are in. */
export const currencyFact = (chosen: string, shown: string) => ({
  label: 'العملة',
  value: chosen ? `${normalizeCurrencyCode(chosen)} فقط` : shown ? `${ALL} (${shown})` : ALL,
});

export const CurrencyField = ({ currency }: { currency: CurrencyChoice }) => (
  <Field label="العملة">
    <InlineSelect
      value={currency.chosen}
      options={currency.options}
      optionLabel={(currencyName) => currencyOptionLabel(currencyName) || ALL}
      onChange={currency.choose}
    />
  </Field>
);
