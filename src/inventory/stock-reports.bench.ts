/** The reports over all materials, as their windows read them: 400,000 sold lines of 5,000 materials. */
import { openTestCompany } from '../../tests/company.ts';
import { withActiveCompanyClient } from '../data/clients.ts';
import { disprovePart, finishLook, startLook } from '../data/proven-parts.ts';
import { measureAsync } from '../shared/testing/measure.ts';
import { readMaterialQuantities } from './material-quantities.ts';
import { readMovementSums } from './movement-sums.ts';
import { getInventoryProfitReport } from './profit-report.ts';

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ large: true });
  const year = { fromDate: '2026-01-01', toDate: '2026-12-31' };
  const sums = () => withActiveCompanyClient((client) => readMovementSums(client, year));
  row('Movements of 5,000 materials in a year', await measureAsync(sums), '2 s');
  const materialIds = Array.from({ length: 40 }, (_, index) => index + 1);
  const quantities = () =>
    withActiveCompanyClient((client) => readMaterialQuantities(client, { materialIds, warehouseName: '' }));
  row('Quantities of the 40 materials that a picker shows', await measureAsync(quantities), '25 ms');
  const look = await withActiveCompanyClient(async (client) => {
    const run = await startLook(client, 'costing');
    await disprovePart(client, 'costing');
    return run;
  });
  row('… while wrong costs are being mended', await measureAsync(quantities), '200 ms');
  await withActiveCompanyClient((client) => finishLook(client, 'costing', look));
  const profits = (as: 'invoices' | 'materials') => () =>
    withActiveCompanyClient((client) => getInventoryProfitReport(client, { ...year, as }));
  row('Profits of a year by invoice', await measureAsync(profits('invoices')), '2 s');
  row('… by material', await measureAsync(profits('materials')), '2 s');
  await company.close();
}
