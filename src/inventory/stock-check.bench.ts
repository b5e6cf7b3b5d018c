/** What every stock document waits for, in a company of 50,000 invoices: its costs and the check of its stock. */
import { openTestCompany } from '../../tests/company.ts';
import { withActiveCompanyClient } from '../data/clients.ts';
import { measureAsync } from '../shared/testing/measure.ts';
import { rebuildInventoryCosting } from './costing.ts';
import { startStockChecks } from './stock-check.ts';
import { registerStockServices, saveStockDocument } from './testing/stock-services.ts';

let sales = 0;

/** Other materials each time. */
function saveSale(day: string): Promise<unknown> {
  sales += 1;
  return saveStockDocument('sales-invoice', {
    header: { invoice_date: day, warehouse_id: 1 },
    lines: Array.from({ length: 10 }, (_, index) => ({
      material_id: sales * 20 + index + 1,
      item_name: 'مادة',
      unit_name: 'قطعة',
      quantity: 1,
      stock_quantity: 1,
      price: 5,
    })),
  });
}

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ large: true });
  registerStockServices();
  startStockChecks();
  row(
    'Stock document of 10 lines, costed and checked',
    await measureAsync(() => saveSale('2026-06-01')),
    '100 ms',
  );
  row('… dated back by half a year', await measureAsync(() => saveSale('2025-12-01')), '200 ms');
  const start = performance.now();
  await withActiveCompanyClient((client) => rebuildInventoryCosting(client, { baseCurrencyName: 'USD' }));
  row('Costing of the whole company', `${((performance.now() - start) / 1000).toFixed(1)} s`, '25 s');
  await company.close();
}
