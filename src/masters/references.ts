/**
 * Documents keep the id of an account, a warehouse or a material, and beside it its name as a text. Rows of older
 * versions may have the text alone. So a new name goes into both kinds of rows, and a delete looks for both. Where they
 * stand is read from the schema: a table that names a card is found here without a word.
 */
import { getExistingSqlServerTableNames } from '../data/server/probes.ts';
import type { SqlServerClient } from '../data/server/client.ts';
import { findReferences, type CardReference } from '../schema/card-references.ts';
import { companyTables } from '../schema/complete.ts';
import type { Table } from '../schema/engine/form.ts';

export type { CardReference };

export interface StoredReference extends CardReference {
  text: string;
}

/** Every column of a company file that holds the key of such a card. */
export const referencesTo = (cards: Table): CardReference[] => findReferences(companyTables, cards);

export const hasText = <Reference extends CardReference>(
  reference: Reference,
): reference is Reference & StoredReference => reference.text !== null;

/** A company file may lack the tables of documents that nobody has made yet. */
export async function existingReferences<Reference extends Pick<CardReference, 'table'>>(
  client: SqlServerClient,
  references: readonly Reference[],
): Promise<Reference[]> {
  const tables = await getExistingSqlServerTableNames(
    client,
    references.map((reference) => reference.table),
  );
  return references.filter((reference) => tables.has(reference.table));
}

export interface Rename {
  id: number;
  /** What references have said until now, and what they say from now on. */
  from: string;
  to: string;
  /** Texts that mean this record where a row has no id. */
  knownAs: readonly string[];
}

export async function renameReferences(
  client: SqlServerClient,
  references: readonly CardReference[],
  { id, from, to, knownAs }: Rename,
): Promise<void> {
  // Rows that are right already are left alone: a customer may have thousands of invoices. What the server takes for the
  // same, such as letters of either case or a stretched word, isn't right by that.
  for (const reference of await existingReferences(client, references.filter(hasText))) {
    const outdated = from === to ? `AND (${reference.text} IS NULL OR ${reference.text} <> $2)` : '';
    await client.query(
      `UPDATE ${reference.table} SET ${reference.text} = $2
       WHERE (${reference.id} = $1 OR (${reference.id} IS NULL AND ${reference.text} = ANY($3::text[])))
       ${outdated}`,
      [id, to, knownAs],
    );
  }
}

/** The first place, in the order given, that still names the record by its id or by one of the texts. */
export async function findReference<Reference extends CardReference>(
  client: SqlServerClient,
  references: readonly Reference[],
  { id, texts }: { id: number; texts: readonly string[] },
): Promise<Reference | null> {
  const holding = references.filter(({ holdsBack }) => holdsBack);
  for (const reference of await existingReferences(client, holding)) {
    const isNamed = reference.text ? ` OR ${reference.text} = ANY($2::text[])` : '';
    const { rows } = await client.query(
      `SELECT TOP (1) 1 AS found FROM ${reference.table} WHERE ${reference.id} = $1${isNamed}`,
      [id, texts.filter(Boolean)],
    );
    if (rows.length) return reference;
  }
  return null;
}
