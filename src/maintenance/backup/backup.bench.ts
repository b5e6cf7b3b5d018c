/** A firm's whole books, backed up and restored, and a save meanwhile. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openTestCompany } from '../../../tests/company.ts';
import { createEncryptedBackup, restoreEncryptedBackup } from './files.ts';

const seconds = (milliseconds: number): string => `${(milliseconds / 1000).toFixed(1)} s`;

async function timed<Result>(work: () => Promise<Result>): Promise<{ result: Result; time: number }> {
  const start = performance.now();
  const result = await work();
  return { result, time: performance.now() - start };
}

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'backup-bench-'));
  const path = join(folder, 'large.morvane-backup');
  const company = await openTestCompany({ large: true });
  const { databaseName } = company;
  try {
    let isRunning = true;
    let longest = 0;
    const saving = (async () => {
      while (isRunning) {
        const { time } = await timed(() => company.query('UPDATE warehouses SET keeper_name = keeper_name'));
        longest = Math.max(longest, time);
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
    })();
    const { result, time } = await timed(() =>
      createEncryptedBackup({ databaseName, targetPath: path, appVersion: '1' }),
    );
    isRunning = false;
    await saving;
    const rows = result.manifest.tableCounts.reduce((sum, { count }) => sum + count, 0);
    row(`Backup of ${rows.toLocaleString('en')} rows`, seconds(time), '22 s');
    row('Longest wait of a save meanwhile', `${Math.round(longest)} ms`, '200 ms');
    const restored = await timed(() => restoreEncryptedBackup({ databaseName, sourcePath: path }));
    row('Restore of these rows', seconds(restored.time), '95 s');
  } finally {
    await company.close();
    rmSync(folder, { recursive: true, force: true });
  }
}
