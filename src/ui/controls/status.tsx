/** What happened, and what is missing: the status line, and the sentence in place of rows. */

import type { ReactNode } from 'react';
import { splitFailure } from '../failures.ts';
import { Button } from './button.tsx';
import { Icon, type IconName } from './icon.tsx';
import { NumberedText } from './number.tsx';

export type StatusState = 'idle' | 'loading' | 'saving' | 'saved' | 'error';

const Sign = ({ state }: { state: StatusState }) => {
  if (state === 'loading' || state === 'saving') return <span className="spinner" />;
  if (state === 'saved') return <Icon name="check" />;
  return state === 'error' && <Icon name="error" />;
};

export interface StatusLineProps {
  state?: StatusState;
  message?: string;
}

/** A sentence, and below it, smaller, what a server or driver said in English. */
export function FailureText({ text }: { text: string }) {
  const [sentence, original] = splitFailure(text);
  return (
    <>
      <span>
        <NumberedText text={sentence} />
      </span>
      {original && (
        <small className="original" lang="en">
          {original}
        </small>
      )}
    </>
  );
}

/** Always in its place, empty or not, so that a new text is announced and nothing jumps. */
export const StatusLine = ({ state = 'idle', message = '' }: StatusLineProps) => (
  <p className="status" role="status" data-status={state} title={message || undefined}>
    {message && <Sign state={state} />}
    <span className="status__text">
      <FailureText text={message} />
    </span>
  </p>
);

export interface NoticeProps {
  text: string;
  tone?: 'success' | 'warning' | 'running';
  /** One by one, below the text. */
  details?: readonly string[];
  onClose?: () => void;
  /** Name of the button that closes it. */
  closeLabel?: string;
}

/** Stays until it is closed or settled. Without a tone it tells of a failure. */
export const Notice = ({ text, tone, details = [], onClose, closeLabel }: NoticeProps) => (
  <div className="notice" role={tone ? 'status' : 'alert'} data-tone={tone}>
    {tone === 'running' ? (
      <span className="spinner" />
    ) : (
      <Icon name={tone === 'success' ? 'check' : (tone ?? 'error')} />
    )}
    <div>
      <p>
        <FailureText text={text} />
      </p>
      {details.length > 0 && (
        <ul className="notice__details">
          {details.map((detail, index) => (
            <li key={index}>{detail}</li>
          ))}
        </ul>
      )}
    </div>
    {onClose && <Button kind="quiet" icon="close" label={closeLabel} onClick={onClose} />}
  </div>
);

interface EmptyProps {
  /** One sentence: what is missing and how to fill it, or what is being read. */
  children: ReactNode;
  icon?: IconName;
  loading?: boolean;
}

export const Empty = ({ children, icon, loading = false }: EmptyProps) => (
  <div className="empty" role="status">
    {loading ? <span className="spinner" /> : icon && <Icon name={icon} />}
    <p>{typeof children === 'string' ? <FailureText text={children} /> : children}</p>
  </div>
);
