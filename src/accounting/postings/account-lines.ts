/** The account lines of stored invoices, with what their percentages are of. */
import type { SqlRow } from '../../data/server/client.ts';
import { groupRows, listed } from '../../schema/engine/json-rows.ts';
import type { PostedDocumentKind } from '../../shared/documents/posting-rules.ts';
import { cleanText } from '../../shared/values.ts';
import type { StoredInvoiceAccountLine } from './build-posting.ts';

/** Two results, for the invoices whose ids the parameter lists. The goods' gross is summed only where a percentage may be of it. */
export function readAccountLines({ linesTable, sourceType }: PostedDocumentKind, parameter: string): string {
  const ofInvoices = `dbo.invoice_account_lines AS a
WHERE a.document_type = N'${sourceType}' AND a.document_id IN ${listed(parameter)}`;
  return `SELECT a.document_id, a.account_id, a.account_label, a.counter_account_id, a.counter_account_label, a.discount_amount,
  a.discount_percent, a.addition_amount, a.addition_percent, a.statement
FROM ${ofInvoices} ORDER BY a.document_id, a.line_no, a.id;
SELECT l.invoice_id, SUM(CAST(l.quantity * l.price AS NUMERIC(24, 4))) AS gross
FROM dbo.${linesTable} AS l
WHERE l.invoice_id IN (
  SELECT a.document_id FROM ${ofInvoices} AND (a.discount_percent > 0 OR a.addition_percent > 0)
) GROUP BY l.invoice_id;`;
}

const toAccountLine = (row: SqlRow): StoredInvoiceAccountLine => ({
  accountId: row.account_id as string | null,
  accountLabel: cleanText(row.account_label),
  counterAccountId: row.counter_account_id as string | null,
  counterAccountLabel: cleanText(row.counter_account_label),
  discountAmount: row.discount_amount,
  discountPercent: row.discount_percent,
  additionAmount: row.addition_amount,
  additionPercent: row.addition_percent,
  statement: cleanText(row.statement),
});

/** By the id of an invoice; `subtotal` stands for a gross that nobody needed. */
export function createAccountLineReader(lines: readonly SqlRow[], gross: readonly SqlRow[]) {
  const linesOf = groupRows(lines, 'document_id');
  const grossOf = new Map(gross.map((row) => [String(row.invoice_id), row.gross]));
  return (invoiceId: string, subtotal: unknown) => ({
    accountLines: (linesOf.get(invoiceId) ?? []).map(toAccountLine),
    grossSubtotal: grossOf.get(invoiceId) ?? subtotal,
  });
}
