/** What was paid of every invoice, today or as of a day, for the control centre and the final accounts. */
import type {
  InvoiceBalanceRow,
  InvoiceSettlementRow,
  InvoiceSettlementsReport,
  InvoiceSettlementStatus,
  SettlementFilters,
  SettlementSummary,
} from '../../contract/engine-reports.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { toIsoDate } from '../../shared/dates.ts';
import { storedNumber, wholeNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';
import { deriveInvoiceBalancesAsOf, summarizeSettlements } from './allocate-payments.ts';
import { balanceColumns, settlementColumns } from './stored-settlements.ts';

type ReadingClient = Pick<SqlServerClient, 'query'>;

const BALANCES = `SELECT ${balanceColumns.join(', ')} FROM dbo.accounting_invoice_balances`;
const IN_ORDER = 'ORDER BY invoice_date, invoice_type, invoice_id';

const READ = `${BALANCES}
WHERE ($1 = N'' OR invoice_type = $1) AND ($2 = N'' OR invoice_date <= $2)
${IN_ORDER};
SELECT ${settlementColumns.join(', ')} FROM dbo.accounting_invoice_settlements
ORDER BY allocation_date, invoice_type, invoice_id, id;`;

export async function getInvoiceSettlements(
  client: ReadingClient,
  filters: SettlementFilters = {},
): Promise<InvoiceSettlementsReport> {
  if (filters.as === 'balances') {
    const { rows } = await client.query(`${BALANCES} ${IN_ORDER}`);
    const summary = await readSettlementSummary(client);
    return { rows: rows as unknown as InvoiceBalanceRow[], settlements: [], summary };
  }
  const toDate = cleanText(filters.toDate);
  if (toDate && !/^\d{4}-\d{2}-\d{2}$/.test(toDate)) throw new Error('التاريخ غير صالح');
  const { recordsets } = await client.query(READ, [cleanText(filters.invoiceType), toDate]);
  const balances = (recordsets[0] ?? []) as unknown as InvoiceBalanceRow[];
  const stored = (recordsets[1] ?? []) as unknown as InvoiceSettlementRow[];
  const status = cleanText(filters.status);
  const derived = deriveInvoiceBalancesAsOf(balances, stored, toDate);
  const rows = derived.filter((row) => !status || row.status === status);
  const settlements = stored.filter((row) => !toDate || toIsoDate(row.allocation_date) <= toDate);
  return { rows, settlements, summary: summarizeSettlements(rows, settlements) };
}

/** Of all that is stored, counted by the server. */
export async function readSettlementSummary(client: ReadingClient): Promise<SettlementSummary> {
  const { recordsets } =
    await client.query(`SELECT status, COUNT(*) AS invoices FROM dbo.accounting_invoice_balances GROUP BY status;
SELECT COUNT(*) AS settlements, SUM(realized_fx_base) AS realized FROM dbo.accounting_invoice_settlements;`);
  const [statuses = [], [settlements = {}] = []] = recordsets;
  const count = (status: InvoiceSettlementStatus) =>
    wholeNumber(statuses.find((row) => row.status === status)?.invoices);
  return {
    invoiceCount: statuses.reduce((sum, row) => sum + wholeNumber(row.invoices), 0),
    settlementCount: wholeNumber(settlements.settlements),
    unpaidCount: count('unpaid'),
    partialCount: count('partial'),
    paidCount: count('paid'),
    realizedFxBase: round(storedNumber(settlements.realized)),
  };
}
