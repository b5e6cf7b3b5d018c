/** The four views that the program keeps in every company file, for readers outside it. */
import type { SqlServerClient } from '../data/server/client.ts';
import { sqlLiteral } from './engine/statements.ts';

export interface ManagedView {
  name: string;
  /** Its creating statement. */
  sql: string;
}

const headerColumns = `party_account_id, currency_name, equivalent_rate, exchange_rate, payment_type,
  invoice_date AS document_date, warehouse_name, warehouse_id, notes, subtotal, total, created_at, updated_at`;

const invoiceHeaders = (kind: string, table: string, partyColumn: string): string =>
  `SELECT CAST(N'${kind}' AS NVARCHAR(32)) AS document_type, id AS document_id, invoice_number AS document_number,
  ${partyColumn} AS party_name, ${headerColumns}
FROM dbo.${table}`;

const entryLines = (kind: string, entries: string, lines: string): string =>
  `SELECT CAST(N'${kind}' AS NVARCHAR(32)) AS entry_type, e.id AS entry_id, e.entry_number, e.entry_date,
  e.currency_name AS header_currency_name, l.id AS line_id, l.line_no, l.account_name, l.account_id,
  l.currency_name AS line_currency_name, l.equivalent_rate, l.exchange_rate,
  e.description AS header_description, l.description AS line_description, l.debit, l.credit
FROM dbo.${entries} AS e INNER JOIN dbo.${lines} AS l ON l.entry_id = e.id`;

const view = (name: string, ...selects: string[]): ManagedView => ({
  name,
  sql: `CREATE VIEW dbo.${name} AS\n${selects.join('\nUNION ALL\n')}`,
});

export const MANAGED_VIEWS: readonly ManagedView[] = [
  view(
    'morvane_invoice_headers_v',
    invoiceHeaders('purchase', 'purchase_invoices', 'supplier_name'),
    invoiceHeaders('sales', 'sales_invoices', 'customer_name'),
    invoiceHeaders('purchase-return', 'return_purchase_invoices', 'supplier_name'),
    invoiceHeaders('sales-return', 'return_sales_invoices', 'customer_name'),
  ),
  view(
    'morvane_journal_lines_v',
    entryLines('journal', 'journal_entries', 'journal_entry_lines'),
    entryLines('opening', 'opening_entries', 'opening_entry_lines'),
  ),
  view(
    'morvane_accounting_postings_v',
    `SELECT p.id AS posting_id, p.source_type, p.source_id, p.source_number, p.posting_date, p.currency_name,
  p.base_currency_name, p.exchange_rate, l.id AS line_id, l.line_no, l.account_id, l.account_number, l.account_name,
  l.party_account_id, l.description, l.foreign_debit, l.foreign_credit, l.base_debit, l.base_credit, p.rebuilt_at
FROM dbo.accounting_auto_postings AS p INNER JOIN dbo.accounting_auto_posting_lines AS l ON l.posting_id = p.id`,
  ),
  view(
    'morvane_inventory_balances_v',
    `SELECT warehouse_key, material_key, warehouse_id, warehouse_name, material_id, item_name, base_unit_name, quantity,
  inventory_value_base, average_cost_base, base_currency_name, as_of_date, rebuilt_at
FROM dbo.inventory_cost_balances`,
  ),
];

export interface ManagedViewsResult {
  viewCount: number;
  viewNames: string[];
  completedAt: string;
}

/** Opens no transaction: the caller's holds all four or none. */
export async function ensureManagedViews(
  client: Pick<SqlServerClient, 'query'> | null | undefined,
): Promise<ManagedViewsResult> {
  if (typeof client?.query !== 'function') throw new Error('SQL Server connection is unavailable');
  for (const { name, sql } of MANAGED_VIEWS) {
    const alter = sql.replace(/^CREATE/, 'ALTER');
    await client.query(`IF OBJECT_ID(N'dbo.${name}', N'V') IS NULL
  EXEC(${sqlLiteral(sql)});
ELSE
  EXEC(${sqlLiteral(alter)});`);
  }
  return {
    viewCount: MANAGED_VIEWS.length,
    viewNames: MANAGED_VIEWS.map(({ name }) => name),
    completedAt: new Date().toISOString(),
  };
}
