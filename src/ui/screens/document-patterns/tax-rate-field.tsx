/** A percentage. While it is typed it stands as typed, "5." too. */

import { useState } from 'react';
import { cleanNumber } from '../../../shared/numbers.ts';
import { Field } from '../../controls/field.tsx';
import { TextInput } from '../../controls/inputs.tsx';

interface TaxRateFieldProps {
  value: number;
  onChange: (rate: number) => void;
}

export function TaxRateField({ value, onChange }: TaxRateFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <Field label="نسبة الضريبة %">
      <TextInput
        kind="num"
        value={typed ?? String(value)}
        onChange={({ target }) => {
          setTyped(target.value);
          onChange(Math.max(cleanNumber(target.value), 0));
        }}
        onBlur={() => setTyped(null)}
      />
    </Field>
  );
}
