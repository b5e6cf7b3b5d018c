/** Who is signed in on this desktop, and what only administrators may do. */
import { hostname } from 'node:os';
import type { SignIn } from '../contract/company.ts';
import type { UserSummary } from '../contract/records.ts';
import { session, type SessionHandle } from '../data/session.ts';

export type TypedSignIn = Pick<SignIn, 'username' | 'password'>;

let unconfirmedSignIn: TypedSignIn | null = null;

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
  session.handle = handle;
  unconfirmedSignIn = unconfirmed;
}

/** Saves and deletes are refused from now on. */
export function clearActiveIdentity(): void {
  session.activeUser = null;
  session.activeUserName = '';
  session.handle = null;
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
  activeSessionId: session.handle?.id ?? 0,
  computerName: hostname(),
});

export function assertAdmin(user: UserSummary | null): void {
  if (!user?.id || !user.isAdmin || !user.isActive) {
    throw new Error('هذه العملية متاحة لمدير النظام فقط');
  }
}
