/**
 * Runs work on backups in a process of its own: windows stay usable while millions of rows are read. A thread would not do,
 * since the ODBC driver can be loaded only once into a process: the end of a second one takes the whole program with it.
 */
import { fork } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Order } from './backup.worker.ts';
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
  return existsSync(program) ? runBeside(program, name, given) : backupJobs[name](given);
}

export function runBeside<Name extends JobName>(
  program: string,
  name: Name,
  given: BackupJobs[Name]['given'],
): Promise<BackupJobs[Name]['result']> {
  return new Promise((resolve, reject) => {
    const child = fork(program, { serialization: 'advanced' });
    child.once('message', (answer) => {
      const { result, failure } = answer as Answer<BackupJobs[Name]['result']>;
      if (failure) reject(Object.assign(new Error(failure.message), failure));
      else resolve(result!);
    });
    child.once('error', reject);
    child.once('exit', () => reject(new Error('The work on the backup ended before it was done')));
    // Passwords travel here, where no other user of the computer can read them.
    child.send({ name, given } satisfies Order, (error) => error && reject(error));
  });
}
