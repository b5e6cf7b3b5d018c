/** Opening SQLite files the way the server needs them. */
import { closeSync, fsyncSync, openSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { registerFunctions } from '../../values/register.ts';
import { registerSessionFunctions } from '../session-functions.ts';

const busyTimeout = 1000;

export function openFile(path: string, mustExist = true): Sqlite.Database {
  const sqlite = new Sqlite(path, { fileMustExist: mustExist, timeout: busyTimeout });
  try {
    sqlite.pragma('journal_mode = wal');
    sqlite.pragma('synchronous = full');
    sqlite.pragma('foreign_keys = off');
    sqlite.pragma('temp_store = memory');
    // Kilobytes, where the file is that large: saves that change indexes in many places gain a quarter.
    sqlite.pragma('cache_size = -256000');
    sqlite.defaultSafeIntegers(true);
    registerFunctions(sqlite);
    registerSessionFunctions(sqlite);
  } catch (error) {
    sqlite.close();
    throw error;
  }
  return sqlite;
}

/** Moves all of a database into its main file. False: a long read still needs the log, and nobody waits for that. */
export function emptyLog(sqlite: Sqlite.Database): boolean {
  sqlite.pragma('busy_timeout = 0');
  const [checkpoint] = sqlite.pragma('wal_checkpoint(truncate)') as { busy: bigint }[];
  sqlite.pragma(`busy_timeout = ${busyTimeout}`);
  return !checkpoint!.busy;
}

/** After this a new file survives a loss of power, with its name. Windows keeps names by itself. */
export function makeLasting(path: string): void {
  for (const place of process.platform === 'win32' ? [path] : [path, dirname(path)]) {
    const handle = openSync(place, place === path ? 'r+' : 'r');
    try {
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
  }
}

/** A database name as a file name on any system. */
export function fileNameOf(database: string): string {
  return database.replace(
    /[^\p{L}\p{N}_$ .-]|^\.|\.$/gu,
    (character) => `%${character.codePointAt(0)!.toString(16)}`,
  );
}

/** Size in pages of 8 kB, as the catalogue counts. */
export function pagesOf(path: string): number {
  try {
    return Math.ceil(statSync(path).size / 8192);
  } catch {
    return 0;
  }
}

export const logFileOf = (path: string): string =>
  join(dirname(path), `${basename(path).replace(/\.mdf$/i, '')}_log.ldf`);
