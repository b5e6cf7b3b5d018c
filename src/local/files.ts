/** Small files that are read whole and must never be found half written. */
import { linkSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** Beside the old file and then in its place, so that a crash leaves one of the two. Readable by its owner alone. */
export function replaceFile(path: string, content: string | Uint8Array): void {
  moveFile(writeDraft(path, content), path);
}

/** Of several programs that make the file at the same moment the first one's stays, so read it afterwards. */
export function makeFileOnce(path: string, content: string | Uint8Array): void {
  const draft = writeDraft(path, content);
  try {
    linkSync(draft, path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  } finally {
    removeFile(draft);
  }
}

/** Each program writes its own. */
function writeDraft(path: string, content: string | Uint8Array): string {
  const draft = `${path}.${process.pid}.new`;
  mkdirSync(dirname(path), { recursive: true });
  try {
    writeFileSync(draft, content, { mode: 0o600, flush: true });
  } catch (error) {
    // A full disk has taken the name, and nothing more.
    removeFile(draft);
    throw error;
  }
  return draft;
}

/** Windows moves no file that is open, and virus scanners open new files for a moment. */
const tries = process.platform === 'win32' ? 50 : 1;
const timeBetweenTries = 20;

/** Puts a file in the place of the one that stands there. */
export function moveFile(from: string, to: string): void {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return renameSync(from, to);
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      if (attempt === tries || !['EPERM', 'EACCES', 'EBUSY'].includes(code)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, timeBetweenTries);
    }
  }
}

/** Node.js tries again by itself, though only where whole folders may go. */
export const removeFile = (path: string): void =>
  rmSync(path, { force: true, recursive: true, maxRetries: 10 });
