/** Company files, sign-in, and the windows that belong to no company. */
import type { WindowRoute } from '../../../contract/screens.ts';
import { sendEvent } from '../../../data/notices.ts';
import { session } from '../../../data/session.ts';
import { state } from '../../state.ts';
import { getOpenWindow, getWorkWindows, isOnScreen } from '../children.ts';
import { defineWindow, type WindowForm } from '../form.ts';
import { sendOpenRequest } from '../messages.ts';

export const companyForms = {
  provider: { title: 'المزود', size: [620, 520], minimum: [560, 460], isOutsideCompanies: true },
  'create-files': { title: 'إنشاء ملفات', size: [570, 430], minimum: [540, 405], isOutsideCompanies: true },
  'open-database': {
    title: 'فتح ملف',
    size: [520, 390],
    minimum: [500, 370],
    isOutsideCompanies: true,
    preparedAgain: true,
    closed: () => getOpenWindow('password') ?? endDatabaseSelection(),
  },
  password: {
    title: 'كلمة المرور',
    size: [460, 320],
    minimum: [440, 320],
    isOutsideCompanies: true,
    left: endSignIn,
  },
  'change-password': { title: 'تغيير كلمة المرور', size: [560, 560], minimum: [520, 520] },
  'user-management': {
    title: 'إدارة المستخدمين',
    size: [1060, 700],
    minimum: [920, 620],
    backdrop: '#f5f7f8',
    cascades: true,
  },
  'active-users': {
    title: 'المستخدمون الحاليون',
    size: [920, 620],
    minimum: [820, 560],
    backdrop: '#f5f7f8',
    cascades: true,
  },
  'backup-action': defineWindow({
    request: ({ action }) => ({ action: action === 'restore' ? 'restore' : 'create' }),
    title: ({ action }) => (action === 'restore' ? 'استعادة نسخة احتياطية' : 'إنشاء نسخة احتياطية'),
    size: [500, 260],
    minimum: [460, 240],
    instance: ({ action }) => action,
    again: (window) => sendOpenRequest(window, 'onBackupActionRequested', undefined),
  }),
  'quit-confirm': {
    title: 'إنهاء البرنامج',
    size: [304, 166],
    minimum: [304, 166],
    backdrop: '#ffffff',
    resizable: false,
    isOutsideCompanies: true,
  },
  'offline-sync-queue': { title: 'عمليات المزامنة', size: [980, 640], minimum: [760, 480] },
} satisfies Partial<Record<WindowRoute, WindowForm>>;

function endDatabaseSelection(): void {
  session.pendingLoginDatabase = null;
  sendEvent('onDatabaseSelectionStateChanged', false);
}

/** The main window learns of the company that was signed in to before it gets the keys that were typed meanwhile. */
function endSignIn(): void {
  const company = state.signedInDatabase;
  state.signedInDatabase = null;
  endDatabaseSelection();
  if (!company) return;
  sendEvent('onActiveDatabaseChanged', company);
  // Whoever signed in again goes on in the window that he came from.
  if (getWorkWindows().some(({ window }) => isOnScreen(window))) return;
  if (state.mainWindow?.minimized) state.mainWindow.restore();
  state.mainWindow?.show();
}
