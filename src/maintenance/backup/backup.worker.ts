/** The process in which one piece of work on backups runs. */
import { backupJobs, type BackupJobs, type JobName } from './jobs.ts';

export interface Order {
  name: JobName;
  given: BackupJobs[JobName]['given'];
}

// Without the program nobody waits for the backup, and what is unfinished is cleared away later.
process.once('disconnect', () => process.exit());

process.once('message', ({ name, given }: Order) => {
  const answer = (message: object) => process.send?.(message, () => process.disconnect());
  backupJobs[name](given as never).then(
    (result) => answer({ result }),
    ({ message, number, code }: Error & { number?: unknown; code?: unknown }) =>
      answer({ failure: { message, number, code } }),
  );
});
