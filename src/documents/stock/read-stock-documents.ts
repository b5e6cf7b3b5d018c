/** Transfers, opening stock and manufacturing as windows ask for them: one by one, or a whole kind with its lines. */
import type { DocumentListExtras, DocumentListOptions } from '../../contract/document-lists.ts';
import { withCompanyClient } from '../../data/clients.ts';
import { stampColumn } from '../../data/saving/record-stamps.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { DOCUMENT_NUMBERS } from '../../schema/document-numbers.ts';
import { columnsOf } from '../../schema/engine/json-rows.ts';
import { documentKinds } from '../../shared/documents/document-kinds.ts';
import { cleanText } from '../../shared/values.ts';
import { groupRows } from '../owned-rows.ts';
import { findShownDocument } from '../shown-document.ts';
import type { StockKind } from './stock-kind.ts';

type List<Item> = { count: number; items: Item[] } & DocumentListExtras;

export async function readStockDocuments<Item>(
  databaseName: string,
  kind: StockKind<Item>,
  { show }: DocumentListOptions = {},
): Promise<List<Item>> {
  if (!cleanText(databaseName)) throw new Error('No open database');
  return withCompanyClient(databaseName, async (client) => {
    if (show) return readShown(client, kind, show);
    const items = await readRecords(client, kind);
    return { count: items.length, items };
  });
}

async function readShown<Item>(
  client: SqlServerClient,
  kind: StockKind<Item>,
  show: NonNullable<DocumentListOptions['show']>,
): Promise<List<Item>> {
  const documents = { ...documentKinds[kind.kind], numbering: DOCUMENT_NUMBERS[kind.kind] };
  const { id, ...place } = await findShownDocument(client, documents, show);
  return { ...place, items: id ? await readRecords(client, kind, { id }) : [] };
}

type Scope =
  | { id: number }
  /** A condition on the document, `d`. */
  | { where: string; values: readonly unknown[] };

/** Which rows are meant, by the id of their document and by their own. */
function getConditions<Item>({ kind, table }: StockKind<Item>, scope: Scope | undefined) {
  const { owner } = documentKinds[kind];
  if (!scope) return { document: '1 = 1', line: '1 = 1', values: [] };
  if ('id' in scope) return { document: 'd.id = $1', line: `l.${owner} = $1`, values: [scope.id] };
  const { where, values } = scope;
  const meant = `SELECT d.id FROM dbo.${table.name} AS d WHERE ${where}`;
  return { document: where, line: `l.${owner} IN (${meant})`, values: [...values] };
}

/** Headers and lines come in one request, never with a parameter for each document. */
export async function readRecords<Item>(
  client: SqlServerClient,
  kind: StockKind<Item>,
  scope?: Scope,
): Promise<Item[]> {
  const { owner } = documentKinds[kind.kind];
  const { table, lines, costs, headerColumns, lineColumns, costColumns = [], toRecord } = kind;
  const conditions = getConditions(kind, scope);
  const { recordsets } = await client.query(
    `SELECT ${columnsOf('d', headerColumns)}, ${stampColumn('d')} FROM dbo.${table.name} AS d WHERE ${conditions.document} ORDER BY d.id;
SELECT ${columnsOf('l', [owner, ...lineColumns])} FROM dbo.${lines.name} AS l
WHERE ${conditions.line} ORDER BY l.${owner}, l.line_no, l.id;
${
  costs
    ? `SELECT ${columnsOf('c', [owner, ...costColumns])} FROM dbo.${costs.name} AS c INNER JOIN dbo.${table.name} AS d ON d.id = c.${owner}
WHERE ${conditions.document} ORDER BY c.${owner}, c.line_no, c.id;`
    : ''
}`,
    conditions.values,
  );
  const [headers = [], ...owned] = recordsets;
  const [linesOf, costsOf] = owned.map((rows) => groupRows(rows, owner));
  return headers.map((row) => {
    const id = String(row.id);
    return toRecord(row, linesOf?.get(id) ?? [], costsOf?.get(id) ?? []);
  });
}
