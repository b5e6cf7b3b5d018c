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
/** As `--unit-w` has them. */
const CURRENCY_WIDTH = 36;
const UNIT_WIDTH = 62;
const PADDING = 18;

export function widthOfFigure(figure: string): number {
  const digits = figure.replace(/\D/g, '').length;
  return Math.ceil(digits * DIGIT_WIDTH + (figure.length - digits) * SIGN_WIDTH) + PADDING;
}

interface Widened {
  width: number;
  /** The row whose figure needs it. */
  key: string | number;
}

/** The widths of columns that are too narrow for a figure in view. They stay when it has left it, and go when it is corrected. */
export function useFigureWidths<Row, Column extends FigureColumn>(
  columns: readonly Column[],
  drawn: readonly Row[],
  figureOf: (column: Column, row: Row) => string | number,
  keyOf: (row: Row) => string | number,
  /** Cells don't move beneath the hand that types a long figure anew. */
  typedColumn?: string,
): Partial<Record<string, number>> {
  const [widened, setWidened] = useState<ReadonlyMap<string, Widened>>(new Map());
  const next = new Map(widened);
  let isChanged = false;
  for (const column of columns) {
    const { id, kind, width, unit } = column;
    if (kind !== 'num' || typeof width !== 'number') continue;
    const beside = unit ? (id === 'quantity' ? UNIT_WIDTH : CURRENCY_WIDTH) : 0;
    const before = widened.get(id);
    const isStillSeen = before && id !== typedColumn && drawn.some((row) => keyOf(row) === before.key);
    let widest: Widened | undefined = isStillSeen ? undefined : before;
    for (const row of drawn) {
      const figure = widthOfFigure(String(figureOf(column, row)));
      const needed = figure + beside;
      if (figure > PADDING && needed > (widest?.width ?? width)) widest = { width: needed, key: keyOf(row) };
    }
    if (widest?.width === before?.width) continue;
    isChanged = true;
    if (widest) next.set(id, widest);
    else next.delete(id);
  }
  if (isChanged) setWidened(next);
  return Object.fromEntries([...widened].map(([id, { width }]) => [id, width]));
}
