/** A sign-in without the server is repeated once the server answers: the user may have been disabled meanwhile. */
import { session } from '../data/session.ts';
import { openCompany } from './active-company.ts';
import { getUnconfirmedSignIn } from './identity.ts';
import { verifyCompanyLogin } from './sign-in.ts';

let pending: Promise<boolean> | null = null;

/**
 * Ends the work offline. False: the server refuses him. Throws while it can't be reached. A save and the heartbeat may
 * ask at the same moment, and he has one session.
 */
export function confirmOfflineSignIn(): Promise<boolean> {
  pending ??= confirm().finally(() => (pending = null));
  return pending;
}

async function confirm(): Promise<boolean> {
  const { activeDatabase: company, activeUser } = session;
  const typed = getUnconfirmedSignIn();
  if (!company || !typed) return false;
  const user = await verifyCompanyLogin(company, typed.username, typed.password);
  // Somebody may have signed in again while the server was asked.
  if (session.activeUser !== activeUser) return true;
  if (!user) return false;
  await openCompany(company, user);
  return true;
}
