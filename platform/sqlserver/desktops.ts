/**
 * What the programs of this computer tell each other in the server's folder. Each leaves its process id there: while
 * one of them runs the server stays, though their pools close every connection when the user pauses. Whoever starts
 * the server notes its port and build, and the server leaves the key with which its user signs in.
 */
import { existsSync, mkdirSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

export const folderFrom = (environment: NodeJS.ProcessEnv): string =>
  environment['MSSQL_DATA_DIR'] || join(homedir(), '.morvane', 'sql-server');

export const localLogin = 'local';
export const localKeyOf = (folder: string): string => join(folder, 'local.key');

/** Whoever can read the key is the local user. */
export function localCredentials(folder: string): { user: string; password: string } {
  return { user: localLogin, password: readFileSync(localKeyOf(folder), 'utf8').trim() };
}

const desktopsOf = (folder: string): string => join(folder, 'desktops');
const serverNoteOf = (folder: string): string => join(folder, 'server.json');

export function noteDesktop(folder: string, process: number): void {
  mkdirSync(desktopsOf(folder), { recursive: true, mode: 0o700 });
  writeFileSync(join(desktopsOf(folder), String(process)), '');
}

export function runs(id: number): boolean {
  try {
    process.kill(id, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

export function someDesktopRuns(folder: string): boolean {
  if (!existsSync(desktopsOf(folder))) return false;
  const noted = readdirSync(desktopsOf(folder));
  const gone = noted.filter((id) => !runs(Number(id)));
  for (const id of gone) rmSync(join(desktopsOf(folder), id), { force: true });
  return gone.length < noted.length;
}

export interface ServerNote {
  port: number;
  /** Of the server's program: another one after an update. Null asks the server to end once nobody uses it. */
  build: string | null;
}

export function noteServer(folder: string, note: ServerNote): void {
  writeFileSync(serverNoteOf(folder), JSON.stringify(note));
}

export function readServerNote(folder: string): ServerNote | null {
  try {
    return JSON.parse(readFileSync(serverNoteOf(folder), 'utf8')) as ServerNote;
  } catch {
    return null;
  }
}
