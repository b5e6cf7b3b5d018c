/** Windows that the user has put away stand in the corner of the main window. */

import { useEffect, useState } from 'react';
import type { MinimizedWindow } from '../../contract/application.ts';
import { bridge, useHostEvent } from '../bridge.ts';
import { Icon } from '../controls/icon.tsx';

export function useMinimizedWindows(): readonly MinimizedWindow[] {
  const [windows, setWindows] = useState<readonly MinimizedWindow[]>([]);
  useEffect(() => {
    void bridge()
      .getMinimizedWindows?.()
      .then((answer) => setWindows(answer ?? []));
  }, []);
  useHostEvent('onMinimizedWindowsChanged', (list) => setWindows(list ?? []));
  return windows;
}

/** The host takes a restored window out of the list. */
export function MinimizedWindowDock({ windows = [] }: { windows?: readonly MinimizedWindow[] }) {
  if (windows.length === 0) return null;
  return (
    <div className="dock" role="group" aria-label="النوافذ المصغرة">
      {windows.map(({ id, title }) => (
        <button
          key={id}
          type="button"
          className="dock__window"
          title={title || 'نافذة'}
          onClick={(event) => {
            event.stopPropagation(); // a click elsewhere in the shell closes its menu
            void bridge().restoreMinimizedWindow?.(id);
          }}
        >
          <Icon name="minimise" />
          <span className="cut">{title || 'نافذة'}</span>
        </button>
      ))}
    </div>
  );
}
