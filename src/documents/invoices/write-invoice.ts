/** Writes the rows of one invoice in one request, each list of rows in one parameter. */
import type { SqlServerClient } from '../../data/server/client.ts';
import { jsonRows, rowsFrom } from '../../schema/engine/json-rows.ts';
import { invoiceAccountLines } from '../../schema/invoices.ts';
import { cleanText } from '../../shared/values.ts';
import { insertOwned } from '../owned-rows.ts';
import type { StoredAccountLine } from './invoice-accounts.ts';
import type { InvoiceKind } from './invoice-kinds.ts';

type Row = Record<string, unknown>;

export interface InvoiceRows {
  header: Row;
  lines: Row[];
  accountLines: StoredAccountLine[];
}

const insertLines = (kind: InvoiceKind, { lines, accountLines }: InvoiceRows): string =>
  [
    insertOwned('$2', kind.lines, 'invoice_id', lines),
    insertOwned('$3', invoiceAccountLines, 'document_id', accountLines, {
      document_type: `N'${kind.posting}'`,
    }),
  ].join('\n');

const parametersOf = ({ header, lines, accountLines }: InvoiceRows) =>
  [[header], lines, accountLines].map((rows: object[]) => jsonRows(rows, Object.keys(rows[0] ?? {})));

export async function insertInvoice(
  client: SqlServerClient,
  kind: InvoiceKind,
  invoiceNumber: string,
  given: InvoiceRows,
): Promise<number> {
  const rows = { ...given, header: { invoice_number: invoiceNumber, ...given.header } };
  const names = Object.keys(rows.header);
  const written = await client.query(
    `DECLARE @written TABLE (id BIGINT);
INSERT INTO dbo.${kind.table.name} (${names.join(', ')}) OUTPUT INSERTED.id INTO @written (id)
SELECT ${names.join(', ')} FROM ${rowsFrom('$1', kind.table, names)} AS r;
${insertLines(kind, rows)}
SELECT id FROM @written;`,
    parametersOf(rows),
  );
  return Number(written.rows[0]?.id);
}

/** Answers the number that the invoice has and keeps. */
export async function replaceInvoice(
  client: SqlServerClient,
  kind: InvoiceKind,
  id: number,
  rows: InvoiceRows,
): Promise<string> {
  const names = Object.keys(rows.header);
  const written = await client.query(
    `DECLARE @written TABLE (id BIGINT, invoice_number NVARCHAR(255));
UPDATE d SET ${names.map((name) => `${name} = r.${name}`).join(', ')}, updated_at = SYSUTCDATETIME()
OUTPUT INSERTED.id, INSERTED.invoice_number INTO @written (id, invoice_number)
FROM dbo.${kind.table.name} AS d CROSS JOIN ${rowsFrom('$1', kind.table, names)} AS r WHERE d.id = $4;
DELETE FROM dbo.${kind.lines.name} WHERE invoice_id = $4;
DELETE FROM dbo.invoice_account_lines WHERE document_type = N'${kind.posting}' AND document_id = $4;
${insertLines(kind, rows)}
SELECT invoice_number FROM @written;`,
    [...parametersOf(rows), id],
  );
  if (!written.rows[0]) throw new Error(kind.messages.vanished);
  return cleanText(written.rows[0].invoice_number);
}
