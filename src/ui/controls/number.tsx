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

/** SI-0007 */
export const DOCUMENT_NUMBER = /\b([A-Z]+(?:-[A-Z\d]+)*-\d+)\b/g;

/** The numbers of documents in it stay in one piece, at the end of a line too. */
export const NumberedText = ({ text }: { text: string }) =>
  text.split(DOCUMENT_NUMBER).map((part, index) => (index % 2 ? <Code key={index}>{part}</Code> : part));
