/**
 * A record of the company in the head of a document: typed by a part of its name or number, or taken from its picker. A
 * text is looked up when somebody has changed it, so that walking through the fields asks nothing.
 */

import { useRef, type KeyboardEvent } from 'react';
import { PickerInput } from '../../controls/picker-input.tsx';

interface LookupInputProps {
  value: string;
  onText: (text: string) => void;
  /** Takes the record that the text can only mean, or opens the picker with it. */
  onFind: (text: string) => void;
  /** The button and the arrow down. */
  onPick: (search: string) => void;
  /** Needed outside a `Field`. */
  'aria-label'?: string;
  placeholder?: string;
  pickLabel?: string;
  readOnly?: boolean;
  /** Enter in the empty field opens the picker. */
  opensEmpty?: boolean;
  'data-field'?: string;
  'data-start'?: boolean;
}

export function LookupInput({ value, onText, onFind, onPick, opensEmpty, ...rest }: LookupInputProps) {
  const known = useRef(value);
  /** The window itself may fill the field while the cursor stands in it. */
  const isTyped = useRef(false);
  const find = () => {
    if (value.trim() === '' || value === known.current || !isTyped.current) return;
    known.current = value;
    onFind(value.trim());
  };
  return (
    <PickerInput
      value={value}
      onChange={({ target }) => {
        isTyped.current = true;
        onText(target.value);
      }}
      onFocus={() => {
        known.current = value;
        isTyped.current = false;
      }}
      onBlur={({ target }) => document.activeElement !== target && find()}
      onKeyDown={(event: KeyboardEvent) => {
        if (event.key !== 'Enter' || rest.readOnly) return;
        if (opensEmpty && value.trim() === '') return onPick('');
        known.current = '';
        isTyped.current = true;
        find();
      }}
      onPick={() => onPick(value.trim())}
      {...rest}
    />
  );
}
