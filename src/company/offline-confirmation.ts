/** A sign-in without the server is repeated once the server answers: the user may have been disabled meanwhile. */
import { session } from '../data/session.ts';
import { openCompany } from './active-company.ts';
import { getUnconfirmedSignIn } from './identity.ts';
import { verifyCompanyLogin } from './sign-in.ts';

/** Ends the work offline. False: the server refuses him. Throws while it can't be reached. */
export async function confirmOfflineSignIn(): Promise<boolean> {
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
