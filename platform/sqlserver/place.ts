/**
 * What the server and the programs of its user find in its folder: the socket on which they meet, the key of the local
 * user, and a note of the server's build. Nobody else may enter the folder, while any user of the computer can listen on
 * a port: whoever took it would be shown the key, and with it the books.
 */
import { createHash } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export const folderFrom = (environment: NodeJS.ProcessEnv): string =>
  environment['MSSQL_DATA_DIR'] || join(homedir(), '.morvane', 'sql-server');

/** Also where it exists already: an older one, or one that the user has made. */
export function makeOwnFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
}

/** Systems cut the paths of sockets, the shortest at 103 bytes. */
const longestSocketPath = 100;

export function socketOf(folder: string): string {
  const path = join(resolve(folder), 'server.sock');
  if (Buffer.byteLength(path) <= longestSocketPath) return path;
  const short = createHash('sha256').update(path).digest('hex').slice(0, 16);
  return join(homedir(), '.morvane', 'sockets', `${short}.sock`);
}

export const localLogin = 'local';
export const localKeyOf = (folder: string): string => join(folder, 'local.key');

export interface LocalCredentials {
  user: string;
  password: string;
  /** The key is for whoever answers here, and for nobody else. */
  socket: string;
}

/** Whoever can read the key is the local user. Where it is missing the server refuses him once, and writes it again. */
export function localCredentials(folder: string): LocalCredentials {
  const path = localKeyOf(folder);
  const password = existsSync(path) ? readFileSync(path, 'utf8').trim() : '';
  return { user: localLogin, password, socket: socketOf(folder) };
}

const serverNoteOf = (folder: string): string => join(folder, 'server.json');

export interface ServerNote {
  /** Of the server's program: another one after an update. Null asks the server to end once nobody uses it. */
  build: string | null;
}

/** Work goes on without a note, also where a full disk takes none. */
export function noteServer(folder: string, note: ServerNote): void {
  try {
    writeWhole(serverNoteOf(folder), JSON.stringify(note));
  } catch (error) {
    console.error(error);
  }
}

/** Moved into its place, so that nobody finds half of it. */
export function writeWhole(path: string, text: string): void {
  const draft = `${path}.${process.pid}`;
  try {
    writeFileSync(draft, text, { mode: 0o600 });
    renameSync(draft, path);
  } finally {
    rmSync(draft, { force: true });
  }
}

export function readServerNote(folder: string): ServerNote | null {
  try {
    return JSON.parse(readFileSync(serverNoteOf(folder), 'utf8')) as ServerNote;
  } catch {
    return null;
  }
}
