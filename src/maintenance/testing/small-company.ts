/** A company with a few documents of every kind, in its own currency and in a foreign one, and all that is in it. */
import { withCompanyClient, withCompanyTransaction } from '../../data/clients.ts';
import type { SqlRow } from '../../data/server/client.ts';
import { getCompanyPool } from '../../data/server/runtime.ts';
import { credit, debit, entryForm, prepareEntries, saveEntry } from '../../documents/testing/entries.ts';
import { line, prepareInvoices, saveInvoiceOf } from '../../documents/testing/invoices.ts';
import { moved, opened, saveOpening, saveTransfer } from '../../documents/testing/stock-documents.ts';
import { saveSqlServerDocument } from '../../data/saving/save-path.ts';
import { getLocalPrimaryDatabase } from '../../local/store.ts';
import { ensureCompleteCompanySchema } from '../../schema/complete.ts';
import { rebuildAccountingOf, type FileMaintenanceContext } from '../context.ts';

interface OpenCompany {
  databaseName: string;
  query(statement: string, values?: unknown[]): Promise<SqlRow[]>;
}

export const contextOf = ({
  databaseName,
}: OpenCompany): Required<Omit<FileMaintenanceContext, 'createCleanFile'>> => ({
  companyPool: getCompanyPool(databaseName),
  localDatabase: getLocalPrimaryDatabase(),
  ensureCompleteSchema: ensureCompleteCompanySchema,
  rebuildAccounting: rebuildAccountingOf({ databaseName, baseCurrencyName: 'USD' }),
});

const days = [
  '2026-01-01',
  '2026-02-01',
  '2026-01-15',
  '2026-03-01',
  '2026-03-05',
  '2026-04-01',
  '2026-04-02',
];
const lira = { currencyName: 'TRY', equivalentRate: '40', exchangeRate: '0.025' };
const dollars = { currencyName: 'USD', equivalentRate: '1', exchangeRate: '1' };
const carton = { unit: 'كرتونة' };

/** Every rate is that of the day's bulletin. */
export async function fillSmallCompany(company: OpenCompany): Promise<void> {
  await prepareInvoices();
  prepareEntries();
  await company.query(
    `INSERT INTO currency_rate_bulletins (currency_id, rate_date, equivalent_rate, exchange_rate)
SELECT c.id, d.value, c.rate, 1 / c.rate FROM currencies AS c CROSS JOIN OPENJSON($1) WITH (value DATE '$') AS d`,
    [JSON.stringify(days)],
  );
  const supplier = 'شركة الغذاء';
  await saveOpening({ rows: [opened('شاي', 30, 3), opened('سكر', 60, 2)] });
  const bought = {
    supplier,
    properties: ['affectsAverageCost' as const],
    invoiceDate: '2026-02-01',
    rows: [line('شاي', 2, 48, carton)],
  };
  const purchase = await saveInvoiceOf('purchase-invoice', bought);
  const discount = { account: '34', discount: 40 };
  await saveInvoiceOf('purchase-invoice', {
    ...bought,
    ...lira,
    rows: [line('سكر', 20, 100)],
    adjustmentRows: [discount],
  });
  await saveTransfer({ operationDate: '2026-01-15', rows: [moved('شاي', 1, 'كرتونة')] });
  const day = { invoiceDate: '2026-03-01' };
  const sale = await saveInvoiceOf('sales-invoice', { ...day, rows: [line('شاي', 1, 120, carton)] });
  await saveInvoiceOf('sales-invoice', { ...day, ...lira, rows: [line('سكر', 2, 1800, carton)] });
  await saveInvoiceOf('sales-invoice', { ...day, paymentType: 'نقدي', rows: [line('شاي', 5, 9)] });
  const back = { invoiceDate: '2026-03-05' };
  await saveInvoiceOf('return-sales-invoice', {
    ...back,
    sourceInvoiceId: sale.id,
    rows: [line('شاي', 1, 120, carton)],
  });
  await saveInvoiceOf('return-purchase-invoice', {
    ...back,
    supplier,
    sourceInvoiceId: purchase.id,
    rows: [line('شاي', 1, 48, carton)],
  });
  const receipt = { entryDate: '2026-04-01', voucherType: 'receipt' as const, cashAccountName: '131' };
  await saveEntry({ ...receipt, ...lira, rows: [debit('131', 2000), credit('121900', 2000)] });
  await saveEntry({ entryDate: '2026-04-02', rows: [debit('501', 70), credit('131', 70)] });
  // At a rate that was agreed on, between two currencies.
  await saveEntry({
    entryDate: '2026-04-02',
    ...{ currencyName: 'TRY', equivalentRate: '38', exchangeRate: String(1 / 38) },
    rows: [debit('132', 50, dollars), credit('131', 50 * 38)],
  });
  await saveSqlServerDocument(
    'opening-entry',
    entryForm({ entryDate: '2026-01-01', rows: [debit('131', 500), credit('211', 500)] }),
  );
  await produce(company);
  await withCompanyTransaction(company.databaseName, contextOf(company).rebuildAccounting);
}

/** Twelve pieces of sugar make a piece of tea more. */
const produce = (company: OpenCompany) =>
  company.query(`INSERT INTO manufacturing_operations
  (operation_number, operation_date, input_warehouse_id, input_warehouse_name, output_warehouse_id, output_warehouse_name)
SELECT N'MF-1', '2026-03-05', id, warehouse_name, id, warehouse_name FROM warehouses WHERE warehouse_number = N'1';
INSERT INTO manufacturing_operation_materials (operation_id, line_type, line_no, item_name, material_id, unit_name, quantity, allocation_percent)
SELECT o.id, CASE m.material_number WHEN N'M1' THEN N'output' ELSE N'input' END, 1, m.material_name, m.id, N'قطعة',
  CASE m.material_number WHEN N'M1' THEN 1 ELSE 12 END, 100
FROM manufacturing_operations AS o CROSS JOIN materials AS m;`);

// ── all that is in it ────────────────────────────────────────────────────────────────────────────────────────

export type Contents = Record<string, SqlRow[]>;

/** Counts changes, not figures. */
const ownOfCounters = /^morvane_(connector|derived)_/;

export const readContents = ({ databaseName }: OpenCompany): Promise<Contents> =>
  withCompanyClient(databaseName, async (client) => {
    const { rows } = await client.query('SELECT name FROM sys.tables ORDER BY name');
    const names = rows.map(({ name }) => String(name)).filter((name) => !ownOfCounters.test(name));
    const { recordsets } = await client.query(
      names.map((name) => `SELECT * FROM dbo.[${name}] ORDER BY 1;`).join('\n'),
    );
    return Object.fromEntries(names.map((name, index) => [name, recordsets[index]!]));
  });

const isFigure = (table: string, column: string): boolean =>
  !/^(expiry_date|confidentiality_level|fixed_weighted_average_cost|previous_year_cost)$/.test(column) &&
  !/_at$|^revision$|^(entry|invoice|source)_number$/.test(column) &&
  // Rows that are made anew get new ids.
  !(/^(accounting|inventory_cost)_/.test(table) && /^(id|posting_id)$/.test(column));

/** Without times and numbers of documents, and without what only maintenance adds. */
export const readFigures = ({ accounting_cash_invoice_groups: _added, ...contents }: Contents) =>
  Object.fromEntries(
    Object.entries(contents).map(([table, rows]) => [
      table,
      rows
        .map((row) => JSON.stringify(Object.entries(row).filter(([column]) => isFigure(table, column))))
        .sort(),
    ]),
  );
