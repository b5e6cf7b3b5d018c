/** Company files, sign-in, and the windows that belong to no company. */
import type { WindowRoute } from '../../../contract/screens.ts';
import { sendEvent } from '../../../data/notices.ts';
import { session } from '../../../data/session.ts';
import { state } from '../../state.ts';
import { getOpenWindow } from '../children.ts';
import { defineWindow, type WindowForm } from '../form.ts';

export const companyForms = {
  provider: { title: 'المزود', size: [620, 520], minimum: [560, 460], list: 'related' },
  'create-files': { title: 'إنشاء ملفات', size: [570, 430], minimum: [540, 405], list: 'related' },
  'open-database': {
    title: 'فتح ملف',
    size: [520, 390],
    minimum: [500, 370],
    list: 'related',
    preparedAgain: true,
    closed: () => getOpenWindow('password') ?? endDatabaseSelection(),
  },
  password: {
    title: 'كلمة المرور',
    size: [460, 320],
    minimum: [440, 320],
    list: 'related',
    closed: endSignIn,
  },
  'change-password': { title: 'تغيير كلمة المرور', size: [560, 560], minimum: [520, 520], list: 'related' },
  'user-management': {
    title: 'إدارة المستخدمين',
    size: [1060, 700],
    minimum: [920, 620],
    backdrop: '#f5f7f8',
    list: 'workspace',
    cascades: true,
  },
  'active-users': {
    title: 'المستخدمون الحاليون',
    size: [920, 620],
    minimum: [820, 560],
    backdrop: '#f5f7f8',
    list: 'workspace',
    cascades: true,
  },
  'backup-action': defineWindow({
    request: ({ action }) => ({ action: action === 'restore' ? 'restore' : 'create' }),
    title: ({ action }) => (action === 'restore' ? 'استعادة نسخة احتياطية' : 'إنشاء نسخة احتياطية'),
    size: [500, 260],
    minimum: [460, 240],
    list: 'related',
  }),
  'quit-confirm': {
    title: 'إنهاء البرنامج',
    size: [304, 166],
    minimum: [304, 166],
    backdrop: '#ffffff',
    resizable: false,
    list: 'related',
  },
  'offline-sync-queue': { title: 'عمليات المزامنة', size: [980, 640], minimum: [760, 480], list: 'company' },
} satisfies Partial<Record<WindowRoute, WindowForm>>;

function endDatabaseSelection(): void {
  session.pendingLoginDatabase = null;
  sendEvent('onDatabaseSelectionStateChanged', false);
}

/** The main window learns of the company that was signed in to once nothing stands before it any more. */
function endSignIn(): void {
  const company = state.signedInDatabase;
  state.signedInDatabase = null;
  endDatabaseSelection();
  if (!company) return;
  sendEvent('onActiveDatabaseChanged', company);
  if (state.mainWindow?.minimized) state.mainWindow.restore();
  state.mainWindow?.show();
}
