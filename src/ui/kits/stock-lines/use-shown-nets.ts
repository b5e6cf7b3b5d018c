/** What the whole document makes of each line, for the columns that show it. */

import { useMemo } from 'react';
import type { NetsOf } from './line-columns.ts';
import type { InvoicePattern } from './stock-line.ts';

/** Stays the same where no column shows it: rows are then not drawn anew when another line changes. */
export function useShownNets<Line extends { id: number }>(
  pattern: InvoicePattern | null,
  rows: readonly { id: number; itemNet: number; itemTaxNet: number }[],
): NetsOf<Line> {
  const isShown = pattern?.visibleFields.some((field) => field === 'itemNet' || field === 'itemTaxNet');
  const nets = isShown ? rows : null;
  return useMemo(() => {
    const byId = new Map(nets?.map((row) => [row.id, row]));
    return ({ id }) => byId.get(id);
  }, [nets]);
}
