/** From the place that a refusal of the host names to the cell that the user sees. */

import type { RefusedPlace } from '../../../contract/forms.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import type { DocumentProblem } from './document-state.ts';

interface SentLine {
  id: number;
  item?: string;
}

interface SentLines {
  /** That shows them. */
  grid: string;
  /** In their order. What the window has added by itself stands for the field that it comes from. */
  lines: readonly (SentLine | string)[];
}

/** All lines that a save sends, by the name of their list. */
export type SentLists = Readonly<Record<string, SentLines>>;

export function findRefusedCell(
  { field, line = 0, list = 'rows', item }: RefusedPlace,
  sent: SentLists,
): Omit<DocumentProblem, 'message'> {
  if (!line && item === undefined) return { field };
  const isMeant = (one: SentLine | string, index: number) =>
    item === undefined
      ? index === line - 1
      : typeof one === 'object' && normalizeKey(one.item) === normalizeKey(item);
  for (const [name, { grid, lines }] of Object.entries(sent)) {
    const found = item !== undefined || name === list ? lines.find(isMeant) : undefined;
    if (typeof found === 'string') return { field: found };
    if (found) return { grid, cell: { rowId: found.id, columnId: field } };
  }
  return {};
}
