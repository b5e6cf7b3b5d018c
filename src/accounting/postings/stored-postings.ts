/** The stored entries that were derived from documents, and how they are brought up to date. */
import type { SqlRow } from '../../data/server/client.ts';
import { accountingAutoPostingLines, accountingAutoPostings } from '../../schema/accounting.ts';
import { compareRows, writingsOf, type Row, type Writing } from '../../schema/engine/differing-rows.ts';
import { listed, rowsFrom } from '../../schema/engine/json-rows.ts';
import { areStored, storedTextSql } from '../../schema/engine/row-texts.ts';
import { DOCUMENTS } from '../../shared/documents/posting-rules.ts';
import type { AutomaticPosting } from './build-posting.ts';

const postingColumns = [
  'source_type',
  'source_id',
  'source_number',
  'posting_date',
  'description',
  'currency_name',
  'base_currency_name',
  'exchange_rate',
  'foreign_total',
  'base_total',
];

const lineColumns = [
  'line_no',
  'account_id',
  'account_number',
  'account_name',
  'party_account_id',
  'description',
  'foreign_debit',
  'foreign_credit',
  'base_debit',
  'base_credit',
];

/** Entries of some documents, whose ids come as a list in the parameter; then their lines, with the document's id. */
export const readPostings = (sourceType: AutomaticPosting['sourceType'], parameter: string): string =>
  `SELECT p.id, ${postingColumns.map((name) => `p.${name}`).join(', ')} FROM dbo.accounting_auto_postings AS p
WHERE p.source_type = N'${sourceType}' AND p.source_id IN ${listed(parameter)};
SELECT p.source_id AS posting_id, ${lineColumns.map((name) => `l.${name}`).join(', ')}
FROM dbo.accounting_auto_postings AS p INNER JOIN dbo.accounting_auto_posting_lines AS l ON l.posting_id = p.id
WHERE p.source_type = N'${sourceType}' AND p.source_id IN ${listed(parameter)};`;

const ownedLineColumns = ['posting_id', ...lineColumns];

/** The same as texts: half the work where they are probably right. */
export const readPostingTexts = (sourceType: AutomaticPosting['sourceType'], parameter: string): string =>
  `SELECT ${storedTextSql(accountingAutoPostings, postingColumns, [])} FROM dbo.accounting_auto_postings AS s
WHERE s.source_type = N'${sourceType}' AND s.source_id IN ${listed(parameter)};
SELECT ${storedTextSql(accountingAutoPostingLines, ownedLineColumns, [])} FROM (
  SELECT p.source_id AS posting_id, ${lineColumns.map((name) => `l.${name}`).join(', ')}
  FROM dbo.accounting_auto_postings AS p INNER JOIN dbo.accounting_auto_posting_lines AS l ON l.posting_id = p.id
  WHERE p.source_type = N'${sourceType}' AND p.source_id IN ${listed(parameter)}
) AS s;`;

export const arePostingsStored = (
  postings: readonly AutomaticPosting[],
  [entries = [], lines = []]: readonly SqlRow[][],
): boolean =>
  areStored(accountingAutoPostings, postingColumns, [], postings.map(toPostingRow), entries) &&
  areStored(accountingAutoPostingLines, ownedLineColumns, [], postings.flatMap(toLineRows), lines);

const toPostingRow = (posting: AutomaticPosting): Row => ({
  source_type: posting.sourceType,
  source_id: posting.sourceId,
  source_number: posting.sourceNumber,
  posting_date: posting.postingDate,
  description: posting.description,
  currency_name: posting.currencyName,
  base_currency_name: posting.baseCurrencyName,
  exchange_rate: posting.exchangeRate,
  foreign_total: posting.foreignTotal,
  base_total: posting.baseTotal,
});

/** A new entry has no id yet: its document's stands in the place, also in the stored lines. */
const toLineRows = ({ sourceId, rows }: AutomaticPosting): Row[] =>
  rows.map((line) => ({
    posting_id: sourceId,
    line_no: line.lineNo,
    account_id: line.accountId || null,
    account_number: line.accountNumber,
    account_name: line.accountName,
    party_account_id: line.partyAccountId || null,
    description: line.description,
    foreign_debit: line.foreignDebit,
    foreign_credit: line.foreignCredit,
    base_debit: line.baseDebit,
    base_credit: line.baseCredit,
  }));

/** Made anew, an entry would stand behind all receipts of its day. */
function takeTimeOfDocument(sourceType: AutomaticPosting['sourceType'], rows: readonly Row[]): Writing[] {
  const document = DOCUMENTS.find((kind) => kind.sourceType === sourceType);
  if (!document) return [];
  const columns = ['source_id'];
  return [
    {
      ...{ rows, columns },
      statement: (parameter) => `UPDATE p SET created_at = d.created_at
FROM ${rowsFrom(parameter, accountingAutoPostings, columns)} AS r
INNER JOIN dbo.accounting_auto_postings AS p ON p.source_type = N'${sourceType}' AND p.source_id = r.source_id
INNER JOIN dbo.${document.tableName} AS d ON d.id = p.source_id;`,
    },
  ];
}

/** What is to be written so that the stored entries are these. One whose lines differ gets all of them anew. */
export function comparePostings(
  sourceType: AutomaticPosting['sourceType'],
  postings: readonly AutomaticPosting[],
  [stored = [], storedLines = []]: readonly SqlRow[][],
): Writing[] {
  const entries = compareRows(postings.map(toPostingRow), stored, ['source_id'], postingColumns);
  const lineRows = postings.flatMap(toLineRows);
  const lines = compareRows(lineRows, storedLines, ['posting_id', 'line_no'], lineColumns);
  const differing = new Set(
    [...lines.missing, ...lines.changed, ...lines.gone].map((row) => String(row.posting_id)),
  );
  const outdated = new Set(
    storedLines.map((row) => String(row.posting_id)).filter((id) => differing.has(id)),
  );
  const ofDocument = `INNER JOIN dbo.accounting_auto_postings AS p
  ON p.source_type = N'${sourceType}' AND p.source_id = r.posting_id`;
  return [
    ...writingsOf(accountingAutoPostings, ['id'], postingColumns, entries),
    ...takeTimeOfDocument(sourceType, entries.missing),
    {
      rows: [...outdated].map((id) => ({ posting_id: id })),
      columns: ['posting_id'],
      statement: (
        parameter,
      ) => `DELETE l FROM ${rowsFrom(parameter, accountingAutoPostingLines, ['posting_id'])} AS r
${ofDocument} INNER JOIN dbo.accounting_auto_posting_lines AS l ON l.posting_id = p.id;`,
    },
    {
      rows: lineRows.filter((row) => differing.has(String(row.posting_id))),
      columns: ownedLineColumns,
      statement: (
        parameter,
      ) => `INSERT INTO dbo.accounting_auto_posting_lines (${ownedLineColumns.join(', ')})
SELECT p.id, ${lineColumns.map((name) => `r.${name}`).join(', ')}
FROM ${rowsFrom(parameter, accountingAutoPostingLines, ownedLineColumns)} AS r ${ofDocument};`,
    },
  ];
}
