/** What the whole document makes of each line, for the columns that show it. */

import { useMemo } from 'react';
import {
  INVOICE_OPTIONAL_COLUMNS,
  type OptionalColumn,
} from '../../../shared/documents/document-vocabulary.ts';
import type { InvoicePattern } from './stock-line.ts';

const columns: Partial<Record<string, OptionalColumn>> = INVOICE_OPTIONAL_COLUMNS;

/** Stays the same where no column shows it: rows are then not drawn anew when another line changes. */
export function useShownNets<Row extends { id: number }>(
  pattern: InvoicePattern | null,
  rows: readonly Row[],
): (line: { id: number }) => Row | undefined {
  const isShown = pattern?.visibleFields.some((field) => columns[field]?.readOnly);
  const nets = isShown ? rows : null;
  return useMemo(() => {
    const byId = new Map(nets?.map((row) => [row.id, row]));
    return ({ id }) => byId.get(id);
  }, [nets]);
}
