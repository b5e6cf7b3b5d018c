/** Typed work in cards and settings: the window's X, another record and the program's end ask about it first. */

import { useEffect, useLayoutEffect, useRef } from 'react';
import { bridge } from '../bridge.ts';
import { drawNow } from '../controls/lookups-under-way.ts';
import { askToLeave } from './document/ask-to-leave.ts';

interface TypedWork {
  /** False when the user wants to go on with what he has typed. */
  mayLeave: () => Promise<boolean>;
  /** Does that once nothing typed is in the way. */
  leaveFor: (next: () => void) => void;
  /** A save that is under way may still be refused: whoever leaves waits for it. */
  noteSave: <Answer>(save: Promise<Answer>) => Promise<Answer>;
}

export function useTypedWork(isTyped: () => boolean): TypedWork {
  const latest = useRef(isTyped);
  useLayoutEffect(() => void (latest.current = isTyped));
  const told = useRef(false);
  useEffect(() => {
    const now = isTyped();
    if (now === told.current) return;
    told.current = now;
    void bridge().setInvoiceDirtyState?.(now);
  });
  const save = useRef<Promise<unknown>>(undefined);
  const mayLeave = async () => {
    await save.current?.catch(() => undefined);
    drawNow(); // what the save has changed
    return !latest.current() || askToLeave();
  };
  return {
    mayLeave,
    leaveFor: (next) => void mayLeave().then((isFree) => isFree && next()),
    noteSave: (saving) => {
      save.current = saving;
      return saving;
    },
  };
}
