/** Opens windows, and refuses those that may not be opened now. What a window is like, the window table says. */
import { fallbackDatabase } from '../../company/fallback-database.ts';
import type { AnswerOf } from '../../contract/forms.ts';
import type { WindowRoute } from '../../contract/screens.ts';
import { openingRequests } from '../../contract/window-openings.ts';
import { sendEvent } from '../../data/notices.ts';
import { getActiveDatabaseName, session } from '../../data/session.ts';
import { askToSignInAgain, isSignedOut } from '../signing-out.ts';
import { showMessage } from '../questions.ts';
import { state } from '../state.ts';
import { findChildWindow, getOpenWindow } from '../windows/children.ts';
import { getCompanySwitchBlockedMessage, showCompanySwitchBlockedMessage } from '../windows/company-guard.ts';
import { pickerForms } from '../windows/forms/master-data.ts';
import { openWindow } from '../windows/open.ts';
import type { TableRoute } from '../windows/table.ts';
import type { Caller, Handlers } from './handlers.ts';

type Openings = typeof openingRequests;
/** Nobody waits for an answer, nothing can refuse, and the window is given the argument as it came. */
type PlainOpening = Exclude<
  { [Name in keyof Openings]: AnswerOf<Openings[Name]> extends void ? Name : never }[keyof Openings],
  'openAccountingControlWindow'
>;

const ownHandlers: Handlers<Omit<Openings, PlainOpening>> = {
  openCreateFilesWindow: () => unlessCompanyInUse(() => openWindow('create-files')),
  openDatabaseWindow() {
    if (isSignedOut()) {
      askToSignInAgain();
      return true;
    }
    return unlessCompanyInUse(() => {
      sendEvent('onDatabaseSelectionStateChanged', true);
      openWindow('open-database');
    });
  },
  openPasswordWindow(company) {
    const open = () => {
      session.pendingLoginDatabase = company || session.pendingLoginDatabase || fallbackDatabase;
      openWindow('password');
    };
    if (company && company.database !== getActiveDatabaseName()) return unlessCompanyInUse(open);
    open();
    return true;
  },
  openChangePasswordWindow() {
    if (!session.activeDatabase || !session.activeUser) return false;
    openWindow('change-password');
    return true;
  },
  openUserManagementWindow: forAdministrators(
    'user-management',
    'إدارة المستخدمين',
    'إدارة المستخدمين غير متاحة أثناء العمل دون اتصال.',
  ),
  openActiveUsersWindow: forAdministrators(
    'active-users',
    'المستخدمون الحاليون',
    'الجلسات الحالية غير متاحة أثناء العمل دون اتصال.',
  ),
  openBackupActionWindow(action) {
    openWindow('backup-action', { action });
    return true;
  },
  openOfflineSyncQueueWindow: opensTool('offline-sync-queue'),

  openManufacturingMovementsPreviewWindow(period) {
    openWindow('manufacturing-movements', period);
    getOpenWindow('manufacturing-movements-selector')?.close();
    return true;
  },

  openAccountingControlWindow: (view) => openWindow('accounting-control', { view }),
  openBalanceRolloverWindow: opensTool('balance-rollover'),
  openDocumentPatternsWindow: opensTool('document-patterns'),
  openFileMaintenanceWindow: opensTool('file-maintenance'),
  openDesktopShortcutsWindow: opensTool('desktop-shortcuts'),
};

const plainHandlers = Object.fromEntries(
  Object.entries(openingRequests).map(([name, { args, opens }]) => [
    name,
    args === 0
      ? (from: Caller) => openPlain(opens, undefined, from)
      : (argument: unknown, from: Caller) => openPlain(opens, argument, from),
  ]),
) as Handlers<Pick<Openings, PlainOpening>>;

export const openingHandlers: Handlers<Openings> = { ...plainHandlers, ...ownHandlers };

/** The choice of a picker goes to the calling window, and a card that a picker calls ends with it. */
function openPlain(route: TableRoute, argument: unknown, from: Caller): void {
  const isPicker = (route: WindowRoute | undefined) =>
    route !== undefined && Object.hasOwn(pickerForms, route);
  if (isPicker(route)) openWindow(route, argument, { opener: from });
  else openWindow(route, argument, { picker: isPicker(findChildWindow(from)?.route) ? from : null });
}

/** Its caller waits for an answer. */
function opensTool(route: TableRoute) {
  return (): true => {
    openWindow(route);
    return true;
  };
}

function unlessCompanyInUse(open: () => void): boolean {
  const message = getCompanySwitchBlockedMessage();
  if (message) showCompanySwitchBlockedMessage(message);
  else open();
  return !message;
}

function forAdministrators(route: 'user-management' | 'active-users', title: string, offline: string) {
  return (from: Caller): boolean => {
    const isAdministrator = session.activeUser?.isAdmin && session.activeUser.isActive;
    if (isAdministrator && !session.localReadOnlyMode) {
      openWindow(route);
      return true;
    }
    void showMessage({
      kind: 'warning',
      title,
      message: session.localReadOnlyMode ? offline : 'هذه الشاشة متاحة لمدير النظام فقط.',
      buttons: ['موافق'],
      owner: from ?? state.mainWindow,
    });
    return false;
  };
}
