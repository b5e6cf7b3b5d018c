/** What every window's page does beside showing its screen. */

import { useEffect, useState } from 'react';
import { bridge, useHostEvent } from './bridge.ts';

let tellShown: () => void;
/** Long lists wait for it: whatever the host answers before keeps the window from the screen. */
export const windowIsShown = new Promise<void>((done) => (tellShown = done));

/** The host shows a window when its first content is on the screen: two frames later. Answers the way to cancel. */
export function markContentReadyAfterPaint(): () => void {
  const mark = async () => {
    await bridge().markWindowContentReady?.();
    tellShown();
  };
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(() => void mark());
  });
  return () => cancelAnimationFrame(frame);
}

/** While the host says so, fields and writing buttons of the page stand still; the style sheet does it. */
export function useReadOnlyMode(): void {
  const [isReadOnly, setIsReadOnly] = useState(false);
  useEffect(() => {
    void bridge()
      .getOfflineSyncStatus?.()
      .then((status) => setIsReadOnly(Boolean(status?.readOnly)));
  }, []);
  useHostEvent('onOfflineSyncStatus', (status) => setIsReadOnly(Boolean(status?.readOnly)));
  useEffect(() => {
    document.documentElement.toggleAttribute('data-read-only', isReadOnly);
  }, [isReadOnly]);
}
