/** A text that was usually typed before: the earlier ones stand in a list beside it, and any other will do. */

import { useId, useState, type KeyboardEvent } from 'react';
import { LONGEST_TEXT } from '../../shared/values.ts';
import { useFieldAttributes, useFieldLabel } from './field.tsx';
import { Icon } from './icon.tsx';
import { placeList, usePopup } from './popup.ts';

interface SuggestInputProps {
  value: string;
  onChange: (text: string) => void;
  suggestions: readonly string[];
  /** In place of the list when there is none. */
  nothing: string;
  'data-start'?: boolean;
}

export function SuggestInput({ value, onChange, suggestions, nothing, ...rest }: SuggestInputProps) {
  const listId = useId();
  const action = `اختيار ${useFieldLabel()}`;
  const [isOpen, setOpen] = useState(false);
  const [marked, setMarked] = useState(-1);
  const { field, popup } = usePopup<HTMLSpanElement, HTMLDivElement>(isOpen, placeList, suggestions);

  const toggle = () => {
    setMarked(suggestions.indexOf(value.trim()));
    setOpen(!isOpen);
  };
  const take = (text: string | undefined) => {
    setOpen(false);
    if (text !== undefined) onChange(text);
  };
  const handleKey = (event: KeyboardEvent) => {
    if (!isOpen) {
      if (event.key !== 'ArrowDown') return;
      toggle();
    } else if (event.key === 'ArrowDown') setMarked(Math.min(suggestions.length - 1, marked + 1));
    else if (event.key === 'ArrowUp') setMarked(Math.max(0, marked - 1));
    else if (event.key === 'Enter') take(suggestions[marked]);
    else if (event.key === 'Escape') setOpen(false);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <span className="control" ref={field} onKeyDown={handleKey} onBlur={() => setOpen(false)}>
      <input
        type="text"
        role="combobox"
        aria-expanded={isOpen}
        aria-controls={isOpen ? listId : undefined}
        aria-activedescendant={isOpen && marked >= 0 ? `${listId}-${marked}` : undefined}
        autoComplete="off"
        spellCheck={false}
        maxLength={LONGEST_TEXT}
        value={value}
        onChange={({ target }) => onChange(target.value)}
        {...useFieldAttributes()}
        {...rest}
      />
      <button
        type="button"
        className="control__button"
        tabIndex={-1}
        aria-label={action}
        title={action}
        onMouseDown={(event) => event.preventDefault()} // the focus stays in the text
        onClick={toggle}
      >
        <Icon name="chevron-down" />
      </button>
      {isOpen && (
        <div className="options" popover="manual" ref={popup}>
          {suggestions.length === 0 ? (
            <p className="option quiet">{nothing}</p>
          ) : (
            <div role="listbox" id={listId} aria-label={action}>
              {suggestions.map((text, index) => (
                <div
                  key={text}
                  className="option"
                  role="option"
                  id={`${listId}-${index}`}
                  aria-selected={text === value.trim()}
                  data-marked={index === marked || undefined}
                  onMouseDown={(event) => {
                    event.preventDefault();
                    take(text);
                  }}
                >
                  {text}
                </div>
              ))}
            </div>
          )}
        </div>
      )}
    </span>
  );
}
