/** The main window's badge: what the updater is doing, and the way to check or to install. */

import type { UpdateStatus } from '../../contract/application.ts';
import { bridge } from '../bridge.ts';
import { Icon } from '../controls/icon.tsx';

export function updateStatusText(status: UpdateStatus | null): string {
  const version = status?.version ? ` v${status.version}` : '';
  switch (status?.state) {
    case 'ready':
      return `تحديث جاهز${version}`;
    case 'available':
      return `تحديث متاح${version}`;
    case 'downloading':
      return 'جارٍ تنزيل التحديث';
    case 'checking':
      return 'جارٍ التحقق';
    default:
      return '';
  }
}

export function UpdateBadge({ status }: { status: UpdateStatus | null }) {
  const text = updateStatusText(status);
  if (!text) return null;
  const isReady = status?.state === 'ready';
  return (
    <button
      type="button"
      className="badge badge--bar"
      data-ready={isReady || undefined}
      title={isReady ? 'تثبيت التحديث وإعادة التشغيل' : 'التحقق من التحديثات'}
      onClick={(event) => {
        event.stopPropagation(); // a click elsewhere in the shell closes its menu
        void (isReady ? bridge().installUpdate?.() : bridge().checkForUpdates?.());
      }}
    >
      <Icon name={isReady ? 'download' : 'refresh'} />
      <span className="cut">{text}</span>
    </button>
  );
}
