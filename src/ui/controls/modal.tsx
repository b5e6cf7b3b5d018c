/** What stands over the content of a window and has to be answered first. */

import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { SAVE_KEYS } from './button.tsx';
import { readingStep } from './keys.ts';
import { returnToField } from './press-by-key.ts';

/** From the last button on to the first, and back: Tab would leave for the next window. */
function keepTabInside(event: KeyboardEvent, modal: HTMLElement): void {
  const stops = [
    ...modal.querySelectorAll<HTMLElement>(
      ':is(button, input, textarea, a, [tabindex="0"]):not(:disabled, [tabindex="-1"])',
    ),
  ];
  const next = stops.indexOf(document.activeElement as HTMLElement) + (event.shiftKey ? -1 : 1);
  event.preventDefault();
  stops.at(next % stops.length)?.focus();
}

/** As in the questions of the desktop, which look alike. */
function stepToButton(step: number): void {
  const now = document.activeElement as HTMLElement;
  const row = now.closest('.dialog__buttons');
  const buttons = [...(row?.querySelectorAll<HTMLElement>('button:enabled') ?? [])];
  buttons.at((buttons.indexOf(now) + step) % buttons.length)?.focus();
}

/** In milliseconds. Whoever presses sooner hasn't seen it, and means what lies beneath: a button once more, on a slow line. */
const TIME_TO_SEE = 500;

interface ModalProps {
  /** A press beside it. */
  onLeave: () => void;
  /** Null: Escape does nothing. */
  onEscape?: (() => void) | null;
  children: ReactNode;
}

/** The first element marked `data-default` gets the focus. */
export function Modal({ onLeave, onEscape = onLeave, children }: ModalProps) {
  const veil = useRef<HTMLDivElement>(null);
  const since = useRef(Infinity);

  // What lies beneath takes no key and no click meanwhile, and gets the focus back afterwards.
  useLayoutEffect(() => {
    since.current = performance.now();
    const before = document.activeElement;
    const beneath = [...veil.current!.parentElement!.children].filter(
      (element) => element !== veil.current && !element.hasAttribute('inert'),
    );
    beneath.forEach((element) => element.toggleAttribute('inert', true));
    veil.current!.querySelector<HTMLElement>('[data-default]')?.focus();
    return () => {
      beneath.forEach((element) => element.removeAttribute('inert'));
      if (before instanceof HTMLElement) before.focus();
      returnToField();
    };
  }, []);

  return createPortal(
    <div
      className="veil"
      ref={veil}
      onMouseDown={({ target, currentTarget, timeStamp }) => {
        if (target === currentTarget && timeStamp - since.current > TIME_TO_SEE) onLeave();
      }}
      onKeyDown={(event) => {
        event.stopPropagation();
        // A key still held down from before must not answer.
        if (event.key === 'Enter' && event.repeat) event.preventDefault();
        if (event.key === 'Escape') onEscape?.();
        if (event.key === 'Tab') keepTabInside(event, event.currentTarget);
        if (readingStep(event.key)) stepToButton(readingStep(event.key));
        if (event.code === 'KeyS' && event.ctrlKey && !event.altKey && !event.shiftKey) {
          event.preventDefault();
          const save = `[aria-keyshortcuts="${SAVE_KEYS}"]`;
          if (!event.repeat) event.currentTarget.querySelector<HTMLButtonElement>(save)?.click();
        }
      }}
    >
      {children}
    </div>,
    document.getElementById('root')!,
  );
}
