/** A sign-in without the server is repeated once the server answers: the user may have been disabled meanwhile. */
import type { SignIn } from '../contract/company.ts';
import { session } from '../data/session.ts';
import { openCompany } from './active-company.ts';
import { verifyCompanyLogin } from './sign-in.ts';

let unconfirmed: Pick<SignIn, 'username' | 'password'> | null = null;

/** Null after a sign-in that the server has checked. */
export function keepForConfirmation(typed: typeof unconfirmed): void {
  unconfirmed = typed;
}

/** Ends the work offline. False: the server refuses him. Throws while it can't be reached. */
export async function confirmOfflineSignIn(): Promise<boolean> {
  const { activeDatabase: company, activeUser } = session;
  if (!company || !unconfirmed) return false;
  const user = await verifyCompanyLogin(company, unconfirmed.username, unconfirmed.password);
  // Somebody may have signed in again while the server was asked.
  if (session.activeUser !== activeUser) return true;
  if (!user) return false;
  await openCompany(company, user, false);
  keepForConfirmation(null);
  return true;
}
