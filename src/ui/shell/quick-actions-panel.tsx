/** The four quick actions of a company, by click and by hotkey. */

import { useEffect, useEffectEvent, useState } from 'react';
import { useHostEvent } from '../bridge.ts';
import { Icon } from '../controls/icon.tsx';
import { runMenuAction } from './menu-actions.ts';
import {
  eventMatchesHotkey,
  normalizeHotkeys,
  normalizeQuickActionIds,
  readHotkeys,
  readQuickActionIds,
  resolveQuickActions,
  type QuickAction,
} from './quick-actions.ts';

/** Where people type, every key belongs to the field. */
const isTypedInto = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea, select'));

/**
 * None of the quick actions works without a company, so the flag has to be passed or
 * `runMenuAction` would refuse them.
 */
const run = ({ action }: QuickAction) => runMenuAction({ action }, { hasActiveCompany: true });

export function QuickActionsPanel({ database }: { database: string }) {
  // Storage is read only when the panel mounts. A new `database` value alone does not load that
  // company's choice.
  const [ids, setIds] = useState(() => readQuickActionIds(localStorage, database));
  const [hotkeys, setHotkeys] = useState(() => readHotkeys(localStorage, database));
  const actions = resolveQuickActions(ids);

  useHostEvent('onDesktopShortcutsChanged', (changed) => {
    // The event names its company, and changes made for another one must not show here.
    if (changed.database.trim() !== database) return;
    // Normalised again, so that there are four slots whatever the event carries.
    setIds(normalizeQuickActionIds(changed.quickActionIds));
    setHotkeys(normalizeHotkeys(changed.keyboardShortcuts));
  });

  // An effect event sees the current actions and hotkeys, although the listener below is added
  // only once.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    // A key held down repeats, and would otherwise open the window again and again.
    if (event.repeat || event.defaultPrevented || isTypedInto(event.target)) return;
    // Slot n of the hotkeys belongs to slot n of the actions. Without a match the index is -1,
    // which yields undefined.
    const action = actions[hotkeys.findIndex((hotkey) => eventMatchesHotkey(event, hotkey))];
    if (!action) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    run(action);
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => handleKey(event);
    // Capturing lets the hotkey be handled before listeners deeper in the page. Removal needs the
    // same flag.
    addEventListener('keydown', listener, true);
    return () => removeEventListener('keydown', listener, true);
  }, []);

  return (
    <section className="panel panel--pad" aria-label="اختصارات سريعة">
      <h2 className="panel__title">عمليات سريعة</h2>
      <div className="quicks">
        {actions.map((action, slot) => (
          <button key={action.action} type="button" className="quick" onClick={() => run(action)}>
            <Icon name={action.icon} />
            <span className="cut">{action.label}</span>
            <kbd className="key">{hotkeys[slot]}</kbd>
          </button>
        ))}
      </div>
    </section>
  );
}
