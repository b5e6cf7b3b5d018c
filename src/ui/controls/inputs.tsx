/** Fields to type in. What is passed to them reaches the element itself. */

import { useState, type ComponentProps } from 'react';
import { formatRate5Text } from '../../shared/formats.ts';
import { useFieldAttributes } from './field.tsx';
import { Icon } from './icon.tsx';

interface TextInputProps extends ComponentProps<'input'> {
  /** `num` for amounts, quantities and rates; `code` for numbers of documents, codes and Latin names. */
  kind?: 'num' | 'code';
}

export const TextInput = ({ kind, className = '', ...rest }: TextInputProps) => (
  <input
    className={`control ${kind ?? ''} ${className}`}
    inputMode={kind === 'num' ? 'decimal' : undefined}
    autoComplete="off"
    spellCheck={false}
    {...useFieldAttributes()}
    {...rest}
  />
);

export const TextArea = ({ className = '', ...rest }: ComponentProps<'textarea'>) => (
  <textarea className={`control ${className}`} {...useFieldAttributes()} {...rest} />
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

interface FormattedAmountInputProps extends Omit<TextInputProps, 'kind'> {
  value: string | number;
}

/** A rate: 5 decimals while it rests, the text as typed while it is edited. The screen keeps the raw text. */
export function FormattedAmountInput({
  value,
  onFocus,
  onChange,
  onBlur,
  ...rest
}: FormattedAmountInputProps) {
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <TextInput
      kind="num"
      value={typed ?? formatRate5Text(value)}
      onFocus={(event) => {
        setTyped(formatRate5Text(value));
        onFocus?.(event);
      }}
      onChange={(event) => {
        setTyped(event.target.value);
        onChange?.(event);
      }}
      onBlur={(event) => {
        onBlur?.(event);
        setTyped(null);
      }}
      {...rest}
    />
  );
}
