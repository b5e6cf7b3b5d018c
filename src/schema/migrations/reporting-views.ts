/** Views for readers outside the program: movements and balances of accounts, parties, stock, taxes and invoices. */
import { dynamicStatement, sqlLiteral, tableName } from '../engine/statements.ts';

export function replaceView(name: string, select: string): string {
  return `IF OBJECT_ID(${sqlLiteral(`dbo.${name}`)}, N'V') IS NOT NULL DROP VIEW ${tableName(name)};
${dynamicStatement(`CREATE VIEW ${tableName(name)} AS\n${select}`)}`;
}

const amount = (value: string): string => `CAST(${value} AS DECIMAL(24, 4))`;
const filled = (own: string, other: string): string => `COALESCE(NULLIF(${own}, N''), ${other})`;

export const reportingViews: readonly (readonly [name: string, select: string])[] = [
  [
    'morvane_vw_account_activity',
    `SELECT N'journal' AS source_group, e.voucher_type AS source_type, e.id AS source_id,
  CONVERT(NVARCHAR(100), e.entry_number) AS source_number, e.entry_date AS posting_date,
  l.account_id, l.account_name,
  ${amount('l.debit * COALESCE(l.exchange_rate, 1)')} AS base_debit,
  ${amount('l.credit * COALESCE(l.exchange_rate, 1)')} AS base_credit,
  l.cost_center_id, l.project_id, l.branch_id, l.description
FROM dbo.journal_entries AS e INNER JOIN dbo.journal_entry_lines AS l ON l.entry_id = e.id
UNION ALL
SELECT N'automatic', p.source_type, p.source_id, p.source_number, p.posting_date, l.account_id, l.account_name,
  ${amount('l.base_debit')}, ${amount('l.base_credit')}, NULL, NULL, NULL, l.description
FROM dbo.accounting_auto_postings AS p INNER JOIN dbo.accounting_auto_posting_lines AS l ON l.posting_id = p.id`,
  ],
  [
    'morvane_vw_account_balances',
    `SELECT a.id AS account_id, a.account_number, a.account_name, a.currency_name,
  ${amount('COALESCE(SUM(m.base_debit), 0)')} AS total_debit,
  ${amount('COALESCE(SUM(m.base_credit), 0)')} AS total_credit,
  ${amount('COALESCE(SUM(m.base_debit - m.base_credit), 0)')} AS balance
FROM dbo.account_cards AS a LEFT JOIN dbo.morvane_vw_account_activity AS m ON m.account_id = a.id
GROUP BY a.id, a.account_number, a.account_name, a.currency_name`,
  ],
  [
    'morvane_vw_party_balances',
    `SELECT p.account_id AS party_id, ${filled('p.party_code', 'a.account_number')} AS party_code,
  ${filled('p.party_name', 'a.account_name')} AS party_name, ${filled('p.party_kind', 'a.party_type')} AS party_kind,
  b.total_debit, b.total_credit, b.balance, a.currency_name
FROM dbo.party_details AS p
  INNER JOIN dbo.account_cards AS a ON a.id = p.account_id
  INNER JOIN dbo.morvane_vw_account_balances AS b ON b.account_id = p.account_id`,
  ],
  [
    'morvane_vw_inventory_on_hand',
    `SELECT warehouse_id, warehouse_name, material_id, item_name, base_unit_name, quantity, inventory_value_base,
  average_cost_base, base_currency_name, as_of_date
FROM dbo.inventory_cost_balances`,
  ],
  [
    'morvane_vw_tax_summary',
    `SELECT t.document_date, c.tax_code, c.tax_name, t.currency_name,
  ${amount('SUM(t.taxable_amount)')} AS taxable_amount, ${amount('SUM(t.tax_amount)')} AS tax_amount
FROM dbo.tax_transactions AS t INNER JOIN dbo.tax_codes AS c ON c.id = t.tax_code_id
GROUP BY t.document_date, c.tax_code, c.tax_name, t.currency_name`,
  ],
  [
    'morvane_vw_open_invoice_balances',
    `SELECT invoice_type AS source_type, invoice_id AS source_id, invoice_number AS source_number, party_account_id,
  party_name, invoice_date AS document_date, currency_name, total_foreign AS foreign_total,
  paid_foreign AS foreign_settled, remaining_foreign AS foreign_balance, total_base AS base_total,
  paid_base AS base_settled, remaining_base AS base_balance
FROM dbo.accounting_invoice_balances
WHERE ABS(remaining_base) > 0.0001`,
  ],
];
