/** Who is signed in on this desktop, and what only administrators may do. */
import { hostname } from 'node:os';
import type { SignIn } from '../contract/company.ts';
import type { UserSummary } from '../contract/records.ts';
import { session } from '../data/session.ts';

/** With both the desktop that opened a session refreshes and closes it. */
export interface SessionHandle {
  id: number;
  tokenHash: string;
}

export type TypedSignIn = Pick<SignIn, 'username' | 'password'>;

let activeUserSession: SessionHandle | null = null;
let unconfirmedSignIn: TypedSignIn | null = null;

/** Null offline, and when nobody is signed in. */
export const getActiveUserSession = (): SessionHandle | null => activeUserSession;

/** What the user has typed who signed in without the server; null after every other sign-in. */
export const getUnconfirmedSignIn = (): TypedSignIn | null => unconfirmedSignIn;

export function setActiveIdentity(
  user: UserSummary,
  handle: SessionHandle | null,
  unconfirmed: TypedSignIn | null,
): void {
  const { id, username, displayName, isAdmin, isActive } = user;
  session.activeUser = { id, username, displayName, isAdmin, isActive };
  session.activeUserName = username;
  activeUserSession = handle;
  unconfirmedSignIn = unconfirmed;
}

/** Saves and deletes are refused from now on. */
export function clearActiveIdentity(): void {
  session.activeUser = null;
  session.activeUserName = '';
  activeUserSession = null;
  unconfirmedSignIn = null;
}

/** Who administers users, and from where. */
export interface IdentityContext {
  activeUser: UserSummary | null;
  /** 0 without one. */
  activeSessionId: number;
  computerName: string;
}

export const getIdentityContext = (): IdentityContext => ({
  activeUser: session.activeUser,
  activeSessionId: activeUserSession?.id ?? 0,
  computerName: hostname(),
});

export function assertAdmin(user: UserSummary | null): void {
  if (!user?.id || !user.isAdmin || !user.isActive) {
    throw new Error('هذه العملية متاحة لمدير النظام فقط');
  }
}
