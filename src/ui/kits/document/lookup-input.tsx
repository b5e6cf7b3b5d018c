/**
 * A record of the company in the head of a document: typed by a part of its name or number, or taken from its picker. A
 * text is looked up when somebody has changed it, so that walking through the fields asks nothing.
 */

import { useRef, type KeyboardEvent } from 'react';
import { noteLookup } from '../../controls/lookups-under-way.ts';
import { PickerInput } from '../../controls/picker-input.tsx';

interface LookupInputProps {
  value: string;
  onText: (text: string) => void;
  /** Takes the record that the text can only mean, or opens the picker with it. False when none was taken. */
  onFind: (text: string) => Promise<boolean | undefined>;
  /** The button and the arrow down. */
  onPick: (search: string) => Promise<unknown>;
  /** Where Enter leads once there is a text. */
  onEnter?: () => void;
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

export function LookupInput(props: LookupInputProps) {
  const { value, onText, onFind, onPick, onEnter, opensEmpty, ...rest } = props;
  /** What stood there before somebody typed. The window itself may fill the field too, while the cursor stands in it. */
  const before = useRef<string | null>(null);
  const find = (field: HTMLInputElement) => {
    before.current = null;
    const lookup = onFind(value.trim()).then((isTaken) => {
      // Closed without a choice: the clerk goes on where something is missing.
      if (isTaken === false) field.focus();
    });
    noteLookup(lookup);
  };
  const pick = () => noteLookup(onPick(value.trim()));
  return (
    <PickerInput
      value={value}
      onChange={({ target }) => {
        before.current ??= value;
        onText(target.value);
      }}
      onBlur={({ target }) => {
        if (document.activeElement === target) return;
        const isChanged = before.current !== null && before.current !== value;
        before.current = null;
        if (isChanged && value.trim() !== '') find(target);
      }}
      onKeyDown={(event: KeyboardEvent<HTMLInputElement>) => {
        if (event.key !== 'Enter' || event.ctrlKey || rest.readOnly) return;
        if (value.trim() === '') return opensEmpty && pick();
        find(event.currentTarget);
        onEnter?.();
      }}
      onPick={pick}
      {...rest}
    />
  );
}
