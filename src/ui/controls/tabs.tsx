/** Tabs of a card. The arrows walk over them, so all of them together take one step of the Tab key. */

import { useId, type ReactNode } from 'react';
import { readingStep } from './keys.ts';

interface TabsProps<Id extends string> {
  label: string;
  tabs: readonly { id: Id; label: string }[];
  selected: Id;
  onSelect: (id: Id) => void;
  /** The content of the selected tab. */
  children: ReactNode;
}

export function Tabs<Id extends string>({ label, tabs, selected, onSelect, children }: TabsProps<Id>) {
  const panelId = useId();
  const selectedIndex = tabs.findIndex((tab) => tab.id === selected);
  const move = (step: number) => {
    const next = (selectedIndex + step + tabs.length) % tabs.length;
    onSelect(tabs[next]!.id);
    document.getElementById(`${panelId}-${next}`)?.focus();
  };
  return (
    <>
      <div className="tabs" role="tablist" aria-label={label}>
        {tabs.map((tab, index) => (
          <button
            key={tab.id}
            type="button"
            className="tab"
            role="tab"
            id={`${panelId}-${index}`}
            aria-selected={tab.id === selected}
            aria-controls={panelId}
            tabIndex={tab.id === selected ? 0 : -1}
            onClick={() => onSelect(tab.id)}
            onKeyDown={(event) => readingStep(event.key) && move(readingStep(event.key))}
          >
            {tab.label}
          </button>
        ))}
      </div>
      <div className="tabpanel" role="tabpanel" id={panelId} aria-labelledby={`${panelId}-${selectedIndex}`}>
        {children}
      </div>
    </>
  );
}
