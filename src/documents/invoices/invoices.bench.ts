/** What the window of invoices waits for, in a company of 50,000 invoices. */
import { openTestCompany } from '../../../tests/company.ts';
import { measureAsync } from '../../shared/testing/measure.ts';
import { line, prepareInvoices, saveInvoiceOf, startInvoices } from '../testing/invoices.ts';
import { readInvoices } from './read-invoices.ts';

const WAREHOUSE = 'المستودع الرئيسي';
let saved = 0;

const saleLine = (materialId: number) => line(`مادة رقم ${materialId}`, 1, 50, { materialId });

/** Other materials each time. */
function saveSale(
  invoiceDate: string,
  supplier = '1211001 - زبون رقم 1001',
  warehouseName = WAREHOUSE,
): Promise<unknown> {
  saved += 1;
  return saveInvoiceOf('sales-invoice', {
    supplier,
    warehouseName,
    invoiceDate,
    properties: ['affectsCustomerPrice'],
    rows: Array.from({ length: 10 }, (_, index) => saleLine(saved * 20 + index + 1)),
  });
}

/** With as many materials as the sales of one measurement need. */
async function measureInNewCompany(): Promise<string> {
  const company = await openTestCompany({ complete: true });
  await prepareInvoices();
  const ids = Array.from({ length: 200 }, (_, index) => index + 3);
  const names = ids.map((id) => `(N'${id}', N'مادة رقم ${id}', N'قطعة')`);
  await company.query(
    `INSERT INTO dbo.materials (material_number, material_name, unit_name) VALUES ${names.join(', ')}`,
  );
  await saveInvoiceOf('purchase-invoice', { rows: ids.map(saleLine) });
  const time = await measureAsync(() => saveSale('2026-06-01', 'سامر', 'الرئيسي'));
  await company.close();
  saved = 0;
  return time;
}

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const inNewCompany = await measureInNewCompany();
  const company = await openTestCompany({ large: true });
  startInvoices();
  const time = await measureAsync(() => saveSale('2026-06-01'));
  const ratio = (parseFloat(time) / parseFloat(inNewCompany)).toFixed(1);
  row('Invoice of 10 lines', `${time}, ${ratio} × that in a new company`, '200 ms, 2 ×');
  row('… dated back by half a year', await measureAsync(() => saveSale('2025-12-01')), '300 ms');

  const read = (options: Parameters<typeof readInvoices>[2]) => () =>
    readInvoices(company.databaseName, 'sales-invoice', options);
  row('One of 40,000 sales', await measureAsync(read({ show: { position: 30_000 } })), '25 ms');
  await company.close();
}
