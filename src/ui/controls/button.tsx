/** Buttons. One `primary` per window: the thing the window is there for. */

import { useEffect, type ComponentProps } from 'react';
import { Icon, type IconName } from './icon.tsx';
import { returnToField } from './press-by-key.ts';

interface ButtonProps extends ComponentProps<'button'> {
  kind?: 'primary' | 'danger' | 'quiet' | 'link';
  icon?: IconName;
  /** Name and tooltip of a button that shows only its icon. */
  label?: string;
  /** At work: keeps the focus, shows it, and takes no further click. */
  busy?: boolean;
}

/** With Ctrl they press the window's first button of that sign: see window.tsx. */
const letters: Partial<Record<IconName, string>> = { save: 'S', new: 'N' };
export const SAVE_KEYS = 'Control+S';

export function Button({ kind, icon, label, busy = false, children, onClick, ...rest }: ButtonProps) {
  // When the work has ended.
  useEffect(() => (busy ? returnToField : undefined), [busy]);
  const letter = icon && letters[icon];
  const classes = ['btn', kind && `btn--${kind}`, !children && 'btn--icon'].filter(Boolean).join(' ');
  return (
    <button
      type="button"
      className={classes}
      aria-label={label}
      title={label ?? (letter && `Ctrl+${letter}`)}
      aria-keyshortcuts={letter && `Control+${letter}`}
      aria-busy={busy || undefined}
      aria-disabled={busy || undefined}
      onClick={(event) => (busy ? event.preventDefault() : onClick?.(event))}
      {...rest}
    >
      {busy ? <span className="spinner" /> : icon && <Icon name={icon} />}
      {children}
    </button>
  );
}
