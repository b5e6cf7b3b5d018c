/** What the window of invoices waits for, in a company of 50,000 invoices. */
import { openTestCompany } from '../../../tests/company.ts';
import { measureAsync } from '../../shared/testing/measure.ts';
import { line, saveInvoiceOf, startInvoices } from '../testing/invoices.ts';
import { readInvoices } from './read-invoices.ts';

let saved = 0;

/** Other materials each time. */
function saveSale(invoiceDate: string): Promise<unknown> {
  saved += 1;
  return saveInvoiceOf('sales-invoice', {
    supplier: '1211001 - زبون رقم 1001',
    warehouseName: 'المستودع الرئيسي',
    invoiceDate,
    properties: ['affectsCustomerPrice'],
    rows: Array.from({ length: 10 }, (_, index) => line(`مادة رقم ${saved * 20 + index + 1}`, 1, 50)),
  });
}

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ large: true });
  startInvoices();
  row('Invoice of 10 lines', await measureAsync(() => saveSale('2026-06-01')), '200 ms');
  row('… dated back by half a year', await measureAsync(() => saveSale('2025-12-01')), '300 ms');

  const read = (options: Parameters<typeof readInvoices>[2]) => () =>
    readInvoices(company.databaseName, 'sales-invoice', options);
  row('One of 40,000 sales', await measureAsync(read({ show: { position: 30_000 } })), '25 ms');
  const materials = Array.from({ length: 30 }, (_, index) => ({
    id: index + 1,
    name: `مادة رقم ${index + 1}`,
  }));
  const warehouseName = 'المستودع الرئيسي';
  row(
    'Stock of 30 materials in sales',
    await measureAsync(read({ stock: { materials, warehouseName } })),
    '50 ms',
  );
  row('Sales that hold 3 materials', await measureAsync(read({ holding: materials.slice(0, 3) })), '100 ms');
  await company.close();
}
