/** A company file stays open while windows work on it, and takes them along when it closes. */
import type { DesktopWindow } from '../../../platform/desktop/types.ts';
import { getActiveDatabaseName, session } from '../../data/session.ts';
import { showMessage } from '../questions.ts';
import { state } from '../state.ts';
import { findChildWindow, getCompanyWindows, getOpenWindow, getWorkWindows, isOnScreen } from './children.ts';
import { cancelWindowPreparations, openWindow } from './open.ts';

const WORKSPACE_PRELOAD_DELAY_MS = 520;
let workspacePreloadTimer: NodeJS.Timeout | undefined;

/** Empty when nothing speaks against another company file. The window that asks doesn't stand in its own way. */
export const getCompanySwitchBlockedMessage = (asking?: DesktopWindow | null): string =>
  session.activeDatabase && getWorkWindows().some(({ window }) => window !== asking)
    ? 'أغلق نوافذ العمل المفتوحة، بما فيها النوافذ المصغّرة، قبل تبديل ملف الشركة أو إغلاقه.'
    : '';

/** What it shows is of another company file than the one that is open now. */
export function isOfClosedCompany(window: DesktopWindow | null): boolean {
  const company = findChildWindow(window)?.company ?? null;
  return company !== null && session.activeDatabase !== null && company !== getActiveDatabaseName();
}

export function showCompanySwitchBlockedMessage(message: string): void {
  if (!message) return;
  void showMessage({
    kind: 'info',
    title: 'ملف الشركة قيد الاستخدام',
    message,
    buttons: ['موافق'],
    owner: state.mainWindow,
  }).then(() => {
    // What shall be closed now has the keys for it.
    const windows = getWorkWindows().map(({ window }) => window);
    windows.findLast(isOnScreen)?.focus();
  });
}

/** At once when no work window is open, or none but the one that is named. */
export function afterLastWorkWindow(action: () => unknown, except?: DesktopWindow | null): void {
  const first = getWorkWindows().find(({ window }) => window !== except);
  if (first) first.window.on('closed', () => afterLastWorkWindow(action, except));
  else action();
}

/** Without questions: whoever asks has made sure. A window that still has something to tell may stay. */
export function closeCompanyWindows(staying?: DesktopWindow | null): void {
  clearTimeout(workspacePreloadTimer);
  cancelWindowPreparations();
  const before = session.isClosingAllWindows;
  session.isClosingAllWindows = true;
  for (const { window } of getCompanyWindows()) if (window !== staying) window.close();
  session.isClosingAllWindows = before;
}

/** After a sign-in: the account picker is what most documents open first. */
export function scheduleWorkspaceWindowPreload(databaseName = session.activeDatabase?.database): void {
  clearTimeout(workspacePreloadTimer);
  workspacePreloadTimer = setTimeout(() => {
    if (!databaseName || session.activeDatabase?.database !== databaseName || !state.mainWindow) return;
    if (!getOpenWindow('account-picker')) openWindow('account-picker', {}, { background: true });
  }, WORKSPACE_PRELOAD_DELAY_MS);
}
