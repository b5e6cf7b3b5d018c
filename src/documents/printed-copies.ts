/** Counts how often a document was printed: a second copy says that it is one. */
import { keepPartsProven } from '../data/proven-parts.ts';
import { withCompanyClient } from '../data/clients.ts';
import { getActiveDatabaseName, requireActiveDatabaseName } from '../data/session.ts';
import type { PrintedVariant } from '../contract/invoices.ts';
import { DOCUMENT_TYPES, namesOf } from '../shared/documents/document-kinds.ts';
import { storedNumber, wholeNumber } from '../shared/numbers.ts';

const countsCopies = (variant: string): boolean => variant !== 'opening';

export async function markInvoicePrinted(printed: {
  id?: unknown;
  variant: PrintedVariant;
}): Promise<{ printCount: number }> {
  const id = wholeNumber(printed.id);
  const kind = DOCUMENT_TYPES.find((type) => namesOf(type).variant === printed.variant);
  if (!getActiveDatabaseName() || id <= 0 || !kind || !countsCopies(printed.variant))
    return { printCount: 0 };
  return withCompanyClient(requireActiveDatabaseName(), (client) =>
    keepPartsProven(client, async () => {
      const { rows } = await client.query(
        `UPDATE ${namesOf(kind).table} SET print_count = print_count + 1 WHERE id = $1 RETURNING print_count`,
        [id],
      );
      return { printCount: storedNumber(rows[0]?.print_count) };
    }),
  );
}
