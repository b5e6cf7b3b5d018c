/** For 30 days after a sign-in the same user may work with the file while the server can't be reached. */
import type { UserSummary } from '../contract/records.ts';
import { getLocalPlace } from '../local/protected-storage.ts';
import { readLocalState, writeLocalStatePatch } from '../local/state-file.ts';
import { cleanText, isRecord } from '../shared/values.ts';
import { createPasswordHash, verifyPasswordHash, type PasswordHash } from './passwords.ts';

interface OfflineLoginVerifier extends PasswordHash {
  databaseName: string;
  /** As it was typed. */
  username: string;
  /**
   * Null when the sign-in handed over no identity or one without an id.
   */
  userId: number | null;
  displayName: string;
  isAdmin: boolean;
  isActive: boolean;
  /**
   * ISO time at which the entry was made. The 30 days count from here, and a successful offline
   * check does not renew them.
   */
  verifiedAt: string;
}

const VALID_FOR_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * Case counts in the database name but not in the user name: " Firm " and "Ali " give "Firm::ali".
 */
export const getOfflineLoginKey = (databaseName: string, username: string): string =>
  `${databaseName.trim()}::${username.trim().toLowerCase()}`;

/**
 * Only checks that the entry is a record. Its fields may still be missing or of another type, so
 * callers must allow for that.
 */
function findVerifier(databaseName: string, username: string): OfflineLoginVerifier | null {
  if (!databaseName.trim() || !username.trim()) return null;
  const found = readLocalState().offlineLogins?.[getOfflineLoginKey(databaseName, username)];
  return isRecord(found) ? (found as unknown as OfflineLoginVerifier) : null;
}

export async function rememberOfflineLoginVerifier(
  databaseName: string,
  typedName: string,
  password: unknown,
  identity?: UserSummary | null,
): Promise<void> {
  const database = databaseName.trim();
  const username = typedName.trim();
  if (!database || !username) return;
  const verifier: OfflineLoginVerifier = {
    databaseName: database,
    username,
    ...(await createPasswordHash(password)),
    userId: identity?.id ?? null,
    displayName: identity?.displayName || username,
    isAdmin: identity?.isAdmin ?? false,
    isActive: identity?.isActive ?? true,
    verifiedAt: getLocalPlace().now().toISOString(),
  };
  // The state is read after the hash has been awaited, so entries written in the meantime are
  // kept. An entry under the same key is replaced.
  writeLocalStatePatch({
    offlineLogins: { ...readLocalState().offlineLogins, [getOfflineLoginKey(database, username)]: verifier },
  });
}

export function forgetOfflineLoginVerifier(databaseName: string, username: string): void {
  if (!databaseName.trim() || !username.trim()) return;
  // Takes the one key out and keeps the rest in a new object. An unknown key leaves the entries as
  // they were.
  const { [getOfflineLoginKey(databaseName, username)]: _forgotten, ...others } =
    readLocalState().offlineLogins ?? {};
  writeLocalStatePatch({ offlineLogins: others });
}

export async function verifyOfflineLoginVerifier(
  databaseName: string,
  username: string,
  password: unknown,
): Promise<boolean> {
  const verifier = findVerifier(databaseName, username);
  const age = getLocalPlace().now().getTime() - Date.parse(verifier?.verifiedAt ?? '');
  // A missing or unreadable date makes the age NaN, and every comparison with NaN is false.
  // Written as `age > VALID_FOR_MS`, the test would let such an entry through.
  if (!verifier || !(age <= VALID_FOR_MS)) return false;
  return verifyPasswordHash(password, verifier.passwordSalt, verifier.passwordHash);
}

/**
 * Looks at neither password nor age, so it proves nothing about who is asking;
 * verifyOfflineLoginVerifier does that.
 */
export function getOfflineLoginIdentity(databaseName: string, username: string): UserSummary | null {
  const verifier = findVerifier(databaseName, username);
  return (
    verifier && {
      id: verifier.userId == null ? null : Number(verifier.userId),
      username: cleanText(verifier.username) || username,
      displayName: cleanText(verifier.displayName) || username,
      isAdmin: Boolean(verifier.isAdmin),
      isActive: verifier.isActive !== false,
    }
  );
}
