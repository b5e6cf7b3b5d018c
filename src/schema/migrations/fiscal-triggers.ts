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

export function replaceFiscalTrigger(table: string, dateColumn: string): string {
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
