/** Room for figures: a name that is cut off can be guessed, an amount can't. */

import { useState } from 'react';

interface FigureColumn {
  id: string;
  kind?: string;
  width?: number | 'amount';
  /** What the figure counts stands beside it. */
  unit?: unknown;
}

const DIGIT_WIDTH = 8.5;
const SIGN_WIDTH = 5;
const UNIT_WIDTH = 36;
const PADDING = 18;

function widthOf(figure: string): number {
  const digits = figure.replace(/\D/g, '').length;
  return Math.ceil(digits * DIGIT_WIDTH + (figure.length - digits) * SIGN_WIDTH) + PADDING;
}

/** The widths of columns that are too narrow for a figure in view. They stay when it has left it. */
export function useFigureWidths<Row, Column extends FigureColumn>(
  columns: readonly Column[],
  drawn: readonly Row[],
  figureOf: (column: Column, row: Row) => string | number,
): Partial<Record<string, number>> {
  const [widths, setWidths] = useState<Partial<Record<string, number>>>({});
  const wider: typeof widths = {};
  for (const column of columns) {
    const { id, kind, width, unit } = column;
    if (kind !== 'num' || typeof width !== 'number') continue;
    const widest = drawn.reduce((most, row) => Math.max(most, widthOf(String(figureOf(column, row)))), 0);
    const needed = widest + (unit ? UNIT_WIDTH : 0);
    if (needed > (widths[id] ?? width) && widest > PADDING) wider[id] = needed;
  }
  if (Object.keys(wider).length > 0) setWidths({ ...widths, ...wider });
  return widths;
}
