/** For tests: a user-data folder of their own, with a protection that shows at a glance. */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setLocalPlace, type LocalPlace } from './protected-storage.ts';
import { closeLocalPrimaryDatabase } from './store.ts';

export function useTemporaryLocalPlace(given: Partial<LocalPlace> = {}) {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'morvane-local-'));
  const protection = { available: true };
  const place: LocalPlace = {
    userDataFolder,
    protectedStorage: {
      isAvailable: () => protection.available,
      protect: (text) => Buffer.from(`locked:${text}`),
      unprotect: (bytes) => {
        const text = bytes.toString();
        if (!text.startsWith('locked:')) throw new Error('Not protected here');
        return text.slice('locked:'.length);
      },
      openTogether: () => undefined,
    },
    getRuntimeUrl: () => 'mssql://localhost/MorConfig?server=SOMEWHERE',
    now: () => new Date(),
    ...given,
  };
  setLocalPlace(place);
  const path = (name: string) => join(userDataFolder, name);
  return {
    ...place,
    protection,
    path,
    exists: (name: string) => existsSync(path(name)),
    read: (name: string) => readFileSync(path(name), 'utf8'),
    write: (name: string, content: unknown) =>
      writeFileSync(path(name), typeof content === 'string' ? content : JSON.stringify(content)),
    remove: () => {
      closeLocalPrimaryDatabase();
      setLocalPlace(null);
      rmSync(userDataFolder, { recursive: true, force: true });
    },
  };
}
