/** Who may open a session, and on which database. */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import type { OpenDatabase } from './context.ts';
import { localCredentials, localKeyOf, localLogin, writeWhole } from './place.ts';
import type { Server } from './server.ts';
import { newSession } from './sessions.ts';
import { SqlError, type Session } from './types.ts';

export interface Credentials {
  user: string;
  password: string;
  database: string;
}

const shortestKey = 32;

/** Made on the first start, and again where a crash or a full disk has left an empty file: nothing else hangs on it. */
export function readLocalKey(folder: string): string {
  const known = localCredentials(folder).password;
  if (known.length >= shortestKey) return known;
  const key = randomBytes(32).toString('base64url');
  writeWhole(localKeyOf(folder), key);
  return key;
}

function keepLocalKey(folder: string, key: string): void {
  try {
    if (localCredentials(folder).password !== key) writeWhole(localKeyOf(folder), key);
  } catch (error) {
    console.error(error);
  }
}

const digest = (text: string): Buffer => createHash('sha256').update(text).digest();

export async function prepareLogins(
  { databases: { logins } }: Server,
  saPassword: string | null,
): Promise<void> {
  if (logins.idOf('sa') === null) logins.create('sa', null, 'sysadmin');
  if (logins.idOf(localLogin) === null) logins.create(localLogin, null, 'sysadmin');
  // Nothing is written where nothing changes: a server starts on a full disk, too.
  if (logins.isEnabled('sa') !== (saPassword !== null)) logins.enable('sa', saPassword !== null);
  if (saPassword !== null) logins.setPassword('sa', await logins.deriveKey(saPassword));
}

export type SignIn = (credentials: Credentials, cut: () => void) => Promise<Session>;

export function newSignIn(server: Server, localKey: string): SignIn {
  const { logins, folder } = server.databases;
  const localDigest = digest(localKey);
  return async ({ user, password, database: wanted }, cut) => {
    const failed = (...causes: SqlError[]): SqlError =>
      new SqlError(18456, `Login failed for user '${user}'.`, 14, causes);
    const isLocal = user.toLowerCase() === localLogin;
    const right = isLocal
      ? timingSafeEqual(digest(password), localDigest)
      : await logins.isRight(user, password);
    // The file of his key may have been emptied since the start: his next try finds it whole again.
    if (!right && isLocal) keepLocalKey(folder, localKey);
    if (!right) throw failed();
    const name = wanted || 'master';
    const causes: SqlError[] = [];
    const database = openFor(server, user, name, causes);
    if (!database) {
      throw failed(
        ...causes,
        new SqlError(4060, `Cannot open database "${name}" requested by the login. The login failed.`, 11),
      );
    }
    return newSession(server, user, database, cut);
  };
}

/** `causes` takes what stands in the way of a database that exists. */
function openFor(
  { databases, sessions }: Server,
  user: string,
  name: string,
  causes: SqlError[],
): OpenDatabase | null {
  if (!databases.mayUse(user, name)) return null;
  const row = databases.row(name);
  const used = row && [...sessions.values()].some((session) => session.database.name === row.name);
  if (row?.access === 'single_user' && used) return null;
  try {
    return databases.find(name);
  } catch (error) {
    if (!(error instanceof SqlError)) throw error;
    causes.push(error);
    return null;
  }
}
