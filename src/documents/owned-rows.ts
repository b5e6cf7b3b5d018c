/** Documents and their lines: written in one request, each list of rows in one parameter, and read side by side. */
import type { SqlServerClient } from '../data/server/client.ts';
import type { Table } from '../schema/engine/form.ts';
import { jsonRows, rowsFrom } from '../schema/engine/json-rows.ts';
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

/** A document with one list of lines. */
export interface OwningTable {
  table: Table;
  lines: Table;
  /** The lines' column with the id of their document. */
  owner: string;
  numberColumn: string;
}

export interface DocumentRows {
  header: Record<string, unknown>;
  lines: readonly object[];
}

const parametersOf = ({ header, lines }: DocumentRows) =>
  [[header], lines].map((rows) => jsonRows(rows, Object.keys(rows[0] ?? {})));

export async function insertDocument(
  client: SqlServerClient,
  { table, lines, owner, numberColumn }: OwningTable,
  number: string,
  given: DocumentRows,
): Promise<number> {
  const rows = { ...given, header: { [numberColumn]: number, ...given.header } };
  const names = Object.keys(rows.header);
  const written = await client.query(
    `DECLARE @written TABLE (id BIGINT);
INSERT INTO dbo.${table.name} (${names.join(', ')}) OUTPUT INSERTED.id INTO @written (id)
SELECT ${names.join(', ')} FROM ${rowsFrom('$1', table, names)} AS r;
${insertOwned('$2', lines, owner, rows.lines)}
SELECT id FROM @written;`,
    parametersOf(rows),
  );
  return Number(written.rows[0]?.id);
}

/** Answers the number that the document has and keeps; null when it is gone, or isn't `editable`. */
export async function replaceDocument(
  client: SqlServerClient,
  { table, lines, owner, numberColumn }: OwningTable,
  id: number,
  rows: DocumentRows,
  editable = '1 = 1',
): Promise<string | null> {
  const names = Object.keys(rows.header);
  const written = await client.query(
    `DECLARE @written TABLE (id BIGINT, number NVARCHAR(255));
UPDATE d SET ${names.map((name) => `${name} = r.${name}`).join(', ')}, updated_at = SYSUTCDATETIME()
OUTPUT INSERTED.id, INSERTED.${numberColumn} INTO @written (id, number)
FROM dbo.${table.name} AS d CROSS JOIN ${rowsFrom('$1', table, names)} AS r
WHERE d.id IN (SELECT id FROM dbo.${table.name} WHERE id = $3 AND ${editable});
DELETE FROM dbo.${lines.name} WHERE ${owner} IN (SELECT id FROM @written);
${insertOwned('$2', lines, owner, rows.lines)}
SELECT number FROM @written;`,
    [...parametersOf(rows), id],
  );
  return written.rows[0] ? cleanText(written.rows[0].number) : null;
}

export { groupRows } from '../schema/engine/json-rows.ts';
