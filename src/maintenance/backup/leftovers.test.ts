import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { removeUnfinishedBackups } from './leftovers.ts';
import { atomicWriteFile } from './storage.ts';

const NOBODY = 2 ** 30;

test('files of killed backups go, and no other: here at once, where others write once they are old', () => {
  const folder = mkdtempSync(join(tmpdir(), 'leftovers-'));
  let running = '';
  atomicWriteFile(join(folder, 'books.morvane-backup'), () => {
    running = readdirSync(folder)[0]!;
    const killed = running.replace(String(process.pid), String(NOBODY));
    const old = killed.replace('books', 'old');
    for (const name of [killed, old, '.notes.tmp']) writeFileSync(join(folder, name), '');
    utimesSync(join(folder, old), 0, 0);

    removeUnfinishedBackups(folder, { isShared: true });
    expect(readdirSync(folder).sort()).toEqual([running, killed, '.notes.tmp'].sort());
    removeUnfinishedBackups(folder, { isShared: false });
    expect(readdirSync(folder).sort()).toEqual([running, '.notes.tmp'].sort());
  });
  expect(readdirSync(folder).sort()).toEqual(['.notes.tmp', 'books.morvane-backup']);
  rmSync(folder, { recursive: true });
});
