/** Updates of the program: found and loaded in the background, installed when the user or the end of the program says so. */
import type { UpdateNotice } from '../../platform/desktop/types.ts';
import type { UpdateStatus } from '../contract/application.ts';
import { sendEvent } from '../data/notices.ts';
import { getDesktop } from './state.ts';

/** Stays for the rest of the run, whatever later checks find. */
let readyVersion: string | null = null;

export function setupAutoUpdater(): void {
  getDesktop().updater?.on((notice) => {
    if (notice.state === 'downloaded') readyVersion = notice.version;
    sendEvent('onUpdateStatus', toUpdateStatus(notice));
  });
}

function toUpdateStatus(notice: UpdateNotice): UpdateStatus {
  switch (notice.state) {
    case 'checking':
      return { state: 'checking' };
    case 'available':
      return { state: 'available', version: notice.version };
    case 'progress':
      return { state: 'downloading' };
    case 'downloaded':
      return { state: 'ready', version: notice.version };
    case 'none':
      return { state: 'not-available' };
    case 'error':
      return { state: 'not-available', error: notice.message };
  }
}

export const getUpdateStatus = (): UpdateStatus =>
  readyVersion ? { state: 'ready', version: readyVersion } : { state: 'not-available' };

/** Answers at once; what the check finds comes as an event. Without a release feed there is nothing to check. */
export function checkForAppUpdates(): UpdateStatus {
  const { updater } = getDesktop();
  if (!updater) return getUpdateStatus();
  updater.check().catch((error: unknown) => {
    const message = error instanceof Error ? error.message : '';
    sendEvent('onUpdateStatus', { state: 'not-available', error: message || 'Unable to check for updates.' });
  });
  return readyVersion ? getUpdateStatus() : { state: 'checking' };
}

export function sendReadyUpdateStatus(): void {
  if (readyVersion) sendEvent('onUpdateStatus', getUpdateStatus());
}

export function installReadyUpdate(): { ok: boolean } {
  const { updater } = getDesktop();
  if (!updater || !readyVersion) return { ok: false };
  updater.installAndRestart();
  return { ok: true };
}
