/** The thread in which one piece of work on backups runs. */
import { parentPort, workerData } from 'node:worker_threads';
import { backupJobs, type BackupJobs, type JobName } from './jobs.ts';

const { name, given } = workerData as { name: JobName; given: BackupJobs[JobName]['given'] };

try {
  parentPort?.postMessage({ result: await backupJobs[name](given as never) });
} catch (error) {
  const { message, number, code } = error as Error & { number?: unknown; code?: unknown };
  parentPort?.postMessage({ failure: { message, number, code } });
}
