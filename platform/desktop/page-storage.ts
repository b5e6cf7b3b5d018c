/** What the pages keep from one start to the next, in a file of the user's folder. */

import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

export function createPageStorage(file: string) {
  const list = new Map<string, string>(Object.entries(read(file) ?? {}));
  /** Since it was written: the program may run twice, and keep what it has changed in both. */
  const changes = new Map<string, string | null>();
  let isDue = false;
  function write(triesLeft = 20) {
    isDue = false;
    try {
      const kept = new Map(Object.entries(read(file) ?? Object.fromEntries(list)));
      for (const [key, value] of changes) {
        if (value == null) kept.delete(key);
        else kept.set(key, value);
      }
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(`${file}.${process.pid}`, JSON.stringify(Object.fromEntries(kept)), { mode: 0o600 });
      renameSync(`${file}.${process.pid}`, file);
      changes.clear();
    } catch (error) {
      // Windows moves no file that is open, and virus scanners open new files for a moment.
      if (triesLeft > 0) setTimeout(write, 50, triesLeft - 1);
      else console.error('The settings of the pages could not be written', error);
    }
  }
  return {
    all: () => Object.fromEntries(list),
    /** Without a key everything goes, without a value the key goes. */
    change(key: string | null, value: string | null) {
      for (const changed of key == null ? [...list.keys()] : [key]) changes.set(changed, value);
      if (key == null) list.clear();
      else if (value == null) list.delete(key);
      else list.set(key, value);
      if (isDue) return;
      isDue = true;
      setImmediate(write);
    },
  };
}

/** Null: it isn't there, or can't be read for now. */
function read(file: string): Record<string, string> | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Record<string, string> | null;
  } catch {
    return null;
  }
}
