/** The journal of a company of 50,000 invoices and 15,000 vouchers: one entry of it, and saves. */
import { openTestCompany } from '../../../tests/company.ts';
import { measureAsync } from '../../shared/testing/measure.ts';
import { credit, debit, prepareEntries, saveEntry } from '../testing/entries.ts';
import { getJournalEntry, readJournal } from './read-entries.ts';

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ large: true });
  prepareEntries();
  const show = (position: number) => () => readJournal(company.databaseName, { show: { position } });
  row('One entry of a journal of 65,000, by its place', await measureAsync(show(60_000)), '50 ms');
  const entryId = 'auto:sales_invoice:30000';
  row(
    '… by its id, alone',
    await measureAsync(() => getJournalEntry(company.databaseName, { entryId })),
    '20 ms',
  );
  const sums = () => readJournal(company.databaseName, { as: 'sums', toDate: '2026-12-31' });
  row('Sums of all accounts', await measureAsync(sums), '500 ms');
  row('Journal entry of 2 lines, saved', await measureAsync(() => saveEntry()), '60 ms');
  const rows = [debit('131', 998), ...Array.from({ length: 998 }, () => credit('121001', 1))];
  row('… of 999 lines', await measureAsync(() => saveEntry({ rows })), '200 ms');
  await company.close();
}
