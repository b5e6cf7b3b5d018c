/** A percentage. The pattern has its former one while the text is none. */

import { useState } from 'react';
import { readTypedNumber } from '../../../shared/numbers.ts';
import { Field } from '../../controls/field.tsx';
import { NumberInput } from '../../controls/inputs.tsx';

interface TaxRateFieldProps {
  value: number;
  onChange: (rate: number) => void;
}

export function TaxRateField({ value, onChange }: TaxRateFieldProps) {
  const [typed, setTyped] = useState<{ text: string; before: number } | null>(null);
  return (
    <Field label="نسبة الضريبة %">
      <NumberInput
        value={typed?.text ?? String(value)}
        onChange={({ target: { value: text } }) => {
          const { before } = typed ?? { before: value };
          const rate = readTypedNumber(text);
          setTyped({ text, before });
          onChange(rate === null ? before : Math.max(Number(rate), 0));
        }}
        onBlur={() => typed && readTypedNumber(typed.text) !== null && setTyped(null)}
      />
    </Field>
  );
}
