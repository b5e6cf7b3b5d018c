/** Fields to type in. What is passed to them reaches the element itself. */

import { useState, type ComponentProps } from 'react';
import { formatRate5Text } from '../../shared/formats.ts';
import { LONGEST_TEXT } from '../../shared/values.ts';
import { useFieldAttributes } from './field.tsx';
import { Icon } from './icon.tsx';
import { directionOf } from './reading-direction.ts';
import { mistypedAttributes, readTyped, type TypedKind } from './typed-texts.ts';

interface TextInputProps extends ComponentProps<'input'> {
  /** Numbers of documents, codes and Latin names. Amounts have an input of their own. */
  kind?: 'code';
}

export const TextInput = ({ kind, className = '', ...rest }: TextInputProps) => (
  <input
    className={`control ${kind ?? ''} ${className}`}
    dir={kind || className.includes('num') ? undefined : directionOf(rest.value)}
    autoComplete="off"
    spellCheck={false}
    maxLength={LONGEST_TEXT}
    {...useFieldAttributes()}
    {...rest}
  />
);

export const TextArea = ({ className = '', ...rest }: ComponentProps<'textarea'>) => (
  <textarea className={`control ${className}`} maxLength={LONGEST_TEXT} {...useFieldAttributes()} {...rest} />
);

interface PasswordInputProps extends ComponentProps<'input'> {
  /** For fields that are shown and hidden together. */
  sight?: readonly [isShown: boolean, setShown: (isShown: boolean) => void];
  /** What the button shows and hides. */
  shows?: string;
}

export function PasswordInput({ sight, shows = 'كلمة المرور', ...props }: PasswordInputProps) {
  const ownSight = useState(false);
  const [isShown, setShown] = sight ?? ownSight;
  const action = `${isShown ? 'إخفاء' : 'إظهار'} ${shows}`;
  return (
    <span className="control">
      <input
        type={isShown ? 'text' : 'password'}
        className="code"
        autoComplete="off"
        spellCheck={false}
        {...useFieldAttributes()}
        {...props}
      />
      <button
        type="button"
        className="control__button"
        tabIndex={-1}
        aria-label={action}
        title={action}
        disabled={props.disabled}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => setShown(!isShown)}
      >
        <Icon name={isShown ? 'eye-off' : 'eye'} />
      </button>
    </span>
  );
}

interface NumberInputProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  value: string;
  /** Takes the number in plain digits. A text that is none comes as it was typed, and keeps the window from saving. */
  onChange?: (event: { target: { value: string } }) => void;
  takesDecimalComma?: boolean;
  /** While it rests. */
  format?: (value: string) => string;
}

/** Amounts, quantities and percentages. The text stands as typed while it is edited. */
export function NumberInput(props: NumberInputProps) {
  const { value, onFocus, onChange, onBlur, takesDecimalComma, format, ...rest } = props;
  const reads: TypedKind = takesDecimalComma ? 'rate' : 'amount';
  const [typed, setTyped] = useState<{ text: string; value: string } | null>(null);
  const mistyped = !rest.readOnly && readTyped(reads, value) === null ? { text: value, reads } : null;
  const resting = mistyped || !format ? value : format(value);
  // The window itself may fill the field while the cursor stands in it.
  const isTyped = typed?.value === value;
  return (
    <TextInput
      className="num"
      inputMode="decimal"
      value={isTyped ? typed.text : resting}
      onFocus={(event) => {
        setTyped({ text: resting, value });
        onFocus?.(event);
      }}
      onChange={({ target }) => {
        const read = readTyped(reads, target.value) ?? target.value;
        setTyped({ text: target.value, value: read });
        onChange?.({ target: { value: read } });
      }}
      onBlur={(event) => {
        onBlur?.(event);
        setTyped(null);
      }}
      {...rest}
      {...(mistyped && { ...mistypedAttributes(mistyped), 'aria-invalid': !isTyped })}
    />
  );
}

/** A rate: 5 decimals while it rests. */
export const FormattedAmountInput = (props: Omit<NumberInputProps, 'takesDecimalComma' | 'format'>) => (
  <NumberInput takesDecimalComma format={formatRate5Text} {...props} />
);
