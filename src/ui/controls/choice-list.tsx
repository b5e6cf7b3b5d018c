/** A short list of which one row is chosen: a click, the arrows or its first letters choose, and the focus goes along. */

import { useRef, type KeyboardEvent, type ReactNode } from 'react';
import { findAmong, isCharacter, isWithinWord, typeAhead } from './type-ahead.ts';

interface ChoiceListProps<Item> {
  label: string;
  items: readonly Item[];
  itemKey: (item: Item) => string | number;
  selectedKey: string | number | null | undefined;
  /** False: the choice stays as it was. */
  onSelect: (item: Item) => boolean | void;
  /** The chosen row stays to be seen. */
  disabled?: boolean;
  /** The keys start here. */
  autoFocus?: boolean;
  /** The content of a row. */
  children: (item: Item) => ReactNode;
}

export function ChoiceList<Item>(props: ChoiceListProps<Item>) {
  const { label, items, itemKey, selectedKey, onSelect, disabled, autoFocus, children } = props;
  const list = useRef<HTMLDivElement>(null);
  const selected = items.findIndex((item) => itemKey(item) === selectedKey);

  const typed = useRef({ text: '', at: 0 });
  const findByLetter = (event: KeyboardEvent): number | undefined => {
    if (!isCharacter(event) && !(event.key === ' ' && isWithinWord(typed.current, event.timeStamp)))
      return undefined;
    const texts = [...list.current!.children].map((row) => (row as HTMLElement).innerText); // parts apart
    const found = typeAhead(typed.current, event.key, event.timeStamp, selected, findAmong(texts));
    typed.current = found.typed;
    return found.index < 0 ? undefined : found.index;
  };

  const handleKey = (event: KeyboardEvent) => {
    const targets: Partial<Record<string, number>> = {
      ArrowDown: selected + 1,
      ArrowUp: selected - 1,
      Home: 0,
      End: items.length - 1,
    };
    const target = targets[event.key] ?? findByLetter(event);
    if (target === undefined || disabled) return;
    event.preventDefault();
    const index = Math.min(items.length - 1, Math.max(0, target));
    if (onSelect(items[index]!) === false) return;
    const row = list.current!.children[index] as HTMLElement;
    row.focus({ preventScroll: true });
    row.scrollIntoView({ block: 'nearest' });
  };

  return (
    <div
      className="list"
      role="listbox"
      aria-label={label}
      aria-disabled={disabled || undefined}
      tabIndex={disabled ? 0 : undefined} // so that it can still be scrolled
      ref={list}
      onKeyDown={handleKey}
    >
      {items.map((item, index) => (
        <button
          key={itemKey(item)}
          type="button"
          className="list__row"
          role="option"
          aria-selected={index === selected}
          tabIndex={index === Math.max(0, selected) ? 0 : -1}
          autoFocus={autoFocus && index === selected}
          disabled={disabled}
          onClick={() => onSelect(item)}
        >
          {children(item)}
        </button>
      ))}
    </div>
  );
}
