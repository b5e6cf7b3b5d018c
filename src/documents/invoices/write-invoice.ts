/** Writes the rows of one invoice. What it adds and takes off stands in one table for all kinds. */
import type { SqlServerClient } from '../../data/server/client.ts';
import { invoiceAccountLines } from '../../schema/invoices.ts';
import { insertDocument, replaceDocument, type DocumentRows, type OwningTable } from '../owned-rows.ts';
import type { StoredAccountLine } from './invoice-accounts.ts';
import type { InvoiceKind } from './invoice-kinds.ts';

export interface InvoiceRows extends DocumentRows {
  lines: Record<string, unknown>[];
  costs: StoredAccountLine[];
}

const owning = ({ kind, table, lines, posting }: InvoiceKind): OwningTable => ({
  kind,
  table,
  lines,
  costs: invoiceAccountLines,
  costsOwner: { id: 'document_id', kind: { document_type: `N'${posting}'` } },
});

export const insertInvoice = (
  client: SqlServerClient,
  kind: InvoiceKind,
  invoiceNumber: string,
  rows: InvoiceRows,
): Promise<number> => insertDocument(client, owning(kind), invoiceNumber, rows);

/** Answers the number that the invoice has and keeps. */
export async function replaceInvoice(
  client: SqlServerClient,
  kind: InvoiceKind,
  id: number,
  rows: InvoiceRows,
): Promise<string> {
  const invoiceNumber = await replaceDocument(client, owning(kind), id, rows);
  if (invoiceNumber === null) throw new Error(kind.messages.vanished);
  return invoiceNumber;
}
