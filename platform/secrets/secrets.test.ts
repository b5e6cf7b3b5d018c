import { chmodSync, mkdtempSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createProtectedStorage } from './index.ts';
import type { SystemProtection } from './system.ts';

let folder: string;
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'secrets-'))));
afterEach(() => rmSync(folder, { recursive: true }));

const keyFile = () => join(folder, 'secrets.key');

test('a later start opens what an earlier one protected, and nobody else does', () => {
  const first = createProtectedStorage(folder);
  expect(first.isAvailable()).toBe(true);
  const bytes = first.protect('كلمة السر');
  expect(bytes.toString('utf8')).not.toContain('السر');
  expect(first.protect('كلمة السر')).not.toEqual(bytes);
  expect(createProtectedStorage(folder).unprotect(bytes)).toBe('كلمة السر');
  expect(() => createProtectedStorage(join(folder, 'other')).unprotect(bytes)).toThrow();

  const changed = Buffer.from(bytes);
  changed[changed.length - 1]! ^= 1;
  expect(() => first.unprotect(changed)).toThrow();
  expect(() => first.unprotect(Buffer.from('plain text that was never protected'))).toThrow();
});

test.skipIf(process.platform === 'win32')('only the user can read the key, even after it was copied', () => {
  createProtectedStorage(folder).protect('');
  expect(statSync(keyFile()).mode & 0o777).toBe(0o600);
  chmodSync(keyFile(), 0o644);
  createProtectedStorage(folder).protect('');
  expect(statSync(keyFile()).mode & 0o777).toBe(0o600);
  expect(readdirSync(folder)).toEqual(['secrets.key']);
});

test('a damaged key is kept aside, and secrets are protected with a new one', () => {
  writeFileSync(keyFile(), 'short');
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const bytes = createProtectedStorage(folder).protect('text');
  expect(createProtectedStorage(folder).unprotect(bytes)).toBe('text');
  const kept = readdirSync(folder).filter((name) => name.startsWith('secrets.key.damaged-'));
  expect(kept.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual(['short']);
});

test('where the system protects, the key never stands in the file, and its refusal counts', () => {
  const flip = (bytes: Buffer) => Buffer.from(bytes.map((byte) => byte ^ 0xff));
  let asked = 0;
  const system: SystemProtection = {
    protect: flip,
    unprotect: (bytes) => {
      asked += 1;
      return flip(bytes);
    },
    unprotectAll: (values) => values.map(flip),
  };
  const storage = createProtectedStorage(folder, system);
  const bytes = storage.protect('text');
  for (let time = 0; time < 100; time += 1) expect(storage.unprotect(bytes)).toBe('text');
  expect(asked).toBe(1);
  expect(() => createProtectedStorage(folder).unprotect(bytes)).toThrow();

  const refusing: SystemProtection = {
    ...system,
    unprotect: () => {
      throw new Error('another user');
    },
  };
  expect(createProtectedStorage(folder, refusing).isAvailable()).toBe(false);
});
