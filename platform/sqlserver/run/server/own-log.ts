/**
 * A file notes in its header which log was made beside it. After a crash that one is carried over as it is; the log of a
 * copied folder is another file, and may hold changes to pages that the copy has in an older state.
 */
import { closeSync, openSync, readSync, statSync } from 'node:fs';
import type Sqlite from 'better-sqlite3';
import { emptyLog } from './files.ts';

/** Where SQLite keeps `user_version`. */
const place = 60;

function markOf(log: string): number {
  const { ino, birthtimeNs } = statSync(log, { bigint: true });
  return Number(BigInt.asIntN(32, ino ^ birthtimeNs));
}

export function isOwnLog(path: string): boolean {
  const bytes = Buffer.alloc(4);
  const file = openSync(path, 'r');
  try {
    readSync(file, bytes, 0, bytes.length, place);
  } finally {
    closeSync(file);
  }
  return bytes.readInt32BE() === markOf(`${path}-wal`);
}

export function noteOwnLog(sqlite: Sqlite.Database, path: string): void {
  sqlite.pragma('user_version'); // makes the log, where there is none
  if (isOwnLog(path)) return;
  try {
    sqlite.pragma(`user_version = ${markOf(`${path}-wal`)}`);
    emptyLog(sqlite); // the note has to stand in the file itself
  } catch {
    // On a full disk the two are checked once more.
  }
}
