/** The two rates of a document. Whoever types one changes the other. */

import { formatInverseRate10 } from '../../../shared/formats.ts';
import { Field } from '../../controls/field.tsx';
import { FormattedAmountInput } from '../../controls/inputs.tsx';

interface RatePair {
  equivalentRate: string;
  exchangeRate: string;
}

export function RateFields({ rates, onRates }: { rates: RatePair; onRates: (rates: RatePair) => void }) {
  const { equivalentRate, exchangeRate } = rates;
  return (
    <>
      <Field label="المكافئ" width={108}>
        <FormattedAmountInput
          value={equivalentRate}
          data-field="equivalentRate"
          onChange={({ target: { value } }) =>
            onRates({ equivalentRate: value, exchangeRate: formatInverseRate10(value, '') })
          }
        />
      </Field>
      <Field label="التعادل" width={84}>
        <FormattedAmountInput
          value={exchangeRate}
          data-field="exchangeRate"
          onChange={({ target: { value } }) =>
            onRates({ equivalentRate: formatInverseRate10(value, ''), exchangeRate: value })
          }
        />
      </Field>
    </>
  );
}
