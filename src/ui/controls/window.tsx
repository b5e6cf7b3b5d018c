/** The frame of every window: title bar with its buttons, content on the window's own backdrop. */

import { useSyncExternalStore, type CSSProperties, type ReactNode } from 'react';
import { bridge } from '../bridge.ts';
import { Icon, type IconName } from './icon.tsx';

interface WindowControlsProps {
  /** Instead of closing the window. */
  onClose?: () => void;
  hideMinimizeAndMaximize?: boolean;
}

const WindowButton = ({ label, icon, onClick }: { label: string; icon: IconName; onClick: () => void }) => (
  <button
    type="button"
    className={`window-button ${icon === 'close' ? 'window-button--close' : ''}`}
    aria-label={label}
    title={label}
    onClick={onClick}
  >
    <Icon name={icon} />
  </button>
);

export const WindowControls = ({ onClose, hideMinimizeAndMaximize = false }: WindowControlsProps) => (
  <div className="window-buttons" role="group" aria-label="أزرار النافذة">
    {!hideMinimizeAndMaximize && (
      <>
        <WindowButton label="تصغير" icon="minimise" onClick={() => void bridge().minimize?.()} />
        <WindowButton label="تكبير" icon="maximise" onClick={() => void bridge().toggleMaximize?.()} />
      </>
    )}
    <WindowButton label="إغلاق" icon="close" onClick={onClose ?? (() => void bridge().close?.())} />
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

interface WindowProps extends WindowControlsProps {
  title: string;
  icon?: IconName;
  /** The colour that the host gives this window until its page has drawn; see the tokens `--backdrop-…`. */
  backdrop?:
    'document' | 'dialog' | 'admin' | 'shortcuts' | 'movements' | 'maintenance' | 'final-account' | 'quit';
  /** Stands at the far end of the title bar. */
  end?: ReactNode;
  children: ReactNode;
}

export function Window({ title, icon, backdrop = 'dialog', end, children, ...controls }: WindowProps) {
  const isActive = useSyncExternalStore(subscribeToFocus, () => document.hasFocus());
  return (
    <main
      className="window"
      aria-label={title}
      data-active={isActive}
      style={{ '--backdrop': `var(--backdrop-${backdrop})` } as CSSProperties}
    >
      <header className="titlebar" data-window-drag>
        <WindowControls {...controls} />
        <h1 className="titlebar__title">
          {icon && <Icon name={icon} />}
          {title}
        </h1>
        <div className="titlebar__end">{end}</div>
      </header>
      {children}
    </main>
  );
}
