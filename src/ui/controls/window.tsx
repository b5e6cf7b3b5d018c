/** The frame of every window: title bar with its buttons, content on the window's own backdrop. */

import { useEffect, useRef, useSyncExternalStore, type CSSProperties, type ReactNode } from 'react';
import { bridge } from '../bridge.ts';
import { Icon, type IconName } from './icon.tsx';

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

/** The X is no stop of Tab; its key is the one of all programs with several windows. */
function useCloseKey() {
  const titlebar = useRef<HTMLElement>(null);
  useEffect(() => {
    const close = (event: KeyboardEvent) => {
      if (event.key !== 'F4' || !event.ctrlKey || event.repeat) return;
      event.preventDefault();
      titlebar.current?.querySelector<HTMLButtonElement>('.window-button--close')?.click();
    };
    addEventListener('keydown', close);
    return () => removeEventListener('keydown', close);
  }, []);
  return titlebar;
}

interface WindowProps extends WindowControlsProps {
  title: string;
  icon?: IconName;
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
  const { title, icon, backdrop = 'dialog', end, isLeaving, children, ...controls } = props;
  const isActive = useSyncExternalStore(subscribeToFocus, () => document.hasFocus());
  const titlebar = useCloseKey();
  return (
    <main
      className="window"
      aria-label={title}
      data-active={isActive}
      data-leaving={isLeaving || undefined}
      style={{ '--backdrop': `var(--backdrop-${backdrop})` } as CSSProperties}
    >
      <header className="titlebar" data-window-drag ref={titlebar}>
        <WindowControls {...controls} />
        <h1 className="titlebar__title">
          {icon && <Icon name={icon} />}
          {title}
        </h1>
        <div className="titlebar__end" onMouseDown={(event) => event.preventDefault()}>
          {end}
        </div>
      </header>
      {children}
    </main>
  );
}
