/** Writes the rows of one entry in one request, however many lines it has. */
import type { SqlServerClient } from '../../data/server/client.ts';
import { jsonRows, rowsFrom } from '../../schema/engine/json-rows.ts';
import { cleanText } from '../../shared/values.ts';
import { insertOwned } from '../owned-rows.ts';
import type { EntryKind } from './entry-kinds.ts';

type Row = Record<string, unknown>;

export interface EntryRows {
  header: Row;
  lines: (Row & { account_id: number })[];
}

const parametersOf = ({ header, lines }: EntryRows) =>
  [[header], lines].map((rows: object[]) => jsonRows(rows, Object.keys(rows[0] ?? {})));

export async function insertEntry(
  client: SqlServerClient,
  { entries, lines }: EntryKind,
  entryNumber: string,
  given: EntryRows,
): Promise<{ id: number; entryNumber: string }> {
  const rows = { ...given, header: { entry_number: entryNumber, ...given.header } };
  const names = Object.keys(rows.header);
  const written = await client.query(
    `DECLARE @written TABLE (id BIGINT);
INSERT INTO dbo.${entries.name} (${names.join(', ')}) OUTPUT INSERTED.id INTO @written (id)
SELECT ${names.join(', ')} FROM ${rowsFrom('$1', entries, names)} AS r;
${insertOwned('$2', lines, 'entry_id', rows.lines)}
SELECT id FROM @written;`,
    parametersOf(rows),
  );
  return { id: Number(written.rows[0]?.id), entryNumber };
}

/** Answers the number that the entry has and keeps. */
export async function replaceEntry(
  client: SqlServerClient,
  { entries, lines, editable, refusals }: EntryKind,
  id: number,
  rows: EntryRows,
): Promise<string> {
  const names = Object.keys(rows.header);
  const written = await client.query(
    `DECLARE @written TABLE (id BIGINT, entry_number NVARCHAR(255));
UPDATE e SET ${names.map((name) => `${name} = r.${name}`).join(', ')}, updated_at = SYSUTCDATETIME()
OUTPUT INSERTED.id, INSERTED.entry_number INTO @written (id, entry_number)
FROM dbo.${entries.name} AS e CROSS JOIN ${rowsFrom('$1', entries, names)} AS r
WHERE e.id IN (SELECT id FROM dbo.${entries.name} WHERE id = $3 AND ${editable});
DELETE FROM dbo.${lines.name} WHERE entry_id IN (SELECT id FROM @written);
${insertOwned('$2', lines, 'entry_id', rows.lines)}
SELECT entry_number FROM @written;`,
    [...parametersOf(rows), id],
  );
  if (!written.rows[0]) throw new Error(refusals.vanished);
  return cleanText(written.rows[0].entry_number);
}
