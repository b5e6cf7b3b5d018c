/** A control with its label and its error. The control inside takes its name and state from here. */

import { createContext, useContext, useId, type ReactNode } from 'react';
import { Icon } from './icon.tsx';

interface FieldState {
  id: string;
  label: string;
  noteId: string | undefined;
  required: boolean;
}

const FieldContext = createContext<FieldState | null>(null);

/** Attributes for the element that gets the focus. Outside a `Field` a control needs a label of its own. */
export function useFieldAttributes() {
  const field = useContext(FieldContext);
  return {
    id: field?.id,
    'aria-describedby': field?.noteId,
    'aria-invalid': field?.noteId ? true : undefined,
    'aria-required': field?.required || undefined,
  };
}

export const useFieldLabel = (): string => useContext(FieldContext)?.label ?? '';

interface FieldProps {
  label: string;
  children: ReactNode;
  required?: boolean;
  /** Shown beneath the control. Documents report errors in their status line instead. */
  error?: string;
  /** The label beside the control, outside forms. */
  inline?: boolean;
  /** In pixels; without it the field takes what is left of its row. */
  width?: number;
}

export function Field({ label, children, required = false, error, inline, width }: FieldProps) {
  const id = useId();
  const noteId = error ? `${id}-note` : undefined;
  const classes = ['field', inline && 'field--inline', !width && 'field--grow'].filter(Boolean).join(' ');
  return (
    <div className={classes} style={{ inlineSize: width }}>
      <label className="field__label" htmlFor={id} data-required={required || undefined}>
        {label}
      </label>
      <FieldContext value={{ id, label, noteId, required }}>{children}</FieldContext>
      {error && (
        <p className="field__note" id={noteId} role="alert">
          <Icon name="error" />
          {error}
        </p>
      )}
    </div>
  );
}
