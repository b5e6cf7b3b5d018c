/** What keeps the books of a company of 50,000 invoices up to date: after a payment, after a card, and over everything. */
import { openTestCompany } from '../../tests/company.ts';
import { withActiveCompanyClient } from '../data/clients.ts';
import { credit, debit, prepareEntries, saveEntry } from '../documents/testing/entries.ts';
import { measureAsync } from '../shared/testing/measure.ts';
import { bringEngineUpToDate } from './engine.ts';

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ large: true });
  prepareEntries();
  const engine = { databaseName: company.databaseName, baseCurrencyName: 'USD' };
  const seconds = async (work: () => Promise<unknown>): Promise<string> => {
    const start = performance.now();
    await work();
    return `${((performance.now() - start) / 1000).toFixed(1)} s`;
  };
  await bringEngineUpToDate(engine);
  row(
    'Engine: a look over everything, all in order',
    await seconds(() => bringEngineUpToDate(engine, { lookAtAll: true })),
    '20 s',
  );
  let customer = 1000;
  const pay = async (): Promise<void> => {
    const account = `121${(customer += 1)}`;
    await saveEntry({
      voucherType: 'receipt',
      entryDate: '2026-06-01',
      cashAccountName: '131',
      rows: [debit('131', 500), credit(account, 500)],
    });
    await bringEngineUpToDate(engine);
  };
  row('… a receipt, saved, with everything up to date', await measureAsync(pay), '1000 ms');
  await withActiveCompanyClient((client) =>
    client.query(`UPDATE account_cards SET account_name = N'زبون' WHERE account_number = N'1211001'`),
  );
  row('… after an account was renamed', await seconds(() => bringEngineUpToDate(engine)));
  await company.close();
}
