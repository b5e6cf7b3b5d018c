/** Writes the rows of one entry, which can't be changed where the program made it itself. */
import type { SqlServerClient } from '../../data/server/client.ts';
import { insertDocument, replaceDocument, type DocumentRows, type OwningTable } from '../owned-rows.ts';
import type { EntryKind } from './entry-kinds.ts';

export interface EntryRows extends DocumentRows {
  lines: (Record<string, unknown> & { account_id: number })[];
}

const owning = ({ kind, entries, lines }: EntryKind): OwningTable => ({ kind, table: entries, lines });

export const insertEntry = async (
  client: SqlServerClient,
  kind: EntryKind,
  entryNumber: string,
  rows: EntryRows,
): Promise<{ id: number; entryNumber: string }> => ({
  id: await insertDocument(client, owning(kind), entryNumber, rows),
  entryNumber,
});

/** Answers the number that the entry has and keeps. */
export async function replaceEntry(
  client: SqlServerClient,
  kind: EntryKind,
  id: number,
  rows: EntryRows,
): Promise<string> {
  const entryNumber = await replaceDocument(client, owning(kind), id, rows, kind.editable);
  if (entryNumber === null) throw new Error(kind.refusals.vanished);
  return entryNumber;
}
