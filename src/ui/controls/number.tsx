/** Texts that are read from left to right, wherever they stand: amounts, rates, codes, dates, Latin names. */

import type { ReactNode } from 'react';

type Tag = 'span' | 'strong' | 'b' | 'p' | 'td' | 'dd' | 'output';

interface TextProps {
  children: ReactNode;
  as?: Tag;
  className?: string;
}

/** An amount, quantity or rate, already formatted. Below zero it is red. */
export const Num = ({ children, as: Element = 'span', className = '' }: TextProps) => {
  const isNegative = String(children).startsWith('-');
  return <Element className={`num ${isNegative ? 'num--negative' : ''} ${className}`}>{children}</Element>;
};

/** A date, document number, code, hotkey or Latin name. */
export const Code = ({ children, as: Element = 'span', className = '' }: TextProps) => (
  <Element className={`code ${className}`}>{children}</Element>
);
