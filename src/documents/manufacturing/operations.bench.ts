/** Manufacturing in a company of 50,000 invoices and 5,000 operations. */
import { openTestCompany } from '../../../tests/company.ts';
import { withActiveCompanyClient, withCompanyTransaction } from '../../data/clients.ts';
import { measureAsync } from '../../shared/testing/measure.ts';
import { startInvoices } from '../testing/invoices.ts';
import { saveOperation, worked } from '../testing/manufacturing.ts';
import { readManufacturingMovements } from './movements.ts';
import { findWrongOperations, refreshManufacturingCosts } from './operation-costs.ts';
import { readManufacturingOperationsFromDatabase } from './operations.ts';

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ large: true });
  const { databaseName } = company;
  startInvoices();

  const list = () => readManufacturingOperationsFromDatabase(databaseName);
  row('List of 5,000 operations', await measureAsync(list), '1000 ms');
  const period = { fromDate: '2025-01-01', toDate: '2026-12-31' };
  const movements = () => readManufacturingMovements(databaseName, period);
  row('… as a list of movements', await measureAsync(movements), '500 ms');
  const show = { position: 2500 };
  const one = () => readManufacturingOperationsFromDatabase(databaseName, { show });
  row('… one of them', await measureAsync(one), '50 ms');
  const refresh = () =>
    withCompanyTransaction(databaseName, (client) => refreshManufacturingCosts(client, databaseName, {}));
  row('Costs of 5,000 operations found in order', await measureAsync(refresh), '2000 ms');
  row('… by a look', await measureAsync(() => withActiveCompanyClient(findWrongOperations)), '2000 ms');

  let product = 0;
  const save = (operationDate: string) => () => {
    const material = (product += 1) * 3;
    return saveOperation({
      operationDate,
      outputWarehouseName: 'المستودع الرئيسي',
      inputWarehouseName: 'المستودع الرئيسي',
      consumedItems: [material - 2, material - 1, material].map((n) => worked(`خامة رقم ${n}`, 3, '', 'كغ')),
      producedItems: [worked(`منتج رقم ${product}`, 10)],
      extraCosts: [{ account: '501', amount: 7 }],
    });
  };
  row('Saved operation', await measureAsync(save('2026-06-01')), '200 ms');
  row('… dated back by half a year', await measureAsync(save('2025-12-01')), '500 ms');
  await company.close();
}
