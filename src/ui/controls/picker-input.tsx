/** A text field with a button that opens a picker. The arrow down does the same from the keyboard. */

import type { ComponentProps } from 'react';
import { LONGEST_TEXT } from '../../shared/values.ts';
import { useFieldAttributes, useFieldLabel } from './field.tsx';
import { Icon } from './icon.tsx';
import { directionOf } from './reading-direction.ts';

interface PickerInputProps extends Omit<ComponentProps<'input'>, 'className'> {
  onPick: () => void;
  /** Name of the button, where "اختيار" and the field's own name make no good Arabic. */
  pickLabel?: string;
}

export function PickerInput({ onPick, pickLabel, onKeyDown, ...rest }: PickerInputProps) {
  const fieldLabel = useFieldLabel();
  const action = pickLabel ?? `اختيار ${rest['aria-label'] ?? fieldLabel}`;
  const isLocked = rest.disabled || rest.readOnly;
  return (
    <span className="control">
      <input
        type="text"
        dir={directionOf(rest.value)}
        autoComplete="off"
        spellCheck={false}
        maxLength={LONGEST_TEXT}
        aria-haspopup="dialog"
        onKeyDown={(event) => {
          onKeyDown?.(event);
          if (event.key !== 'ArrowDown' || event.defaultPrevented || isLocked) return;
          event.preventDefault();
          onPick();
        }}
        {...useFieldAttributes()}
        {...rest}
      />
      <button
        type="button"
        className="control__button"
        tabIndex={-1}
        aria-label={action}
        title={action}
        disabled={isLocked}
        onMouseDown={(event) => event.preventDefault()} // the focus stays in the text
        onClick={onPick}
      >
        <Icon name="pick" />
      </button>
    </span>
  );
}
