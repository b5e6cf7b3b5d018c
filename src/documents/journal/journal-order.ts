/** The journal lists entries and postings together, by the time at which they were made. Here one of them is found in it. */
import type { SqlServerClient } from '../../data/server/client.ts';
import { storedNumber, wholeNumber } from '../../shared/numbers.ts';
import { voucherTypes } from '../../shared/documents/document-kinds.ts';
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

/** Which stored entry bears this id in the journal. `$1` is the number in the id, `$2` its source type. */
function entryWithId(id: string): string {
  const automatic = parseAutomaticEntryId(id);
  if (!automatic) return `id = $1 AND NOT ${isLinkedRow} AND ${isEditableRow}`;
  const linked = linkedVoucherTypes.find((type) => getPosting(type) === automatic.sourceType);
  if (linked) return `id = $1 AND voucher_type = N'${linked}'`;
  return `COALESCE(source_id, id) = $1 AND COALESCE(source_type, N'') = $2 AND NOT ${isLinkedRow}
    AND NOT (${isEditableRow})`;
}

const getPosting = (type: (typeof linkedVoucherTypes)[number]): string => {
  const voucher = voucherTypes[type];
  return 'posting' in voucher ? voucher.posting : '';
};

/** The id wins over the number. */
export async function findInJournal(
  client: SqlServerClient,
  { id, number }: { id: string; number: string },
): Promise<PlaceInJournal | null> {
  const automatic = parseAutomaticEntryId(id);
  const { rows } = await client.query(
    `SELECT TOP (1) is_posting, id FROM (
  SELECT 0 AS place, 0 AS is_posting, id FROM dbo.journal_entries WHERE ${entryWithId(id)}
  UNION ALL SELECT 0, 1, id FROM dbo.accounting_auto_postings WHERE source_type = $2 AND source_id = $1
  UNION ALL SELECT 1, 0, id FROM dbo.journal_entries WHERE entry_number = $3
  UNION ALL SELECT 1, 1, id FROM dbo.accounting_auto_postings
    WHERE COALESCE(NULLIF(source_number, N''), CONCAT(N'${unnumberedPosting}', id)) = $3
) AS found ORDER BY place, is_posting, id`,
    [
      automatic?.sourceId ?? (/^\d+$/.test(id) ? Number(id) : 0),
      automatic?.sourceType ?? null,
      number || null,
    ],
  );
  return toPlace(rows[0]);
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
  const position = wholeNumber(show.position);
  const named = { id: cleanText(show.id), number: cleanText(show.number) };
  const found =
    ((named.id || named.number) && (await findInJournal(client, named))) ||
    (position > 0 && position <= count ? await findByPosition(client, position) : null);
  if (!found) return { count, position: count + 1, found: null };
  const { rows } = await client.query(
    `SELECT COUNT(*) AS position FROM ${journal} AS journal CROSS JOIN (
  SELECT created_at FROM dbo.${found.isPosting ? 'accounting_auto_postings' : 'journal_entries'} WHERE id = $1
) AS shown
WHERE journal.created_at < shown.created_at OR (journal.created_at = shown.created_at
  AND (journal.id < $1 OR (journal.id = $1 AND journal.is_posting <= $2)))`,
    [found.id, found.isPosting ? 1 : 0],
  );
  return { count, position: storedNumber(rows[0]?.position), found };
}
