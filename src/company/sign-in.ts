/** The check of a user's name and password, against the company file or, without the server, against this desktop. */
import type { SignIn } from '../contract/company.ts';
import type { CompanyFile, UserSummary } from '../contract/records.ts';
import { withCompanyClient } from '../data/clients.ts';
import { isOfflineNetworkError } from '../data/server/failures.ts';
import { bringCompanyFileUpToDate } from '../schema/complete.ts';
import { isCompanyDatabaseName } from '../shared/company-files.ts';
import { cleanText } from '../shared/values.ts';
import { findCompanyFile } from './catalog.ts';
import {
  forgetOfflineLoginVerifier,
  getOfflineLoginIdentity,
  rememberOfflineLoginVerifier,
  verifyOfflineLoginVerifier,
} from './offline-sign-in.ts';
import { verifyPasswordHash } from './passwords.ts';
import { ensureRecoveryCodeForUser } from './recovery.ts';
import { createSafetyBackupForDatabase } from './safety-backups.ts';
import { findUserWithSecrets } from './users.ts';

export interface CheckedSignIn {
  /** As the catalog has it, not as a window sent it. */
  company: CompanyFile;
  user: UserSummary;
  offline: boolean;
  /** New, and to be shown once; else empty. */
  recoveryCode: string;
  /** An updated program has saved the file before it changed it. */
  isBackedUp: boolean;
}

const REFUSED = 'اسم المستخدم أو كلمة المرور غير صحيحة';

/** Throws what the user is told. Nobody is signed in by it yet. */
export async function checkSignIn(
  requested: CompanyFile,
  { username: typedName, password }: Pick<SignIn, 'username' | 'password'>,
): Promise<CheckedSignIn> {
  const username = cleanText(typedName);
  if (!username) throw new Error(REFUSED);
  const databaseName = requested.database.trim();
  if (!isCompanyDatabaseName(databaseName)) throw new Error('Invalid database name');
  let company = requested;
  let user: UserSummary | null;
  let offline = false;
  let isBackedUp = false;
  try {
    company = await findCompanyFile(databaseName);
    user = await verifyCompanyLogin(company, username, password, () => (isBackedUp = true));
  } catch (error) {
    offline =
      isOfflineNetworkError(error) && (await verifyOfflineLoginVerifier(databaseName, username, password));
    if (!offline) throw error;
    user = getOfflineLoginIdentity(databaseName, username);
  }
  if (!user?.isActive) {
    // What this desktop still takes has been withdrawn: he is disabled, or his password was changed elsewhere.
    if (!offline && (await verifyOfflineLoginVerifier(databaseName, username, password))) {
      forgetOfflineLoginVerifier(databaseName, username);
    }
    throw new Error(REFUSED);
  }
  if (offline) return { company, user, offline, recoveryCode: '', isBackedUp };
  await rememberOfflineLoginVerifier(databaseName, username, password, user);
  const recoveryCode = await ensureRecoveryCodeForUser(databaseName, username);
  return { company, user, offline, recoveryCode, isBackedUp };
}

/** Null: no such user, or the password is wrong, or he may not sign in. Brings an older file up to date first. */
export async function verifyCompanyLogin(
  company: CompanyFile,
  username: string,
  password: unknown,
  onBackedUp: () => void = () => undefined,
): Promise<UserSummary | null> {
  await bringCompanyFileUpToDate(company.database, {
    ...(company.currencyName && { baseCurrencyName: company.currencyName }),
    backUp: () => createSafetyBackupForDatabase(company.database).then(onBackedUp),
  });
  return withCompanyClient(company.database, async (client) => {
    const found = await findUserWithSecrets(client, username);
    if (!found?.user.isActive) return null;
    const { passwordSalt, passwordHash } = found.secrets;
    return (await verifyPasswordHash(password, passwordSalt, passwordHash)) ? found.user : null;
  });
}
