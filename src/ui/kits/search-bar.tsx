/** The bar of pickers and directories: a search field, where the keyboard starts, and what can be done beside it. */

import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react';
import { Icon } from '../controls/icon.tsx';

interface SearchBarProps {
  search: string;
  onSearch: (search: string) => void;
  placeholder?: string;
  /** Enter. */
  onEnter?: () => void;
  /** The arrow down leads on to the results. False: none are drawn yet, so it tries again when they are. */
  onDown?: () => boolean;
  children?: ReactNode;
}

export function SearchBar(props: SearchBarProps) {
  const { search, onSearch, placeholder = 'بحث', onEnter, onDown, children } = props;
  const input = useRef<HTMLInputElement>(null);
  /** Another text has been given by a window that asks for something: typing replaces it. */
  const typed = useRef<string | null>(null);
  useEffect(() => {
    if (typed.current === search) return;
    typed.current = search;
    input.current?.focus();
    input.current?.select();
  }, [search]);
  const isGoingDown = useRef(false);
  const goDown = () => {
    isGoingDown.current = onDown?.() === false;
  };
  const goOnDown = useEffectEvent(goDown);
  useEffect(() => {
    if (isGoingDown.current) goOnDown();
  });
  return (
    <div className="commandbar">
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
            const act = event.key === 'Enter' ? onEnter : event.key === 'ArrowDown' ? goDown : undefined;
            if (!act || event.nativeEvent.isComposing) return;
            event.preventDefault();
            act();
          }}
        />
      </span>
      {children}
    </div>
  );
}
