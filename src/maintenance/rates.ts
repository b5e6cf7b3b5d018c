/** The rates of documents beside those of the currency bulletin: one can be brought in line with the other. */
import type { SqlRow, SqlServerPool } from '../data/server/client.ts';
import { writeRows, writingsOf, type Row } from '../schema/engine/differing-rows.ts';
import type { Table } from '../schema/engine/form.ts';
import {
  purchaseInvoices,
  returnPurchaseInvoices,
  returnSalesInvoices,
  salesInvoices,
} from '../schema/invoices.ts';
import { journalEntries, openingEntries } from '../schema/journal.ts';
import { buildInvoiceCurrencyLock } from '../shared/currencies/currency-rates.ts';
import { changeBooks, type RebuildAccounting } from './context.ts';

type Pool = SqlServerPool | null | undefined;

interface DatedDocuments {
  table: Table;
  day: string;
  isInvoice: boolean;
}

const documents: readonly DatedDocuments[] = [
  ...[purchaseInvoices, salesInvoices, returnPurchaseInvoices, returnSalesInvoices].map((table) => ({
    table,
    day: 'invoice_date',
    isInvoice: true,
  })),
  ...[journalEntries, openingEntries].map((table) => ({ table, day: 'entry_date', isInvoice: false })),
];

// ── documents follow the bulletin ────────────────────────────────────────────────────────────────────────────

const NOTICED = 0.000001;

const differs = (column: string): string => `ABS(d.${column} - b.${column}) > ${NOTICED.toFixed(6)}`;

/** With the pair of the newest bulletin on or before the document's day; those from before the first one stay. */
const otherRates = ({ table, day, isInvoice }: DatedDocuments): string =>
  `SELECT d.id, b.equivalent_rate, b.exchange_rate${
    isInvoice ? ', d.currency_name, d.base_currency_name, CAST(d.total_foreign AS NVARCHAR(40)) AS total' : ''
  }
FROM dbo.${table.name} AS d CROSS APPLY (
  SELECT TOP (1) r.equivalent_rate, r.exchange_rate
  FROM dbo.currency_rate_bulletins AS r INNER JOIN dbo.currencies AS c ON c.id = r.currency_id
  WHERE c.currency_name = d.currency_name AND r.rate_date <= d.${day}
  ORDER BY r.rate_date DESC, r.id DESC
) AS b
WHERE ${differs('equivalent_rate')} OR ${differs('exchange_rate')}`;

/** What an invoice is worth in the books goes with its rate. */
const withBaseTotal = (row: SqlRow): Row => ({
  ...row,
  total_base: buildInvoiceCurrencyLock({
    nativeTotal: row.total,
    currencyName: row.currency_name,
    baseCurrencyName: row.base_currency_name,
    equivalentRate: row.equivalent_rate,
    exchangeRate: row.exchange_rate,
  }).totalBase,
});

export const auditAndApplyParityRates = (pool: Pool, rebuild?: RebuildAccounting) =>
  changeBooks(pool, async (client) => {
    let updatedRowCount = 0;
    for (const kind of documents) {
      const { rows } = await client.query(otherRates(kind));
      const columns = ['equivalent_rate', 'exchange_rate', ...(kind.isInvoice ? ['total_base'] : [])];
      const changed = kind.isInvoice ? rows.map(withBaseTotal) : rows;
      const differences = { missing: [], changed, changedColumns: new Set(columns), gone: [] };
      await writeRows(client, writingsOf(kind.table, ['id'], columns, differences));
      updatedRowCount += rows.length;
    }
    return { updatedRowCount, rebuild: rebuild ? await rebuild(client) : null };
  });

// ── the bulletin follows the documents ───────────────────────────────────────────────────────────────────────

const pairs = documents
  .map(
    ({ table, day }) =>
      `SELECT currency_name, ${day} AS rate_date, equivalent_rate, exchange_rate FROM dbo.${table.name}`,
  )
  .join('\n    UNION ');

/**
 * Of several documents of a day one gives both its rates: sides of different pairs would make a rate that nobody typed. The
 * pair 1 and 1 of a foreign document only says that none was typed.
 */
const FILL_BULLETIN = `INSERT INTO dbo.currency_rate_bulletins (currency_id, rate_date, equivalent_rate, exchange_rate)
SELECT f.currency_id, f.rate_date, f.equivalent_rate, f.exchange_rate
FROM (
  SELECT c.id AS currency_id, d.rate_date, d.equivalent_rate, d.exchange_rate,
    ROW_NUMBER() OVER (PARTITION BY c.id, d.rate_date ORDER BY d.equivalent_rate DESC, d.exchange_rate DESC) AS place
  FROM (
    ${pairs}
  ) AS d INNER JOIN dbo.currencies AS c ON c.currency_name = d.currency_name
  WHERE d.rate_date IS NOT NULL AND d.equivalent_rate > 0 AND d.exchange_rate > 0
    AND (c.is_base = 1 OR d.equivalent_rate <> 1 OR d.exchange_rate <> 1)
) AS f
WHERE f.place = 1 AND NOT EXISTS (
  SELECT 1 FROM dbo.currency_rate_bulletins AS b WHERE b.currency_id = f.currency_id AND b.rate_date = f.rate_date
)`;

export const rebuildCurrencyBulletin = (pool: Pool): Promise<{ insertedRowCount: number }> =>
  changeBooks(pool, async (client) => ({ insertedRowCount: (await client.query(FILL_BULLETIN)).rowCount }));
