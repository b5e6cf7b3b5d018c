/** Secrets that an earlier release has left to Windows itself, with a stand-in for Windows. */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createProtectedStorage } from '../../platform/secrets/index.ts';
import type { SystemProtection } from '../../platform/secrets/system.ts';
import {
  readStoredSqlConnectionPassword,
  writeStoredSqlConnectionPassword,
} from '../data/server/settings.ts';
import { readOfflineOutbox } from '../local/outbox.ts';
import { getLocalPlace, setLocalPlace } from '../local/protected-storage.ts';
import { closeLocalPrimaryDatabase, getLocalPrimaryDatabase } from '../local/store.ts';
import { getLocalStatePath, readLocalState } from '../local/state-file.ts';
import { useTemporaryLocalPlace } from '../local/testing.ts';
import { getBackupEncryptionPassword, getBackupKeyPath } from './safety-backups.ts';

/** As Windows begins whatever it protects. */
const HEAD = Buffer.from('01000000d08c9ddf0115d1118c7a00c04fc297eb', 'hex');
const flip = (bytes: Buffer) => Buffer.from(bytes.map((byte) => byte ^ 0xff));
const byWindows = (text: string, user = 'me') => Buffer.concat([HEAD, flip(Buffer.from(`${user}:${text}`))]);

let asked = 0;
let isBusy = false;
const system: SystemProtection = {
  protect: flip,
  unprotect: flip,
  unprotectAll(values) {
    asked += 1;
    if (isBusy) throw new Error('ETIMEDOUT');
    return values.map((bytes) => {
      const text = flip(bytes.subarray(HEAD.length)).toString();
      return text.startsWith('me:') ? Buffer.from(text.slice(3)) : null;
    });
  },
};

let keys: string;
let place: ReturnType<typeof useTemporaryLocalPlace>;
beforeEach(() => {
  keys = mkdtempSync(join(tmpdir(), 'secrets-'));
  asked = 0;
  isBusy = false;
  place = useTemporaryLocalPlace({ protectedStorage: createProtectedStorage(keys, system) });
});
afterEach(() => {
  place.remove();
  rmSync(keys, { recursive: true });
});

const stored = (value: unknown, user?: string) =>
  `morvane-dpapi-v1:${byWindows(JSON.stringify(value), user).toString('base64')}`;

/** As if the program had been closed and started again. */
function startAgain(): void {
  closeLocalPrimaryDatabase();
  asked = 0;
  setLocalPlace({ ...place, protectedStorage: createProtectedStorage(keys, system) });
}

test('saves that wait in the store are opened together, once Windows answers; those of another user stay', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  getLocalPrimaryDatabase();
  closeLocalPrimaryDatabase();
  const old = new Database(
    place.path(readdirSync(place.userDataFolder).find((name) => name.endsWith('.sqlite'))!),
  );
  const insert = old.prepare(`INSERT INTO local_sync_operations
    (id, database_name, document_type, local_id, created_at, operation_json) VALUES (?, 'MorDb001', 'currency', '1', '', ?)`);
  for (const id of ['a', 'b']) insert.run(id, stored({ id, kind: 'delete' }));
  insert.run('c', stored({ id: 'c' }, 'somebody'));
  old.close();

  const ids = () => readOfflineOutbox().operations.map(({ id }) => id);
  isBusy = true;
  startAgain();
  expect([ids(), ids(), asked]).toEqual([[], [], 1]);
  isBusy = false;
  startAgain();
  expect([ids(), ids(), asked]).toEqual([['a', 'b'], ['a', 'b'], 1]);
  const left = getLocalPrimaryDatabase()
    .prepare(`SELECT id FROM local_sync_operations WHERE operation_json LIKE '%:AQAAANCMnd8B%'`)
    .pluck();
  expect(left.all()).toEqual(['c']);
});

test('passwords and who may sign in are known', () => {
  const { userDataFolder, protectedStorage } = place;
  writeFileSync(join(userDataFolder, 'sqlserver-connection-password.bin'), byWindows('p@ss'));
  expect(readStoredSqlConnectionPassword(userDataFolder, protectedStorage)).toBe('p@ss');
  writeStoredSqlConnectionPassword(userDataFolder, protectedStorage, 'p@ss');
  startAgain();
  const next = getLocalPlace().protectedStorage;
  expect([readStoredSqlConnectionPassword(userDataFolder, next), asked]).toEqual(['p@ss', 0]);

  writeFileSync(getLocalStatePath(), stored({ offlineLogins: { 'MorDb001::admin': {} } }));
  expect(readLocalState()).toEqual({ offlineLogins: { 'MorDb001::admin': {} } });
});

test('older backups open with the key of that time', () => {
  const key = 'k'.repeat(43);
  writeFileSync(getBackupKeyPath(), byWindows(key).toString('base64'));
  expect(getBackupEncryptionPassword()).toBe(key);
});
