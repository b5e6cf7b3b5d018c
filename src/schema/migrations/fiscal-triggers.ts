/** Entries and invoices carry the fiscal year, period and branch of their date: the database itself sees to it. */
import { dynamicStatement, sqlLiteral, tableName } from '../engine/statements.ts';

/** Of several years that hold the date the current one counts, then the newest. */
const classification = (day: string): string => `
  OUTER APPLY (
    SELECT TOP (1) id FROM dbo.fiscal_years WHERE ${day} BETWEEN date_from AND date_to ORDER BY is_current DESC, id DESC
  ) AS fiscal_year
  OUTER APPLY (
    SELECT TOP (1) id FROM dbo.fiscal_periods
    WHERE fiscal_year_id = fiscal_year.id AND ${day} BETWEEN date_from AND date_to ORDER BY period_number
  ) AS fiscal_period
  OUTER APPLY (
    SELECT TOP (1) id FROM dbo.branches WHERE is_active = 1
    ORDER BY CASE WHEN branch_code = N'MAIN' THEN 0 ELSE 1 END, id
  ) AS branch`;

const stamp = `UPDATE target SET
    fiscal_year_id = fiscal_year.id,
    fiscal_period_id = fiscal_period.id,
    branch_id = COALESCE(target.branch_id, branch.id)`;

/** The tables that are stamped, and the date that counts in each. */
const STAMPED_TABLES = {
  journal_entries: 'entry_date',
  purchase_invoices: 'invoice_date',
  sales_invoices: 'invoice_date',
  return_purchase_invoices: 'invoice_date',
  return_sales_invoices: 'invoice_date',
};

export const fiscalTriggersSql = Object.entries(STAMPED_TABLES).map(([table, dateColumn]) =>
  replaceFiscalTrigger(table, dateColumn),
);

/** Stamped tables whose trigger is gone. */
export const unstampedTablesSql = `SELECT t.name FROM sys.tables AS t
WHERE t.name IN (${Object.keys(STAMPED_TABLES).map(sqlLiteral).join(', ')})
  AND OBJECT_ID(N'dbo.morvane_trg_' + t.name + N'_fiscal', N'TR') IS NULL;`;

function replaceFiscalTrigger(table: string, dateColumn: string): string {
  const trigger = tableName(`morvane_trg_${table}_fiscal`);
  return [
    `IF OBJECT_ID(${sqlLiteral(`dbo.morvane_trg_${table}_fiscal`)}, N'TR') IS NOT NULL DROP TRIGGER ${trigger};`,
    dynamicStatement(`CREATE TRIGGER ${trigger} ON ${tableName(table)} AFTER INSERT, UPDATE AS
BEGIN
  SET NOCOUNT ON;
  ${stamp}
  FROM ${tableName(table)} AS target INNER JOIN inserted AS changed ON changed.id = target.id${classification(`changed.${dateColumn}`)};
END`),
  ].join('\n');
}

/** For rows from before the triggers. */
export const classifyJournalEntries = `${stamp}
  FROM dbo.journal_entries AS target${classification('target.entry_date')};`;

/** Each is stamped anew, after the days of the year were corrected. */
export const touchStampedDocuments = Object.entries(STAMPED_TABLES).map(
  ([table, dateColumn]) => `UPDATE ${tableName(table)} SET ${dateColumn} = ${dateColumn};`,
);
