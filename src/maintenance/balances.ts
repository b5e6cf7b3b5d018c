/** Whether entries balance, and how old the open invoices are. */
import type { SqlServerClient, SqlServerPool } from '../data/server/client.ts';
import { groupRows } from '../schema/engine/json-rows.ts';
import { dynamicStatement } from '../schema/engine/statements.ts';
import { isEntryBalanced } from '../shared/currencies/currency-rates.ts';
import {
  changeBooks,
  numberFromResult,
  withCompanyClient,
  type FileMaintenanceContext,
  type RebuildAccounting,
} from './context.ts';
import { rebuildRelations } from './database.ts';
import { auditFileStructure } from './structure.ts';

/**
 * Looks for postings and entries whose sides differ, joins that with the audits of structure and
 * relations, and keeps a view of open invoices by age. For journal and opening entries SQL picks
 * out the doubtful ones, and isEntryBalanced decides on them. A rebuild, where one is given, is
 * awaited before any figures are read. The audits open no transaction around their steps here,
 * while the ageing goes through changeBooks and so succeeds or fails as a whole.
 */
type Pool = SqlServerPool | null | undefined;

// ── balanced entries ─────────────────────────────────────────────────────────────────────────────────────────

const UNBALANCED_POSTINGS = `SELECT posting_id AS id FROM dbo.accounting_auto_posting_lines
GROUP BY posting_id HAVING ABS(SUM(base_debit) - SUM(base_credit)) > 0.005 ORDER BY posting_id`;

/** An entry whose sides are the same to the last digit, at one rate, needs no second look. */
const doubtfulLines = (table: string): string =>
  `SELECT l.entry_id, l.debit, l.credit, l.equivalent_rate AS equivalentRate, l.exchange_rate AS exchangeRate
FROM dbo.${table} AS l WHERE l.entry_id IN (
  SELECT entry_id FROM dbo.${table} GROUP BY entry_id
  HAVING SUM(debit) <> SUM(credit) OR MIN(exchange_rate) <> MAX(exchange_rate) OR MIN(equivalent_rate) <> MAX(equivalent_rate)
) ORDER BY l.entry_id`;

/** In base currency, and as narrowly as their saves demand. */
async function findUnbalancedEntries(client: SqlServerClient, table: string): Promise<string[]> {
  const { rows } = await client.query(doubtfulLines(table));
  // The query returns all lines of a doubtful entry, not just those that differ, because the
  // decision needs the entry as a whole.
  return [...groupRows(rows, 'entry_id')]
    .filter(([, lines]) => !isEntryBalanced(lines, { stored: true }))
    .map(([id]) => id);
}

/**
 * Limits only the details: 45 findings give an issueCount of 45 and 30 texts. Postings come first,
 * then journal entries, then opening entries, so the later kinds are the first to be cut.
 */
const MOST_UNBALANCED = 30;

export const auditPostingBalances = (pool: Pool, rebuild?: RebuildAccounting) =>
  withCompanyClient(pool, async (client) => {
    const rebuilt = rebuild ? await rebuild(client) : null;
    const postings = await client.query(UNBALANCED_POSTINGS);
    const issues = [
      ...postings.rows.map(({ id }) => `قيد آلي غير متوازن: ${String(id)}`),
      ...(await findUnbalancedEntries(client, 'journal_entry_lines')).map(
        (id) => `سند قيد غير متوازن: ${id}`,
      ),
      ...(await findUnbalancedEntries(client, 'opening_entry_lines')).map(
        (id) => `قيد افتتاحي غير متوازن: ${id}`,
      ),
    ];
    return {
      healthy: !issues.length,
      issueCount: issues.length,
      details: issues.slice(0, MOST_UNBALANCED),
      rebuild: rebuilt,
    };
  });

// ── the whole file ───────────────────────────────────────────────────────────────────────────────────────────

const MOST_ISSUES = 50;

export async function auditAllFiles(context: FileMaintenanceContext) {
  const structure = await auditFileStructure(context);
  const balances = await auditPostingBalances(context.companyPool, context.rebuildAccounting);
  // More than a look: this also checks the foreign keys again and switches them on.
  const relations = await rebuildRelations(context.companyPool);
  // Balances and relations hand over at most 30 and 20 details, and issueCount below counts what
  // was handed over. Their full numbers stay in balances.issueCount and relations.issueCount. One
  // finding yields at least one detail, so healthy is not affected by the limits.
  const issues = [...structure.issues, ...balances.details, ...relations.details];
  return {
    healthy: !issues.length,
    issueCount: issues.length,
    details: issues.slice(0, MOST_ISSUES),
    structure,
    balances,
    relations,
  };
}

// ── open invoices by their age ───────────────────────────────────────────────────────────────────────────────

const AGING = `VIEW dbo.morvane_party_aging_v AS
SELECT party_account_id, party_name, invoice_type, invoice_id, invoice_number, invoice_date, remaining_base, age_days,
  CASE WHEN age_days <= 30 THEN N'0-30' WHEN age_days <= 60 THEN N'31-60' WHEN age_days <= 90 THEN N'61-90' ELSE N'90+' END AS age_bucket
FROM (
  SELECT party_account_id, party_name, invoice_type, invoice_id, invoice_number, invoice_date, remaining_base,
    DATEDIFF(DAY, invoice_date, CAST(SYSUTCDATETIME() AS DATE)) AS age_days
  FROM dbo.accounting_invoice_balances WHERE remaining_base <> 0
) AS balances`;

/**
 * CREATE VIEW and ALTER VIEW must each begin a batch, hence the dynamic statements. The shared
 * text starts at VIEW, so both branches define the same thing. An invoice 30 days old falls in
 * 0-30, one of 31 days in 31-60, and one of 91 days in 90+.
 */
const ENSURE_AGING = `IF OBJECT_ID(N'dbo.morvane_party_aging_v', N'V') IS NULL
  ${dynamicStatement(`CREATE ${AGING}`)}
ELSE
  ${dynamicStatement(`ALTER ${AGING}`)}`;

const OPEN_BALANCES =
  'SELECT COUNT(*) AS count FROM dbo.accounting_invoice_balances WHERE remaining_base <> 0';

/**
 * A deadlock can make changeBooks run the whole step again, so the step must bear repeating. The
 * count comes last, in the same transaction, and sees the rebuilt balances.
 */
export const rebuildAging = (pool: Pool, rebuild?: RebuildAccounting) =>
  changeBooks(pool, async (client) => {
    const rebuilt = rebuild ? await rebuild(client) : null;
    await client.query(ENSURE_AGING);
    return { openBalanceCount: numberFromResult(await client.query(OPEN_BALANCES)), rebuild: rebuilt };
  });
