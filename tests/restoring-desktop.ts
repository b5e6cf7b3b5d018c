/** A second desktop that restores a backup, and stops before the last step: see second-desktop.ts. */
import { SqlServerClient } from '../src/data/server/client.ts';
import { restoreEncryptedBackup } from '../src/maintenance/backup/files.ts';
import { connectSecondDesktop } from './company.ts';

await connectSecondDesktop();
const query = SqlServerClient.prototype.query;
SqlServerClient.prototype.query = function (statement, values) {
  if (!statement.includes('WITH CHECK CHECK CONSTRAINT ALL'))
    return query.call(this, statement, values) as never;
  process.send!('every row is replaced');
  return new Promise(() => undefined);
};
process.on('message', (sourcePath: string) => {
  void restoreEncryptedBackup({ databaseName: process.env.TEST_DATABASE!, sourcePath }).catch(
    (error: unknown) => process.send!(String(error)),
  );
});
process.send!('ready');
