/** A card that a pattern names by default: typed by number or name, or taken from its picker. */

import { useRef, type KeyboardEvent } from 'react';
import { Field } from '../../controls/field.tsx';
import { PickerInput } from '../../controls/picker-input.tsx';
import type { Named } from './pattern-form.ts';

interface ReferenceFieldProps {
  label: string;
  value: Named;
  /** `instead` is the text that it stands for: what was typed since then stays. */
  onChange: (named: Named, instead?: string) => void;
  /** The card that a typed text can only mean. */
  find: (typed: Named) => Promise<Named | null>;
  pick: (search: string) => Promise<Named | null>;
}

export function ReferenceField({ label, value, onChange, find, pick }: ReferenceFieldProps) {
  const resolved = useRef(value.label);

  const openPicker = async (search: string) => {
    const picked = await pick(search);
    if (picked) onChange(picked);
  };
  const resolve = async (orPick: boolean) => {
    const text = value.label.trim();
    if (text === '' || value.id !== '' || resolved.current === value.label) return;
    resolved.current = value.label;
    const found = await find(value);
    if (found) onChange(found, value.label);
    else if (orPick) await openPicker(text);
  };
  const attributes = {
    value: value.label,
    onChange: ({ target }: { target: { value: string } }) => onChange({ label: target.value, id: '' }),
    onBlur: () => void resolve(false),
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key !== 'Enter') return;
      if (value.label.trim() !== '' && value.id === '') event.preventDefault(); // the next one goes on
      resolved.current = '';
      void resolve(true);
    },
  };
  return (
    <Field label={label}>
      {/* Whoever opens the list beside a card wants another one. */}
      <PickerInput {...attributes} onPick={() => void openPicker(value.id === '' ? value.label : '')} />
    </Field>
  );
}
