/** The busiest account of a company of 50,000 invoices: a year of its sales, as whole entries, as rows, and its balance. */
import { openTestCompany } from '../../../tests/company.ts';
import { measureAsync } from '../../shared/testing/measure.ts';
import { readLedgerEntriesFromDatabase } from './read-ledger.ts';

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const { databaseName, query, close } = await openTestCompany({ large: true });
  const [account] = await query("SELECT id FROM dbo.account_cards WHERE account_number = N'41'");
  const read = (as?: 'rows' | 'balance') =>
    readLedgerEntriesFromDatabase(databaseName, {
      accountId: String(account?.id),
      fromDate: '2025-10-01',
      as,
    });
  const { rows = [] } = await read('rows');
  row(
    `Ledger of ${rows.length.toLocaleString('en')} rows, read`,
    await measureAsync(() => read('rows')),
    '500 ms',
  );
  row('… its balance alone', await measureAsync(() => read('balance')), '50 ms');
  row('… with its whole entries', await measureAsync(() => read()));
  await close();
}
