/** The main window's way to what was saved on this desktop and is not in the books. Nothing else would tell of it. */

import { useEffect, useState } from 'react';
import type { OfflineSyncStatus } from '../../contract/events.ts';
import { bridge, useHostEvent } from '../bridge.ts';
import { Icon } from '../controls/icon.tsx';

export function SyncBadge() {
  const [status, setStatus] = useState<OfflineSyncStatus | null>(null);
  useEffect(() => void bridge().getOfflineSyncStatus?.().then(setStatus), []);
  useHostEvent('onOfflineSyncStatus', setStatus);
  const count = (status?.pendingCount ?? 0) + (status?.failedCount ?? 0);
  if (count === 0) return null;
  return (
    <button
      type="button"
      className="badge badge--bar"
      title="عرض العمليات المعلقة"
      onClick={(event) => {
        event.stopPropagation(); // a click elsewhere in the shell closes its menu
        void bridge().openOfflineSyncQueueWindow?.();
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        void bridge().showOfflineSyncContextMenu?.();
      }}
    >
      <Icon name={status?.failedCount ? 'warning' : 'clock'} />
      <span className="cut">عمليات المزامنة: {count}</span>
    </button>
  );
}
