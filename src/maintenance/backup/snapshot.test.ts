/** Backups of a server that lets others save meanwhile: a local one with its reading threads, as it runs for users. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { sharedTestServer } from '../../../platform/sqlserver/testing.ts';
import { buildPrograms } from '../../../platform/sqlserver/tests/process.ts';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { withCompanyTransaction } from '../../data/clients.ts';
import { createEncryptedBackup, restoreEncryptedBackup } from './files.ts';

/**
 * Drives the backup against a real company database. One backup is taken in the middle of a save
 * that has written its entry but not yet its line, then three more while a loop keeps saving, and
 * the last is restored and counted. A save writes one row to each of the two tables, so equal
 * counts mean that no save was cut in half. Each backup goes to the same path, so the restore
 * reads the latest.
 */
let company: TestCompany;
const folder = mkdtempSync(join(tmpdir(), 'backup-'));
const targetPath = join(folder, 'company.morvane-backup');

beforeAll(async () => {
  await sharedTestServer({ program: join(await buildPrograms(), 'long-reads.worker.js'), longestHere: 5000 });
  company = await openTestCompany({ complete: true });
});
afterAll(async () => {
  await company.close();
  rmSync(folder, { recursive: true, force: true });
});

async function countBackedUp(): Promise<Record<string, number>> {
  const { databaseName } = company;
  const { manifest } = await createEncryptedBackup({ databaseName, targetPath, appVersion: '1' });
  return Object.fromEntries(manifest.tableCounts.map(({ name, count }) => [name, count]));
}

/**
 * The step given as beforeLines runs inside the open transaction, between the entry and its line.
 * MAX(id) finds the entry just inserted only because the test runs one save at a time.
 */
const saveEntry = (number: string, beforeLines = async () => {}): Promise<void> =>
  withCompanyTransaction(company.databaseName, async (client) => {
    await client.query("INSERT INTO journal_entries (entry_number, entry_date) VALUES ($1, '2026-01-02')", [
      number,
    ]);
    await beforeLines();
    await client.query(
      'INSERT INTO journal_entry_lines (entry_id, line_no) SELECT MAX(id), 1 FROM journal_entries',
    );
  });

test('a backup waits for no save, and holds no half of one', async () => {
  await saveEntry('JV-1');
  let found: Record<string, number> = {};
  // This save waits for the backup, so a backup that waited for the save would never end.
  await saveEntry('JV-2', async () => void (found = await countBackedUp()));
  expect(found).toMatchObject({ journal_entries: 1, journal_entry_lines: 1 });

  let isRunning = true;
  let saved = 2;
  const saving = (async () => {
    while (isRunning) await saveEntry(`JV-${(saved += 1)}`);
  })();
  for (let time = 0; time < 3; time += 1) {
    const before = saved;
    found = await countBackedUp();
    expect(found.journal_entry_lines).toBe(found.journal_entries);
    // The number goes up before its save begins, so a higher one means that the save before it was
    // completed meanwhile.
    expect(saved).toBeGreaterThan(before);
  }
  isRunning = false;
  await saving;

  await restoreEncryptedBackup({ databaseName: company.databaseName, sourcePath: targetPath });
  const [row] = await company.query('SELECT COUNT(*) AS count FROM journal_entries');
  expect(row?.count).toBe(found.journal_entries);
});
