/** Documents and their lines: written in one request, each list of rows in one parameter, and read side by side. */
import type { SqlServerClient } from '../data/server/client.ts';
import type { Table } from '../schema/engine/form.ts';
import { jsonRows, rowsFrom } from '../schema/engine/json-rows.ts';
import { documentKinds, type DatedDocumentKind } from '../shared/documents/document-kinds.ts';
import { cleanText } from '../shared/values.ts';

/** The rows take the id of their document from `@written`, and theirs in the order of the lines. */
export function insertOwned(
  parameter: string,
  table: Table,
  owner: string,
  rows: readonly object[],
  fixed: Record<string, string> = {},
): string {
  if (!rows[0]) return '';
  const names = Object.keys(rows[0]);
  return `INSERT INTO dbo.${table.name} (${[owner, ...Object.keys(fixed), ...names].join(', ')})
SELECT ${['w.id', ...Object.values(fixed), ...names.map((name) => `r.${name}`)].join(', ')}
FROM @written AS w CROSS JOIN ${rowsFrom(parameter, table, names)} AS r ORDER BY r.line_no;`;
}

export interface OwningTable {
  kind: DatedDocumentKind;
  table: Table;
  lines: Table;
  /** What manufacturing spends beside its materials, and what invoices add and take off. */
  costs?: Table;
  /** Where the costs of several kinds stand in one table: the column of their own, and what names the kind there. */
  costsOwner?: { id: string; kind: Record<string, string> };
}

export interface DocumentRows {
  header: Record<string, unknown>;
  lines: readonly object[];
  costs?: readonly object[];
}

const parametersOf = ({ header, lines, costs = [] }: DocumentRows) =>
  [[header], lines, costs].map((rows) => jsonRows(rows, Object.keys(rows[0] ?? {})));

function insertLines({ kind, lines, costs, costsOwner }: OwningTable, rows: DocumentRows): string {
  const { owner } = documentKinds[kind];
  return [
    insertOwned('$2', lines, owner, rows.lines),
    costs ? insertOwned('$3', costs, costsOwner?.id ?? owner, rows.costs ?? [], costsOwner?.kind) : '',
  ].join('\n');
}

function deleteLines({ kind, lines, costs, costsOwner }: OwningTable): string {
  const { owner } = documentKinds[kind];
  const owned = (column: string) => `${column} IN (SELECT id FROM @written)`;
  const ofKind = Object.entries(costsOwner?.kind ?? {}).map(([column, name]) => `${column} = ${name}`);
  return [
    `DELETE FROM dbo.${lines.name} WHERE ${owned(owner)};`,
    costs &&
      `DELETE FROM dbo.${costs.name} WHERE ${[...ofKind, owned(costsOwner?.id ?? owner)].join(' AND ')};`,
  ]
    .filter(Boolean)
    .join('\n');
}

export async function insertDocument(
  client: SqlServerClient,
  document: OwningTable,
  number: string,
  given: DocumentRows,
): Promise<number> {
  const { kind, table } = document;
  const { numberColumn } = documentKinds[kind];
  const rows = { ...given, header: { [numberColumn]: number, ...given.header } };
  const names = Object.keys(rows.header);
  const written = await client.query(
    `DECLARE @written TABLE (id BIGINT);
INSERT INTO dbo.${table.name} (${names.join(', ')}) OUTPUT INSERTED.id INTO @written (id)
SELECT ${names.join(', ')} FROM ${rowsFrom('$1', table, names)} AS r;
${insertLines(document, rows)}
SELECT id FROM @written;`,
    parametersOf(rows),
  );
  return Number(written.rows[0]?.id);
}

/** Answers the number that the document has and keeps; null when it is gone, or isn't `editable`. */
export async function replaceDocument(
  client: SqlServerClient,
  document: OwningTable,
  id: number,
  rows: DocumentRows,
  editable = '1 = 1',
): Promise<string | null> {
  const { kind, table } = document;
  const { numberColumn } = documentKinds[kind];
  const names = Object.keys(rows.header);
  const written = await client.query(
    `DECLARE @written TABLE (id BIGINT, number NVARCHAR(255));
UPDATE d SET ${names.map((name) => `${name} = r.${name}`).join(', ')}, updated_at = SYSUTCDATETIME()
OUTPUT INSERTED.id, INSERTED.${numberColumn} INTO @written (id, number)
FROM dbo.${table.name} AS d CROSS JOIN ${rowsFrom('$1', table, names)} AS r
WHERE d.id IN (SELECT id FROM dbo.${table.name} WHERE id = $4 AND ${editable});
${deleteLines(document)}
${insertLines(document, rows)}
SELECT number FROM @written;`,
    [...parametersOf(rows), id],
  );
  return written.rows[0] ? cleanText(written.rows[0].number) : null;
}

export { groupRows } from '../schema/engine/json-rows.ts';
