/** How transfers, opening stock and manufacturing are stored, and what their saves and deletions have in common. */
import { withCompanyTransaction } from '../../data/clients.ts';
import { notifyWarehouseStockChanged } from '../../data/notices.ts';
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { DOCUMENT_NUMBERS } from '../../schema/document-numbers.ts';
import { getNextDocumentNumber } from '../../settings/document-numbers.ts';
import { documentKinds } from '../../shared/documents/document-kinds.ts';
import { wholeNumber } from '../../shared/numbers.ts';
import { cleanText } from '../../shared/values.ts';
import { insertDocument, replaceDocument, type DocumentRows, type OwningTable } from '../owned-rows.ts';
import { countUpTo } from '../shown-document.ts';

export interface StockKind<Item> extends OwningTable {
  kind: 'transfer-operation' | 'beginning-inventory' | 'manufacturing-operation';
  headerColumns: readonly string[];
  lineColumns: readonly string[];
  costColumns?: readonly string[];
  toRecord: (row: SqlRow, lines: readonly SqlRow[], costs: readonly SqlRow[]) => Item;
  refusals: { vanished: string; nothingToDelete: string; notFound: string };
}

type AnyKind = Omit<StockKind<never>, 'toRecord'>;

interface WrittenDocument {
  id: number;
  number: string;
  count: number;
  position: number;
}

const announce = (client: SqlServerClient, databaseName: string, { kind }: AnyKind, action: string) =>
  client.afterCommit(() => notifyWarehouseStockChanged(databaseName, `${kind}:${action}`));

/** A stored document keeps its number. */
export async function writeStockDocument(
  client: SqlServerClient,
  databaseName: string,
  kind: AnyKind,
  asked: { id?: unknown; number?: unknown },
  rows: DocumentRows,
): Promise<WrittenDocument> {
  const storedId = wholeNumber(asked.id);
  let number = cleanText(asked.number);
  let id = storedId;
  if (storedId) {
    const kept = await replaceDocument(client, kind, storedId, rows);
    if (kept === null) throw new Error(kind.refusals.vanished);
    number = kept;
  } else {
    number ||= await getNextDocumentNumber(client, databaseName, DOCUMENT_NUMBERS[kind.kind]);
    id = await insertDocument(client, kind, number, rows);
  }
  announce(client, databaseName, kind, 'save');
  return { id, number, ...(await countUpTo(client, { table: kind.table.name }, id)) };
}

export function requireStoredId({ refusals }: AnyKind, documentId: string | number): number {
  const id = wholeNumber(documentId);
  if (id <= 0) throw new Error(refusals.nothingToDelete);
  return id;
}

/** Lines go with their document. */
export async function removeStockDocument(
  client: SqlServerClient,
  databaseName: string,
  kind: AnyKind,
  id: number,
): Promise<{ number: string; count: number }> {
  const { numberColumn } = documentKinds[kind.kind];
  const { rows } = await client.query(
    `DELETE FROM ${kind.table.name} WHERE id = $1 RETURNING ${numberColumn}`,
    [id],
  );
  if (!rows[0]) throw new Error(kind.refusals.notFound);
  announce(client, databaseName, kind, 'delete');
  const { count } = await countUpTo(client, { table: kind.table.name }, id);
  return { number: cleanText(rows[0][numberColumn]), count };
}

export async function deleteStockDocument(
  kind: AnyKind,
  documentId: string | number,
): Promise<{ number: string; count: number }> {
  const databaseName = requireActiveDatabaseName();
  const id = requireStoredId(kind, documentId);
  return withCompanyTransaction(databaseName, (client) =>
    removeStockDocument(client, databaseName, kind, id),
  );
}
