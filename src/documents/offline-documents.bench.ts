/** A day without the server: each save on this desktop, and then all of them on their way. */
import { openTestCompany } from '../../tests/company.ts';
import { flushOfflineOutbox } from '../data/offline/flush.ts';
import { queueOfflineDocumentSave } from '../data/offline/optimistic-documents.ts';
import { syncSettings } from '../local/sync-settings.ts';
import { measure } from '../shared/testing/measure.ts';
import { invoiceForm, line, prepareInvoices, saveInvoiceOf } from './testing/invoices.ts';

const INVOICES = 200;

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ complete: true });
  await prepareInvoices();
  await saveInvoiceOf('purchase-invoice', { rows: [line('شاي', 100_000, 3)] });
  const rows = Array.from({ length: 10 }, () => line('شاي', 1, 5));
  const save = () => queueOfflineDocumentSave('sales-invoice', invoiceForm({ rows }));
  for (let saved = 6; saved < INVOICES; saved += 1) save();
  row(`Invoice saved without the server, behind ${INVOICES} others`, measure(save), '50 ms');

  syncSettings.CLOUD_SYNC_ENABLED = true;
  const start = performance.now();
  await flushOfflineOutbox();
  const each = (performance.now() - start) / INVOICES;
  row(`… and sent with them, each`, `${each.toFixed(0)} ms`, '150 ms');
  await company.close();
}
