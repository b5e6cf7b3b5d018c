/** What can be done with the row that was clicked with the right button. */

import { useEffect, useEffectEvent, useLayoutEffect, useRef, type KeyboardEvent } from 'react';

export interface Point {
  x: number;
  y: number;
}

interface MenuEntry {
  label: string;
  disabled?: boolean;
  /** Why it can't be chosen. */
  hint?: string;
  isDanger?: boolean;
  onChoose: () => void;
}

interface ContextMenuProps {
  label: string;
  at: Point;
  entries: readonly MenuEntry[];
  onClose: () => void;
}

const MARGIN = 8;

export function ContextMenu({ label, at, entries, onClose }: ContextMenuProps) {
  const menu = useRef<HTMLUListElement>(null);
  const rows = () => [...menu.current!.querySelectorAll<HTMLElement>('button:not(:disabled)')];

  useLayoutEffect(() => {
    const element = menu.current!;
    const before = document.activeElement;
    element.showPopover();
    const left = Math.min(at.x, innerWidth - element.offsetWidth - MARGIN);
    const top = Math.min(at.y, innerHeight - element.offsetHeight - MARGIN);
    Object.assign(element.style, { left: `${Math.max(MARGIN, left)}px`, top: `${Math.max(MARGIN, top)}px` });
    element.querySelector<HTMLElement>('button:not(:disabled)')?.focus();
    return () => {
      if (before instanceof HTMLElement) before.focus();
    };
  }, [at]);

  const close = useEffectEvent(onClose);
  useEffect(() => {
    const closeOutside = (event: Event) => {
      if (!menu.current?.contains(event.target as Node)) close();
    };
    const closeWithWindow = () => close();
    addEventListener('pointerdown', closeOutside, true);
    addEventListener('blur', closeWithWindow);
    return () => {
      removeEventListener('pointerdown', closeOutside, true);
      removeEventListener('blur', closeWithWindow);
    };
  }, []);

  const handleKey = (event: KeyboardEvent) => {
    event.stopPropagation();
    const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0;
    const stops = rows();
    const next = stops.indexOf(document.activeElement as HTMLElement) + step;
    if (step !== 0) stops.at(next % stops.length)?.focus();
    else if (event.key === 'Escape' || event.key === 'Tab') onClose();
    else return;
    event.preventDefault();
  };

  return (
    <ul className="menu" role="menu" aria-label={label} popover="manual" ref={menu} onKeyDown={handleKey}>
      {entries.map((entry) => (
        <li key={entry.label} className="menu__item" role="none">
          <button
            type="button"
            role="menuitem"
            className={`menu__row ${entry.isDanger ? 'menu__row--danger' : ''}`}
            disabled={entry.disabled}
            title={entry.hint}
            onClick={() => {
              onClose();
              entry.onChoose();
            }}
          >
            {entry.label}
          </button>
        </li>
      ))}
    </ul>
  );
}
