/** A short list of which one row is chosen: a click or the arrows choose, and the focus goes along. */

import { useRef, type KeyboardEvent, type ReactNode } from 'react';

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

  const handleKey = (event: KeyboardEvent) => {
    const targets: Partial<Record<string, number>> = {
      ArrowDown: selected + 1,
      ArrowUp: selected - 1,
      Home: 0,
      End: items.length - 1,
    };
    const target = targets[event.key];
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
