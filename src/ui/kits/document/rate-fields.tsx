/** The two rates of a document. Whoever types one changes the other. */

import { formatInverseRate10 } from '../../../shared/formats.ts';
import { Field } from '../../controls/field.tsx';
import { FormattedAmountInput } from '../../controls/inputs.tsx';
import { isRateOpen, type RatePair } from './rate-texts.ts';

interface RateFieldsProps {
  rates: RatePair;
  onRates: (rates: RatePair) => void;
  /** One of them was left without a rate: it gets that of the day. */
  onLeftOpen?: () => void;
  isReadOnly?: boolean;
  /** In a form they take the room that there is. */
  isInForm?: boolean;
}

export function RateFields({ rates, onRates, onLeftOpen, isReadOnly, isInForm }: RateFieldsProps) {
  const width = isInForm ? undefined : 110;
  const { equivalentRate, exchangeRate } = rates;
  const leave = () => {
    if (!isReadOnly && isRateOpen(rates)) onLeftOpen?.();
  };
  return (
    <>
      <Field label="المكافئ" width={width}>
        <FormattedAmountInput
          value={equivalentRate}
          data-field="equivalentRate"
          readOnly={isReadOnly}
          onBlur={leave}
          onChange={({ target: { value } }) =>
            onRates({ equivalentRate: value, exchangeRate: formatInverseRate10(value, '') })
          }
        />
      </Field>
      <Field label="التعادل" width={width}>
        <FormattedAmountInput
          value={exchangeRate}
          data-field="exchangeRate"
          readOnly={isReadOnly}
          onBlur={leave}
          onChange={({ target: { value } }) =>
            onRates({ equivalentRate: formatInverseRate10(value, ''), exchangeRate: value })
          }
        />
      </Field>
    </>
  );
}
