/** A box, a choice or a switch with its text. */

import type { ComponentProps } from 'react';

interface CheckProps extends Omit<ComponentProps<'input'>, 'type'> {
  label: string;
  kind?: 'checkbox' | 'radio' | 'switch';
}

export const Check = ({ label, kind = 'checkbox', ...rest }: CheckProps) => (
  <label className="check">
    <input
      type={kind === 'radio' ? 'radio' : 'checkbox'}
      role={kind === 'switch' ? 'switch' : undefined}
      {...rest}
    />
    {label}
  </label>
);
