/** The list that drops from a field, with or without a search. The selects of this folder are made of it. */

import { useId, useLayoutEffect, useRef, useState, type FocusEvent, type KeyboardEvent } from 'react';
import { foldText } from '../../shared/lookup.ts';
import { useFieldAttributes } from './field.tsx';
import { Icon } from './icon.tsx';
import { placeList, usePopup } from './popup.ts';
import { findAmong, isCharacter, isWithinWord, typeAhead, type FindTyped } from './type-ahead.ts';

export interface DropdownItem {
  id: string;
  label: string;
  disabled?: boolean;
}

interface DropdownProps {
  /** Shown while no item is selected. */
  label: string;
  items: readonly DropdownItem[];
  selectedId: string;
  onChoose: (item: DropdownItem) => void;
  disabled?: boolean;
  /** Needed outside a `Field`. */
  ariaLabel?: string;
  className?: string;
  autoFocus?: boolean;
  /** Offers a search box; the field itself then shows the id alone. */
  search?: { placeholder: string; nothingFound: string };
  /** For long lists without a search box: what typed letters lead to. The arrows then go round. */
  findTyped?: FindTyped;
}

/** The next item from here that can be chosen, or the same one at the end of the list. */
function enabledFrom(items: readonly DropdownItem[], start: number, step: 1 | -1): number {
  for (let index = start; index >= 0 && index < items.length; index += step)
    if (!items[index]!.disabled) return index;
  return -1;
}

export function BasicDropdown(props: DropdownProps) {
  const {
    label,
    items,
    selectedId,
    onChoose,
    disabled,
    ariaLabel,
    className = '',
    autoFocus,
    search,
    findTyped,
  } = props;
  const listId = useId();
  const searchBox = useRef<HTMLInputElement>(null);
  const attributes = useFieldAttributes();
  const [isOpen, setOpen] = useState(false);
  const [query, setQuery] = useState('');
  const [marked, setMarked] = useState(-1);
  const typed = useRef({ text: '', at: 0 });
  const { field, popup } = usePopup<HTMLButtonElement, HTMLDivElement>(isOpen, placeList, query);

  const wanted = foldText(query);
  const shown =
    search && wanted ? items.filter(({ id, label }) => foldText(`${id} ${label}`).includes(wanted)) : items;
  const selectedIndex = items.findIndex((item) => item.id === selectedId);
  const selected = items[selectedIndex];
  const markedId = isOpen && shown[marked] ? `${listId}-${marked}` : undefined;

  // After the list has been shown: what is hidden can't take the focus.
  useLayoutEffect(() => {
    if (isOpen) searchBox.current?.focus();
  }, [isOpen]);
  useLayoutEffect(() => {
    if (markedId) document.getElementById(markedId)?.scrollIntoView({ block: 'nearest' });
  }, [markedId]);

  const open = () => {
    setQuery('');
    setMarked(selectedIndex);
    setOpen(true);
  };
  const close = () => {
    if (popup.current?.contains(document.activeElement)) field.current?.focus();
    setOpen(false);
  };
  const choose = (item: DropdownItem | undefined) => {
    if (!item || item.disabled) return;
    close();
    onChoose(item);
  };
  const mark = (start: number, step: 1 | -1) => {
    const goesRound = findTyped && (start < 0 || start >= shown.length);
    const next = enabledFrom(shown, goesRound ? (start + shown.length) % shown.length : start, step);
    if (next >= 0) setMarked(next);
  };
  const findByLabel: FindTyped = (text, after) =>
    findAmong(shown.map(({ disabled, label }) => (disabled ? '' : label)))(text, after);
  const markByLetter = (event: KeyboardEvent, from: number) => {
    const found = typeAhead(typed.current, event.key, event.timeStamp, from, findTyped ?? findByLabel);
    typed.current = found.typed;
    if (found.index >= 0) setMarked(found.index);
  };

  const handleKey = (event: KeyboardEvent) => {
    if (!isOpen) {
      if (!['ArrowDown', 'ArrowUp', 'Enter', ' '].includes(event.key) && !isCharacter(event)) return;
      // A letter typed on a field with a search goes on into the search box.
      if (!search || !isCharacter(event)) event.preventDefault();
      open();
      if (!search && isCharacter(event)) markByLetter(event, selectedIndex);
      return;
    }
    // What is marked counts, however the field is left.
    if (event.key === 'Tab' || (event.ctrlKey && (event.key === 'Enter' || event.code === 'KeyS'))) {
      choose(shown[marked]?.id === selectedId ? undefined : shown[marked]);
      setOpen(false);
      return;
    }
    event.stopPropagation();
    const isBlankInWord = event.key === ' ' && !search && isWithinWord(typed.current, event.timeStamp);
    if (event.key === 'Escape') close();
    else if (isBlankInWord) markByLetter(event, marked);
    else if (event.key === 'Enter' || (event.key === ' ' && !search)) choose(shown[marked]);
    else if (event.key === 'ArrowDown') mark(marked + 1, 1);
    else if (event.key === 'ArrowUp') mark(marked - 1, -1);
    else if (event.key === 'Home' && !search) mark(0, 1);
    else if (event.key === 'End' && !search) mark(shown.length - 1, -1);
    else if (isCharacter(event) && !search) markByLetter(event, marked);
    else return;
    event.preventDefault();
  };

  const closeWhenLeft = (event: FocusEvent) => {
    if (!event.currentTarget.contains(event.relatedTarget)) setOpen(false);
  };

  const listAttributes = { 'aria-controls': isOpen ? listId : undefined, 'aria-activedescendant': markedId };
  return (
    <div className={`drop ${className}`} onKeyDown={handleKey} onBlur={closeWhenLeft}>
      <button
        type="button"
        className="control"
        role="combobox"
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        aria-label={ariaLabel}
        title={selected?.label}
        disabled={disabled}
        autoFocus={autoFocus}
        ref={field}
        onClick={() => (isOpen ? close() : open())}
        {...attributes}
        {...listAttributes}
      >
        <span className={selected || selectedId ? 'control__value' : 'control__value quiet'}>
          {(search ? selectedId : selected?.label) || selectedId || label}
        </span>
        <Icon name="chevron-down" />
      </button>
      {isOpen && (
        <div className="options" popover="manual" ref={popup}>
          {search && (
            <span className="control">
              <Icon name="search" />
              <input
                ref={searchBox}
                role="combobox"
                aria-expanded="true"
                aria-autocomplete="list"
                aria-label={search.placeholder}
                placeholder={search.placeholder}
                autoComplete="off"
                value={query}
                onChange={(event) => {
                  setQuery(event.target.value);
                  setMarked(0);
                }}
                {...listAttributes}
              />
            </span>
          )}
          <div role="listbox" id={listId} aria-label={ariaLabel || label}>
            {shown.map((item, index) => (
              <div
                key={item.id}
                className="option"
                role="option"
                id={`${listId}-${index}`}
                aria-selected={item.id === selectedId}
                aria-disabled={item.disabled}
                data-marked={index === marked || undefined}
                onMouseDown={(event) => {
                  event.preventDefault(); // the focus stays where it is
                  choose(item);
                }}
              >
                {item.label}
              </div>
            ))}
          </div>
          {search && shown.length === 0 && <p className="option quiet">{search.nothingFound}</p>}
        </div>
      )}
    </div>
  );
}
