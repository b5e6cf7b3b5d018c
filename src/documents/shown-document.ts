/** Windows show one document at a time. Here the one that they ask for is found, with its place among all. */
import type { DocumentListOptions } from '../contract/document-lists.ts';
import type { SqlRow, SqlServerClient } from '../data/server/client.ts';
import { findMeantNumbers, type NumberingTarget } from '../schema/document-numbers.ts';
import { normalizeKey } from '../shared/lookup.ts';
import { storedNumber, wholeNumber } from '../shared/numbers.ts';

export type ShownDocument = NonNullable<DocumentListOptions['show']>;

export interface FoundDocument {
  count: number;
  /** The place after the last where none is found. */
  position: number;
  id: number | null;
}

interface DocumentsOfKind {
  table: string;
  numberColumn: string;
  /** Where people type "5" for SI-0005. */
  numbering: NumberingTarget;
  /** Where a table holds several kinds: which rows are meant. */
  where?: string;
}

/** How many documents there are up to this one, itself included. */
export async function countUpTo(
  client: SqlServerClient,
  { table, where = '1 = 1' }: Pick<DocumentsOfKind, 'table' | 'where'>,
  id: number,
): Promise<{ count: number; position: number }> {
  const { rows } = await client.query(
    `SELECT COUNT(*) AS count, (SELECT COUNT(*) FROM dbo.${table} WHERE ${where} AND id <= $1) AS position
     FROM dbo.${table} WHERE ${where}`,
    [id],
  );
  return { count: storedNumber(rows[0]?.count), position: storedNumber(rows[0]?.position) };
}

async function findByNumber(
  client: SqlServerClient,
  { table, numberColumn, where = '1 = 1' }: DocumentsOfKind,
  numbers: readonly string[],
): Promise<unknown> {
  if (numbers.length === 0) return undefined;
  const places = numbers.map((_, index) => `$${index + 1}`).join(', ');
  const { rows } = await client.query(
    `SELECT id, ${numberColumn} AS number FROM dbo.${table} WHERE ${where} AND ${numberColumn} IN (${places}) ORDER BY id`,
    [...numbers],
  );
  const rank = (row: SqlRow) => numbers.findIndex((one) => normalizeKey(one) === normalizeKey(row.number));
  return rows.toSorted((one, other) => rank(one) - rank(other))[0]?.id;
}

export async function findShownDocument(
  client: SqlServerClient,
  documents: DocumentsOfKind,
  show: ShownDocument,
): Promise<FoundDocument> {
  const { table, numbering, where = '1 = 1' } = documents;
  const numbers = findMeantNumbers(numbering, show.number);
  const place = Math.max(wholeNumber(show.position), 0);
  const { rows } = await client.query(
    `SELECT COUNT(*) AS count,
       (SELECT id FROM dbo.${table} WHERE ${where} AND id = $1) AS by_id,
       (SELECT MAX(id) FROM (SELECT TOP ($2) id FROM dbo.${table} WHERE ${where} ORDER BY id) AS first_ones) AS by_place
     FROM dbo.${table} WHERE ${where}`,
    [wholeNumber(show.id), place],
  );
  const found = rows[0] ?? {};
  const count = storedNumber(found.count);
  const id = wholeNumber(
    found.by_id ??
      (await findByNumber(client, documents, numbers)) ??
      (place <= count ? found.by_place : null),
  );
  if (!id) return { count, id: null, position: count + 1 };
  return { id, ...(await countUpTo(client, documents, id)) };
}
