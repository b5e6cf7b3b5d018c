/**
 * A backup is a copy of the database's file at a moment without open writes. It is written beside its place and
 * moved there when whole, so a failed one never replaces a good one.
 */
import { constants, existsSync } from 'node:fs';
import { copyFile, open, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import Sqlite from 'better-sqlite3';
import type { OpenDatabase } from '../../context.ts';
import type { WaitEnd } from '../../locks.ts';
import type { Waiting } from '../../transactions.ts';
import { SqlError } from '../../types.ts';
import type { Running } from '../running.ts';
import { findDamage } from './damage.ts';
import { emptyLog, fileNameOf, makeLasting } from './files.ts';
import { missingDatabase } from './failures.ts';

const granted = (): WaitEnd => 'granted';
/** Others are served in between. */
const pagesAtOnce = 500;

const terminated = (what: 'BACKUP' | 'RESTORE', ...causes: SqlError[]): SqlError =>
  new SqlError(3013, `${what} DATABASE is terminating abnormally.`, 16, causes);

export function* backUp(name: string, path: string, options: string[], running: Running): Waiting {
  const { owner, context, transactions } = running;
  const { databases } = running.server;
  const database = context.findDatabase(name);
  if (!database) throw terminated('BACKUP', missingDatabase(name));
  if (existsSync(path) && !options.includes('INIT')) {
    throw terminated(
      'BACKUP',
      new SqlError(
        3098,
        `The file '${path}' holds a backup already. This server writes one backup to a file: use WITH INIT.`,
      ),
    );
  }
  const beside = `${path}.${owner.id}.part`;
  yield* transactions.alone(database, context.session.lockTimeout, function* () {
    databases.beginFile(beside);
    yield* copyOut(database, path, beside, options, running);
    databases.endFile(beside);
  });
}

function* copyOut(
  database: OpenDatabase,
  path: string,
  beside: string,
  options: string[],
  { server }: Running,
): Waiting {
  const { sqlite } = database;
  try {
    const [damage] = options.includes('CHECKSUM')
      ? yield* findDamage(database.path, 'quick_check(1)', server.threads)
      : [];
    if (damage !== undefined) {
      throw new SqlError(3043, `BACKUP '${database.name}' detected an error in the database: ${damage}.`);
    }
    if (emptyLog(sqlite)) yield copyFile(database.path, beside, constants.COPYFILE_FICLONE).then(granted);
    else yield sqlite.backup(beside, { progress: () => pagesAtOnce }).then(granted);
    yield moveIntoPlace(beside, path).then(granted);
  } catch (error) {
    yield rm(beside, { force: true }).then(granted);
    throw terminated('BACKUP', cause(error, path));
  }
}

export function* restore(
  name: string,
  path: string,
  moves: { logical: string; path: string }[],
  running: Running,
): Waiting {
  const { databases } = running.server;
  if (databases.row(name)) {
    throw terminated(
      'RESTORE',
      new SqlError(
        3154,
        `The backup set holds a backup of a database other than the existing '${name}' database.`,
      ),
    );
  }
  let target: string;
  let logical: string;
  try {
    logical = logicalName(path);
    target = targetOf(name, logical, moves, databases.folder);
    databases.enter(name, target, logical, running.context.session.login);
  } catch (error) {
    throw terminated('RESTORE', cause(error, path));
  }
  try {
    yield copyFile(path, target, constants.COPYFILE_FICLONE).then(granted);
    const damage = yield* findDamage(target, 'quick_check(1)', running.server.threads);
    if (damage.length) throw malformed(path);
    databases.confirm(name);
  } catch (error) {
    databases.withdraw(name);
    throw terminated('RESTORE', cause(error, path));
  }
}

const malformed = (path: string): SqlError =>
  new SqlError(
    3241,
    `The media family on device '${path}' is incorrectly formed. SQL Server cannot process this media family.`,
  );

/** What the data of a backup file is called; a file that is no backup is refused. */
function logicalName(path: string): string {
  if (!existsSync(path)) {
    throw new SqlError(
      3201,
      `Cannot open backup device '${path}'. Operating system error 2(The system cannot find the file specified.).`,
    );
  }
  let file: Sqlite.Database | null = null;
  try {
    file = new Sqlite(path, { readonly: true, fileMustExist: true });
    return file.prepare<[], { logical: string }>('select logical from "$file"').get()!.logical;
  } catch {
    throw malformed(path);
  } finally {
    file?.close();
  }
}

function targetOf(
  name: string,
  logical: string,
  moves: { logical: string; path: string }[],
  folder: string,
): string {
  const known = [logical, `${logical}_log`].map((one) => one.toLowerCase());
  for (const move of moves) {
    if (!known.includes(move.logical.toLowerCase())) {
      throw new SqlError(
        3234,
        `Logical file '${move.logical}' is not part of database '${name}'. Use RESTORE FILELISTONLY to list the logical file names.`,
      );
    }
  }
  const move = moves.find((one) => one.logical.toLowerCase() === known[0]);
  if (move) return move.path;
  const original = join(folder, `${fileNameOf(logical)}.mdf`);
  if (existsSync(original)) {
    throw new SqlError(
      3156,
      `File '${logical}' cannot be restored to '${original}'. Use WITH MOVE to identify a valid location for the file.`,
    );
  }
  return original;
}

/** A file that needs no log beside it: so a backup can be read from a place where nothing may be written. */
const withoutLog = Uint8Array.of(1, 1);
const placeOfLogMark = 18;

async function moveIntoPlace(from: string, to: string): Promise<void> {
  const file = await open(from, 'r+');
  await file.write(withoutLog, 0, 2, placeOfLogMark);
  await file.sync();
  await file.close();
  await rename(from, to);
  makeLasting(to);
}

function cause(error: unknown, path: string): SqlError {
  if (error instanceof SqlError) return error;
  const text = error instanceof Error ? error.message : String(error);
  return new SqlError(
    3201,
    `Cannot open backup device '${path}' in folder '${dirname(path)}'. Operating system error (${text}).`,
  );
}
