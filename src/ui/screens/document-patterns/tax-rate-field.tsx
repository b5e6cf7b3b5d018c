/** A percentage. The pattern keeps its last one while the text is none. */

import { useState } from 'react';
import { readTypedNumber } from '../../../shared/numbers.ts';
import { Field } from '../../controls/field.tsx';
import { NumberInput } from '../../controls/inputs.tsx';

interface TaxRateFieldProps {
  value: number;
  onChange: (rate: number) => void;
}

export function TaxRateField({ value, onChange }: TaxRateFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <Field label="نسبة الضريبة %">
      <NumberInput
        value={typed ?? String(value)}
        onChange={({ target }) => {
          setTyped(target.value);
          const rate = readTypedNumber(target.value);
          if (rate !== null) onChange(Math.max(Number(rate), 0));
        }}
        onBlur={() => typed !== null && readTypedNumber(typed) !== null && setTyped(null)}
      />
    </Field>
  );
}
