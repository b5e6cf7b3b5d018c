/** The frame of every window: title bar with its buttons, content on the window's own backdrop. */

import { useEffect, useRef, useSyncExternalStore, type CSSProperties, type ReactNode } from 'react';
import { bridge } from '../bridge.ts';
import { BrandMark } from './brand-mark.tsx';
import { Icon, type IconName } from './icon.tsx';
import { pressByKey } from './press-by-key.ts';
import { FailureText } from './status.tsx';

interface WindowControlsProps {
  /** Instead of closing the window. */
  onClose?: () => void;
  hideMinimizeAndMaximize?: boolean;
  /** When the window must not be closed now. */
  closeButton?: 'disabled' | 'hidden';
}

interface WindowButtonProps {
  label: string;
  icon: IconName;
  disabled?: boolean;
  onClick: () => void;
}

const WindowButton = ({ label, icon, disabled, onClick }: WindowButtonProps) => (
  <button
    type="button"
    disabled={disabled}
    className={`window-button ${icon === 'close' ? 'window-button--close' : ''}`}
    aria-label={label}
    title={label}
    tabIndex={-1} // after the last field the next blank would close the window
    onMouseDown={(event) => event.preventDefault()}
    onClick={onClick}
  >
    <Icon name={icon} />
  </button>
);

export const WindowControls = ({
  onClose,
  hideMinimizeAndMaximize = false,
  closeButton,
}: WindowControlsProps) => (
  <div className="window-buttons" role="group" aria-label="أزرار النافذة">
    {!hideMinimizeAndMaximize && (
      <>
        <WindowButton label="تصغير" icon="minimise" onClick={() => void bridge().minimize?.()} />
        <WindowButton label="تكبير" icon="maximise" onClick={() => void bridge().toggleMaximize?.()} />
      </>
    )}
    {closeButton !== 'hidden' && (
      <WindowButton
        label="إغلاق"
        icon="close"
        disabled={closeButton === 'disabled'}
        onClick={onClose ?? (() => void bridge().close?.())}
      />
    )}
  </div>
);

function subscribeToFocus(notify: () => void): () => void {
  addEventListener('focus', notify);
  addEventListener('blur', notify);
  return () => {
    removeEventListener('focus', notify);
    removeEventListener('blur', notify);
  };
}

/**
 * The X is no stop of Tab, and from the last line of a document "حفظ" and "جديد" are hundreds of stops away: they have the
 * keys that they have in all programs.
 */
function useWindowKeys() {
  const frame = useRef<HTMLElement>(null);
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      const { key, code, ctrlKey, altKey, shiftKey, repeat } = event;
      if (!ctrlKey || altKey || shiftKey || repeat) return;
      const selector =
        key === 'F4'
          ? '.window-button--close'
          : /^Key[SN]$/.test(code) && `[aria-keyshortcuts="Control+${code.at(-1)}"]`;
      const button = selector && frame.current?.querySelector<HTMLButtonElement>(selector);
      if (!button) return;
      event.preventDefault();
      if (button.closest('[inert]')) return;
      if (key === 'F4') button.click();
      else pressByKey(button);
    };
    addEventListener('keydown', press);
    return () => removeEventListener('keydown', press);
  }, []);
  return frame;
}

export interface WindowProps extends WindowControlsProps {
  title: string;
  /** Which record it shows. */
  subject?: string;
  icon?: IconName;
  /** The program's name stands before the title. */
  isBranded?: boolean;
  /** The colour that the host gives this window until its page has drawn; see the tokens `--backdrop-…`. */
  backdrop?:
    'document' | 'dialog' | 'admin' | 'shortcuts' | 'movements' | 'maintenance' | 'final-account' | 'quit';
  /** Stands at the far end of the title bar. Its buttons are no stops of Tab either. */
  end?: ReactNode;
  /** Fades out before it closes. */
  isLeaving?: boolean;
  children: ReactNode;
}

export function Window(props: WindowProps) {
  const {
    title,
    subject,
    icon,
    isBranded,
    backdrop = 'dialog',
    end,
    isLeaving,
    children,
    ...controls
  } = props;
  const isActive = useSyncExternalStore(subscribeToFocus, () => document.hasFocus());
  const frame = useWindowKeys();
  return (
    <main
      className="window"
      ref={frame}
      aria-label={title}
      data-active={isActive}
      data-leaving={isLeaving || undefined}
      style={{ '--backdrop': `var(--backdrop-${backdrop})` } as CSSProperties}
    >
      <header className="titlebar" data-window-drag>
        <WindowControls {...controls} />
        <h1 className="titlebar__title">
          {icon && <Icon name={icon} />}
          {isBranded && (
            <>
              <BrandMark /> مورفان <span className="quiet">|</span>{' '}
            </>
          )}
          {title}
          {subject && (
            <>
              {' '}
              <span className="quiet">|</span> <FailureText text={subject} />
            </>
          )}
        </h1>
        <div className="titlebar__end" onMouseDown={(event) => event.preventDefault()}>
          {end}
        </div>
      </header>
      {children}
    </main>
  );
}
