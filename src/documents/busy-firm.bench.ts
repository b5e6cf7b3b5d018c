/** A company of 50,000 invoices while ten people work, and for a desktop that is far from its server. */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { sharedTestServer } from '../../platform/sqlserver/testing.ts';
import { connectToTestServer, openTestCompany, type TestCompany } from '../../tests/company.ts';
import { openSlowLine } from '../../tests/slow-line.ts';
import { bringEngineUpToDate } from '../accounting/engine.ts';
import { readProvenReport, refreshActiveAccountingEngine } from '../accounting/refresh.ts';
import { saveCompanySetting } from '../settings/company-settings.ts';
import { measureAsync } from '../shared/testing/measure.ts';
import { readLedgerEntriesFromDatabase } from './journal/read-ledger.ts';
import { credit, debit, saveEntry } from './testing/entries.ts';
import { line, saveInvoiceOf, startInvoices } from './testing/invoices.ts';

const CLERKS = 10;
let saved = 0;

function sell(): Promise<unknown> {
  saved += 1;
  const item = (number: number) => line(`مادة رقم ${number}`, 1, 50, { materialId: number });
  return saveInvoiceOf('sales-invoice', {
    supplier: `${1211001 + (saved % 900)} - زبون رقم ${1001 + (saved % 900)}`,
    warehouseName: 'المستودع الرئيسي',
    invoiceDate: '2026-06-01',
    rows: [1, 2, 3].map((place) => item(((saved * 20) % 4000) + place)),
  });
}

const receive = (): Promise<unknown> =>
  saveEntry({
    voucherType: 'receipt',
    entryDate: '2026-06-01',
    cashAccountName: '131',
    rows: [debit('131', 500), credit(`121${1001 + ((saved += 1) % 900)}`, 500)],
  });

type Row = (name: string, value: string, budget?: string) => void;

async function measureFromAfar({ server }: TestCompany, row: Row): Promise<void> {
  const slow = await openSlowLine(server.port, 10);
  await connectToTestServer(slow.port, { force: true });
  row('A sale over 10 ms each way', await measureAsync(sell), '400 ms');
  row('… a receipt', await measureAsync(receive), '400 ms');
  await connectToTestServer(server.port, { force: true });
  slow.close();
}

async function measureAmongClerks({ databaseName, query }: TestCompany, row: Row): Promise<void> {
  const [customer] = await query("SELECT id FROM dbo.account_cards WHERE account_number = N'1211001'");
  let isOver = false;
  const work = async (): Promise<void> => {
    while (!isOver) {
      await sell();
      await pause(3000);
    }
  };
  const clerks = Array.from({ length: CLERKS }, work);
  const afterChange = async (read: () => Promise<unknown>): Promise<unknown> => {
    await saveCompanySetting('cash_account', { accountNumber: '131', changed: (saved += 1) });
    return read();
  };
  const readLedger = (): Promise<unknown> =>
    readLedgerEntriesFromDatabase(
      databaseName,
      { accountId: String(customer!.id), accountNumber: '1211001', as: 'rows' },
      readProvenReport,
    );
  row(
    'A ledger while ten clerks work and the cash account has changed',
    await measureAsync(() => afterChange(readLedger)),
    '1000 ms',
  );
  row('… a sale', await measureAsync(() => afterChange(sell)), '500 ms');
  isOver = true;
  await Promise.all(clerks);
}

/** Long reads have threads of their own, as in the program. */
const readingThread = join(import.meta.dirname, '../../build/long-reads.worker.js');

export default async function bench(row: Row): Promise<void> {
  await sharedTestServer({ program: readingThread, longestHere: 5000 });
  const company = await openTestCompany({ large: true });
  startInvoices();
  await bringEngineUpToDate({ databaseName: company.databaseName, baseCurrencyName: 'USD' });
  await measureFromAfar(company, row);
  await measureAmongClerks(company, row);
  const start = performance.now();
  await refreshActiveAccountingEngine();
  row('"تحديث" of the final accounts', `${((performance.now() - start) / 1000).toFixed(1)} s`, '10 s');
  await company.close();
}
