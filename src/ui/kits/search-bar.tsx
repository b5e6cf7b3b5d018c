/** The bar of pickers and directories: a search field, where the keyboard starts, and what can be done beside it. */

import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react';
import { Icon } from '../controls/icon.tsx';

interface SearchInputProps {
  search: string;
  onSearch: (search: string) => void;
  placeholder?: string;
  /** Enter. */
  onEnter?: () => void;
  /** The arrow down leads on to the results. False: none are drawn yet, so it tries again when they are. */
  onDown?: () => boolean;
  /** A button and Escape empty it. */
  canClear?: boolean;
  /** The window is there to find something: letters typed on its results begin another search, and who has added a card there goes on with it. */
  isAlways?: boolean;
}

export const SearchBar = ({ children, ...search }: SearchInputProps & { children?: ReactNode }) => (
  <div className="commandbar">
    <SearchInput {...search} />
    {children}
  </div>
);

export function SearchInput(props: SearchInputProps) {
  const {
    search,
    onSearch,
    placeholder = 'بحث',
    onEnter,
    onDown,
    canClear = false,
    isAlways = false,
  } = props;
  const input = useRef<HTMLInputElement>(null);
  /** Another text has been given by a window that asks for something: typing replaces it. */
  const typed = useRef<string | null>(null);
  useEffect(() => {
    if (typed.current === search) return;
    typed.current = search;
    input.current?.focus();
    input.current?.select();
  }, [search]);
  useEffect(() => {
    if (!isAlways) return undefined;
    const start = () => {
      input.current?.focus();
      input.current?.select();
    };
    const takeLetter = ({ key, ctrlKey, altKey, metaKey, target }: KeyboardEvent) => {
      const isLetter = key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey;
      if (isLetter && target instanceof Element && target.matches('table, [role="tree"], body')) start();
    };
    // From another window, not by Tab.
    const comeBack = ({ target, relatedTarget }: FocusEvent) => {
      const isNew =
        target instanceof Element && target.matches('.commandbar [aria-keyshortcuts="Control+N"]');
      if (isNew && relatedTarget === null) start();
    };
    addEventListener('keydown', takeLetter);
    addEventListener('focusin', comeBack);
    return () => {
      removeEventListener('keydown', takeLetter);
      removeEventListener('focusin', comeBack);
    };
  }, [isAlways]);
  const isGoingDown = useRef(false);
  const goDown = () => {
    isGoingDown.current = onDown?.() === false;
  };
  const goOnDown = useEffectEvent(goDown);
  useEffect(() => {
    if (isGoingDown.current) goOnDown();
  });
  const clear = canClear && search !== '' ? () => onSearch('') : undefined;
  return (
    <span className="control">
      <Icon name="search" />
      <input
        ref={input}
        type="text"
        aria-label={placeholder}
        placeholder={placeholder}
        autoComplete="off"
        spellCheck={false}
        value={search}
        onBlur={() => (isGoingDown.current = false)}
        onChange={({ target }) => {
          isGoingDown.current = false;
          typed.current = target.value;
          onSearch(target.value);
        }}
        onKeyDown={(event) => {
          const actions: Partial<Record<string, () => void>> = {
            Enter: onEnter,
            ArrowDown: goDown,
            Escape: clear,
          };
          const act = actions[event.key];
          if (!act || event.nativeEvent.isComposing) return;
          event.preventDefault();
          act();
        }}
      />
      {clear && (
        <button
          type="button"
          className="control__button"
          tabIndex={-1}
          aria-label="مسح البحث"
          title="مسح البحث"
          onMouseDown={(event) => event.preventDefault()}
          onClick={clear}
        >
          <Icon name="close" />
        </button>
      )}
    </span>
  );
}
