/** What accounts moved in a period, summed up where the lines are: reports need no entry for it. */
import type { AccountSum, AccountSumsOptions } from '../../contract/journal.ts';
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { rateToBaseFromStored } from '../../shared/currencies/currency-rates.ts';
import { normalizeCurrencyCode } from '../../shared/currencies/currencies.ts';
import { cardLabel } from '../../shared/lookup.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText } from '../../shared/values.ts';
import { idOrEmpty } from '../stored-cells.ts';
import { entryKinds, type EntryKind } from './entry-kinds.ts';

type Period = Pick<AccountSumsOptions, 'fromDate' | 'toDate'>;

/** `$1` and `$2`: the ends of the period, empty where it is open. */
const inPeriod = (column: string): string =>
  `($1 = N'' OR ${column} >= $1) AND ($2 = N'' OR ${column} <= $2)`;

/** By rates too, since each line counts in base currency at its own. */
const sumsOfEntries = ({ entries, lines }: Pick<EntryKind, 'entries' | 'lines'>): string =>
  `SELECT l.account_id, l.account_name AS account, l.currency_name, l.equivalent_rate, l.exchange_rate,
  SUM(l.debit) AS debit, SUM(l.credit) AS credit
FROM dbo.${lines.name} AS l JOIN dbo.${entries.name} AS e ON e.id = l.entry_id
WHERE (l.debit > 0 OR l.credit > 0) AND e.posting_status IN (N'posted', N'') AND ${inPeriod('e.entry_date')}
GROUP BY l.account_id, l.account_name, l.currency_name, l.equivalent_rate, l.exchange_rate`;

const sumsOfPostings = `SELECT l.account_id, l.account_number, l.account_name, p.currency_name,
  SUM(l.foreign_debit) AS debit, SUM(l.foreign_credit) AS credit,
  SUM(l.base_debit) AS base_debit, SUM(l.base_credit) AS base_credit
FROM dbo.accounting_auto_posting_lines AS l JOIN dbo.accounting_auto_postings AS p ON p.id = l.posting_id
WHERE (l.foreign_debit > 0 OR l.foreign_credit > 0) AND ${inPeriod('p.posting_date')}
GROUP BY l.account_id, l.account_number, l.account_name, p.currency_name`;

function mapSum(row: SqlRow): AccountSum {
  const [debit, credit] = [storedNumber(row.debit), storedNumber(row.credit)];
  const rate = 'base_debit' in row ? 0 : rateToBaseFromStored(row.equivalent_rate, row.exchange_rate);
  return {
    accountId: idOrEmpty(row.account_id),
    account: 'account' in row ? cleanText(row.account) : cardLabel(row.account_number, row.account_name),
    currencyName: normalizeCurrencyCode(row.currency_name),
    debit,
    credit,
    baseDebit: rate ? debit * rate : storedNumber(row.base_debit),
    baseCredit: rate ? credit * rate : storedNumber(row.base_credit),
  };
}

function addUp(rows: readonly SqlRow[]): AccountSum[] {
  const sums = new Map<string, AccountSum>();
  for (const sum of rows.map(mapSum)) {
    const key = JSON.stringify([sum.accountId, sum.account, sum.currencyName]);
    const known = sums.get(key);
    if (!known) sums.set(key, sum);
    else for (const side of ['debit', 'credit', 'baseDebit', 'baseCredit'] as const) known[side] += sum[side];
  }
  return [...sums.values()];
}

async function readSums(
  client: SqlServerClient,
  statements: readonly string[],
  { fromDate, toDate }: Period,
): Promise<AccountSum[]> {
  const period = [cleanText(fromDate), cleanText(toDate)];
  const rows: SqlRow[] = [];
  for (const statement of statements) rows.push(...(await client.query(statement, period)).rows);
  return addUp(rows);
}

/** Entries and vouchers of all types, and the postings of invoices. */
export const readJournalSums = (client: SqlServerClient, period: Period): Promise<AccountSum[]> =>
  readSums(client, [sumsOfEntries(entryKinds.journal), sumsOfPostings], period);

export const readOpeningSums = (client: SqlServerClient, period: Period): Promise<AccountSum[]> =>
  readSums(client, [sumsOfEntries(entryKinds.opening)], period);
