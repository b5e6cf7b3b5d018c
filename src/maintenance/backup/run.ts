/** Runs work on backups in a thread of its own: windows stay usable while millions of rows are read. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { backupJobs, type BackupJobs, type JobName } from './jobs.ts';

interface Answer<Result> {
  result?: Result;
  failure?: { message: string; number?: unknown; code?: unknown };
}

export async function runBackupJob<Name extends JobName>(
  name: Name,
  given: BackupJobs[Name]['given'],
): Promise<BackupJobs[Name]['result']> {
  const program = join(import.meta.dirname, 'backup.worker.js');
  // Only the built program has it; tests of services run from the sources.
  return existsSync(program) ? runInThread(program, name, given) : backupJobs[name](given);
}

export function runInThread<Name extends JobName>(
  program: string,
  name: Name,
  given: BackupJobs[Name]['given'],
): Promise<BackupJobs[Name]['result']> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(program, { workerData: { name, given } });
    worker.once('message', ({ result, failure }: Answer<BackupJobs[Name]['result']>) => {
      if (failure) reject(Object.assign(new Error(failure.message), failure));
      else resolve(result!);
    });
    worker.once('error', reject);
    worker.once('exit', () => reject(new Error('The work on the backup ended before it was done')));
  });
}
