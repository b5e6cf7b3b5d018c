/** Room for figures: a name that is cut off can be guessed, an amount can't. */

import { useState } from 'react';

interface FigureColumn<Row> {
  id: string;
  kind?: string;
  width?: number | 'amount';
  value: (row: Row) => string | number;
}

/** What a sign of a figure takes, and the space around it. */
const SIGN_WIDTH = 7.6;
const PADDING = 18;

/** The widths of columns that are too narrow for a figure in view. They stay when it has left it. */
export function useFigureWidths<Row>(
  columns: readonly FigureColumn<Row>[],
  drawn: readonly Row[],
): Partial<Record<string, number>> {
  const [widths, setWidths] = useState<Partial<Record<string, number>>>({});
  const wider: typeof widths = {};
  for (const { id, kind, width, value } of columns) {
    if (kind !== 'num' || typeof width !== 'number') continue;
    const longest = drawn.reduce((length, row) => Math.max(length, String(value(row)).length), 0);
    const needed = Math.ceil(longest * SIGN_WIDTH) + PADDING;
    if (needed > (widths[id] ?? width)) wider[id] = needed;
  }
  if (Object.keys(wider).length > 0) setWidths({ ...widths, ...wider });
  return widths;
}
