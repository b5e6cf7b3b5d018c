/** The signed-in user, and what administrators ask about users and sessions. */
import type { companyRequests } from '../../contract/company.ts';
import { closeCompany } from '../../company/active-company.ts';
import { readCompaniesFromDatabase } from '../../company/catalog.ts';
import {
  assertAdmin,
  clearActiveIdentity,
  getActiveUserSession,
  getIdentityContext,
  type IdentityContext,
} from '../../company/identity.ts';
import { confirmOfflineSignIn } from '../../company/offline-confirmation.ts';
import { forgetOfflineLoginVerifier, rememberOfflineLoginVerifier } from '../../company/offline-sign-in.ts';
import {
  disconnectSession,
  listActiveSessions,
  touchSession,
  type SignOutReason,
} from '../../company/sessions.ts';
import { createUser, listUsers, resetUserPassword, updateUser } from '../../company/users.ts';
import { withActiveCompanyClient } from '../../data/clients.ts';
import { sendEvent } from '../../data/notices.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { isOfflineNetworkError } from '../../data/server/failures.ts';
import { getActiveDatabaseName, session, sessionEnded } from '../../data/session.ts';
import { cleanText } from '../../shared/values.ts';
import { afterLastWorkWindow, closeWorkspaceWindows } from '../windows/company-guard.ts';
import { answer, type Handlers } from './handlers.ts';

export const userHandlers = {
  getActiveUser: () => ({
    ok: session.activeUser !== null,
    offline: session.localReadOnlyMode,
    user: session.activeUser,
  }),

  async heartbeatActiveSession() {
    const handle = getActiveUserSession();
    const isOffline = session.localReadOnlyMode;
    if (!(handle || isOffline) || !session.activeDatabase) return { ok: false, signedOut: true };
    try {
      const mayStay = isOffline
        ? await confirmOfflineSignIn()
        : await withActiveCompanyClient((client) => touchSession(client, handle));
      if (mayStay) return { ok: true, offline: false };
    } catch (error) {
      if (isOfflineNetworkError(error)) return { ok: true, offline: true };
      // Another desktop may have deleted the company: the list forgets it then.
      await readCompaniesFromDatabase().catch(() => undefined);
      if (!session.activeDatabase) return { ok: false, signedOut: true };
      return { ok: false, error: (error as Error).message || 'تعذر تحديث الجلسة' };
    }
    signOutRefused(handle);
    return { ok: false, signedOut: true };
  },

  listUsers: answer(
    async () => {
      const users = await asAdmin(listUsers);
      return { users, activeUserId: Number(session.activeUser?.id) };
    },
    'تعذر قراءة المستخدمين',
    { users: [] },
  ),
  createUser: answer(
    async (form) => ({ user: await asAdmin((client, context) => createUser(client, form, context)) }),
    'تعذر إنشاء المستخدم',
  ),
  updateUser: answer(async (form) => {
    const databaseName = getActiveDatabaseName();
    const user = await asAdmin((client, context) => updateUser(client, form, context));
    const previousName = cleanText(form.previousUsername);
    if (previousName && previousName !== user.username) {
      forgetOfflineLoginVerifier(databaseName, previousName);
    }
    if (!user.isActive) forgetOfflineLoginVerifier(databaseName, user.username);
    if (session.activeUser?.id === user.id) {
      const { username, displayName, isAdmin, isActive } = user;
      session.activeUser = { id: user.id, username, displayName, isAdmin, isActive };
      session.activeUserName = username;
    }
    return { user };
  }, 'تعذر تحديث المستخدم'),
  resetUserPassword: answer(async (form) => {
    const databaseName = getActiveDatabaseName();
    await asAdmin((client, context) => resetUserPassword(client, form, context));
    forgetOfflineLoginVerifier(databaseName, cleanText(form.username));
    if (session.activeUser?.id === Number(form.id)) {
      const { activeUser } = session;
      await rememberOfflineLoginVerifier(databaseName, activeUser.username, form.password, activeUser);
    }
    return {};
  }, 'تعذر إعادة تعيين كلمة المرور'),

  listActiveUserSessions: answer(
    async () => {
      const sessions = await asAdmin((client, context) =>
        listActiveSessions(client, context.activeSessionId),
      );
      return { sessions };
    },
    'تعذر قراءة الجلسات',
    { sessions: [] },
  ),
  disconnectUserSession: answer(async (sessionId) => {
    const ended = await asAdmin((client, context) => disconnectSession(client, sessionId, context));
    if (ended.isCurrent) signOut();
    return ended;
  }, 'تعذر إنهاء الجلسة'),
} satisfies Partial<Handlers<typeof companyRequests>>;

/** Before the first save after an outage. */
export async function confirmSignIn(): Promise<void> {
  const handle = getActiveUserSession();
  if (await confirmOfflineSignIn()) return;
  signOutRefused(handle);
  throw sessionEnded();
}

export function signOutRefused(handle: ReturnType<typeof getActiveUserSession>): void {
  // Somebody may have signed in again while the server was asked.
  if (getActiveUserSession() !== handle) return;
  // This desktop alone doesn't let him in again: he may have been disabled.
  forgetOfflineLoginVerifier(getActiveDatabaseName(), session.activeUserName);
  signOut();
}

/** Whoever is no longer an administrator has had his session ended, which this desktop may not have noticed yet. */
function asAdmin<Result>(
  work: (client: SqlServerClient, context: IdentityContext) => Promise<Result>,
): Promise<Result> {
  assertAdmin(session.activeUser);
  return withActiveCompanyClient(async (client) => {
    if (!(await touchSession(client, getActiveUserSession()))) throw sessionEnded();
    return work(client, getIdentityContext());
  });
}

/** Nothing more is saved. The company stays on the screen while windows are open, and closes with the last of them. */
export function signOut(): void {
  const databaseName = getActiveDatabaseName();
  clearActiveIdentity();
  afterLastWorkWindow(async () => {
    if (session.activeUser || getActiveDatabaseName() !== databaseName) return;
    await closeCompanyWithWindows();
  });
}

/** Without questions: whoever asks has made sure. */
export async function closeCompanyWithWindows(reason?: SignOutReason): Promise<void> {
  await closeCompany(reason);
  closeWorkspaceWindows();
  sendEvent('onActiveDatabaseChanged', null);
}
