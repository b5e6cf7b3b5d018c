/** Transfers and opening stock in a company of 50,000 invoices. */
import { openTestCompany } from '../../../tests/company.ts';
import { measureAsync } from '../../shared/testing/measure.ts';
import { startInvoices } from '../testing/invoices.ts';
import { moved, opened, saveOpening, saveTransfer } from '../testing/stock-documents.ts';
import { readBeginningInventoryFromDatabase } from './beginning-inventory.ts';

const MOST_LINES = 900;

export default async function bench(
  row: (name: string, value: string, budget?: string) => void,
): Promise<void> {
  const company = await openTestCompany({ large: true });
  startInvoices();
  const item = (index: number) => `مادة رقم ${index + 1}`;
  const warehouseName = 'المستودع الرئيسي';

  let transfers = 0;
  const transfer = (operationDate: string) => () => {
    transfers += 1;
    const rows = Array.from({ length: 10 }, (_, index) => moved(item(transfers * 20 + index), 1));
    return saveTransfer({
      operationDate,
      fromWarehouseName: warehouseName,
      toWarehouseName: 'مستودع المعرض',
      rows,
    });
  };
  row('Transfer of 10 lines', await measureAsync(transfer('2026-06-01')), '150 ms');
  row('… dated back by half a year', await measureAsync(transfer('2025-12-01')), '250 ms');

  const rows = Array.from({ length: MOST_LINES }, (_, index) => opened(item(index), 10, 3));
  const entry = { warehouseName, entryDate: '2026-06-01', rows };
  const { id } = await saveOpening(entry);
  row('Opening entry of 900 lines', await measureAsync(() => saveOpening(entry)), '1000 ms');
  row('… changed', await measureAsync(() => saveOpening({ ...entry, id })), '1000 ms');
  const show = { id: String(id) };
  const read = () => readBeginningInventoryFromDatabase(company.databaseName, { show });
  row('… read', await measureAsync(read), '100 ms');
  await company.close();
}
