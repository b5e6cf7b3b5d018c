/** A second desktop that changes to a new year, and stops before the last COMMIT: see second-desktop.ts. */
import { executeBalanceRollover } from '../src/company/rollover/run.ts';
import type { BalanceRolloverOptions } from '../src/contract/balance-rollover.ts';
import { SqlServerClient } from '../src/data/server/client.ts';
import { session } from '../src/data/session.ts';
import { connectSecondDesktop } from './company.ts';

await connectSecondDesktop();
const company = { name: '', file: '', database: process.env.TEST_DATABASE!, provider: '' };
Object.assign(session, { activeDatabase: company, activeUserName: 'admin' });
const query = SqlServerClient.prototype.query;
SqlServerClient.prototype.query = async function (statement, values) {
  const answer = await query.call(this, statement, values);
  if (!statement.includes('.dbo.morvane_companies (')) return answer as never;
  process.send!('the new file is listed');
  return new Promise(() => undefined);
};
process.on('message', (options: BalanceRolloverOptions) => {
  void executeBalanceRollover(company, options).catch((error: unknown) => process.send!(String(error)));
});
process.send!('ready');
