/** The journal lists entries and postings together, by the time at which they were made. Here one of them is found in it. */
import type { SqlServerClient } from '../../data/server/client.ts';
import { DOCUMENT_NUMBERS, findMeantNumbers } from '../../schema/document-numbers.ts';
import { storedNumber, wholeNumber } from '../../shared/numbers.ts';
import { getLinkedVoucherJournalConfig } from '../../shared/documents/document-kinds.ts';
import { cleanText } from '../../shared/values.ts';
import type { FoundDocument, ShownDocument } from '../shown-document.ts';
import { linkedVoucherTypes } from './entry-kinds.ts';
import { isEditableRow, parseAutomaticEntryId } from './journal-entry-source-policy.ts';
import { unnumberedPosting } from './stored-entries.ts';

export interface PlaceInJournal {
  isPosting: boolean;
  id: number;
}

const journal = `(
  SELECT created_at, id, 0 AS is_posting FROM dbo.journal_entries
  UNION ALL SELECT created_at, id, 1 FROM dbo.accounting_auto_postings
)`;

const isLinkedRow = `voucher_type IN (${linkedVoucherTypes.map((type) => `N'${type}'`).join(', ')})`;

const linkedVoucher = (sourceType: string) =>
  linkedVoucherTypes.find((type) => getLinkedVoucherJournalConfig(type)?.sourceType === sourceType);

const entries = (where: string): string =>
  `SELECT id, 0 AS is_posting FROM dbo.journal_entries WHERE ${where}`;
const postings = (where: string): string =>
  `SELECT id, 1 AS is_posting FROM dbo.accounting_auto_postings WHERE ${where}`;

type Search = [statements: string[], values: unknown[]];

/** Whoever bears this id in the journal. */
function searchId(id: string): Search | null {
  if (/^\d+$/.test(id)) return [[entries(`id = $1 AND NOT ${isLinkedRow} AND ${isEditableRow}`)], [id]];
  const automatic = parseAutomaticEntryId(id);
  if (!automatic) return null;
  const { sourceType, sourceId } = automatic;
  const linked = linkedVoucher(sourceType);
  if (linked) return [[entries(`id = $1 AND voucher_type = $2`)], [sourceId, linked]];
  const ofSource = `COALESCE(source_type, N'') = $2 AND NOT ${isLinkedRow}`;
  return [
    [
      entries(`source_id = $1 AND ${ofSource}`),
      entries(`id = $1 AND source_id IS NULL AND ${ofSource} AND NOT (${isEditableRow})`),
      postings('source_id = $1 AND source_type = $2'),
    ],
    [sourceId, sourceType],
  ];
}

function searchNumber(number: string): Search {
  const unnumbered = number.startsWith(unnumberedPosting) && number.slice(unnumberedPosting.length);
  return [
    [
      entries('entry_number = $1'),
      // Exchange differences bear the number of their invoice.
      postings("source_number = $1 AND source_type <> N'realized_fx_settlement'"),
      ...(unnumbered ? [postings("id = $2 AND COALESCE(source_number, N'') = N''")] : []),
    ],
    [number, ...(unnumbered ? [wholeNumber(unnumbered)] : [])],
  ];
}

/** The id wins over the number. */
export async function findInJournal(
  client: SqlServerClient,
  { id, number }: { id: string; number: string },
): Promise<PlaceInJournal | null> {
  const numbers = findMeantNumbers(DOCUMENT_NUMBERS.journal, number);
  for (const search of [searchId(id), ...numbers.slice(0, 2).map(searchNumber)]) {
    if (!search) continue;
    const [statements, values] = search;
    const { rows } = await client.query(
      `SELECT TOP (1) id, is_posting FROM (${statements.join('\nUNION ALL ')}) AS found ORDER BY is_posting, id`,
      values,
    );
    if (rows[0]) return toPlace(rows[0]);
  }
  return null;
}

const toPlace = (row?: Record<string, unknown>): PlaceInJournal | null =>
  row ? { isPosting: storedNumber(row.is_posting) === 1, id: wholeNumber(row.id) } : null;

async function findByPosition(client: SqlServerClient, position: number): Promise<PlaceInJournal | null> {
  const { rows } = await client.query(
    `SELECT TOP (1) is_posting, id
FROM (SELECT TOP ($1) created_at, id, is_posting FROM ${journal} AS journal ORDER BY created_at, id, is_posting) AS first_ones
ORDER BY created_at DESC, id DESC, is_posting DESC`,
    [position],
  );
  return toPlace(rows[0]);
}

export async function findShownInJournal(
  client: SqlServerClient,
  show: ShownDocument,
): Promise<Omit<FoundDocument, 'id'> & { found: PlaceInJournal | null }> {
  const counted = await client.query(`SELECT COUNT(*) AS count FROM ${journal} AS journal`);
  const count = storedNumber(counted.rows[0]?.count);
  const named = await findInJournal(client, { id: cleanText(show.id), number: cleanText(show.number) });
  if (named) return { count, position: await countUpToEntry(client, named), found: named };
  const position = wholeNumber(show.position);
  const found = position > 0 && position <= count ? await findByPosition(client, position) : null;
  return { count, position: found ? position : count + 1, found };
}

async function countUpToEntry(client: SqlServerClient, { isPosting, id }: PlaceInJournal): Promise<number> {
  const { rows } = await client.query(
    `SELECT COUNT(*) AS position FROM ${journal} AS journal CROSS JOIN (
  SELECT created_at FROM dbo.${isPosting ? 'accounting_auto_postings' : 'journal_entries'} WHERE id = $1
) AS shown
WHERE journal.created_at < shown.created_at OR (journal.created_at = shown.created_at
  AND (journal.id < $1 OR (journal.id = $1 AND journal.is_posting <= $2)))`,
    [id, isPosting ? 1 : 0],
  );
  return storedNumber(rows[0]?.position);
}
