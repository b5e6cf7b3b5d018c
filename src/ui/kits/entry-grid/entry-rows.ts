/**
 * The lines of a document while people type them: unchanging objects in one array. A change makes a new array and
 * leaves the old one as it was, which is all that Ctrl+Z needs.
 */

import type { Mistyped } from '../../controls/typed-texts.ts';

export interface EntryRow {
  id: number | string;
  /** What cells hold that read a number, a date or the name of a record and got none, by column. */
  mistyped?: Readonly<Record<string, Mistyped>>;
}

/** What a cell makes of its text: fields of its own line, or all lines anew where it concerns others too. */
export type RowChange<Row> = Partial<Row> | ((rows: readonly Row[]) => readonly Row[]);

export interface CellPlace {
  rowId: EntryRow['id'];
  columnId: string;
}

export function changeRow<Row extends EntryRow>(
  rows: readonly Row[],
  rowId: Row['id'],
  change: RowChange<Row>,
): readonly Row[] {
  if (typeof change === 'function') return change(rows);
  const index = rows.findIndex(({ id }) => id === rowId);
  const row = rows[index];
  const fields = Object.keys(change) as (keyof Row)[];
  if (!row || fields.every((field) => row[field] === change[field])) return rows;
  return rows.with(index, { ...row, ...change });
}

/** The cell keeps its text until it is corrected. Undefined: there is nothing to correct. */
export function markMistyped<Row extends EntryRow>(
  rows: readonly Row[],
  { rowId, columnId }: CellPlace,
  cell: Mistyped | undefined,
): readonly Row[] {
  const { [columnId]: before, ...others } = rows.find(({ id }) => id === rowId)?.mistyped ?? {};
  if (!cell && !before) return rows;
  const mistyped = cell ? { ...others, [columnId]: cell } : others;
  const isAny = Object.keys(mistyped).length > 0;
  return changeRow(rows, rowId, { mistyped: isAny ? mistyped : undefined } as Partial<Row>);
}

/** The first cell whose text isn't what it should be. */
export function findMistyped(rows: readonly EntryRow[]): { cell: CellPlace; mistyped: Mistyped } | undefined {
  for (const { id, mistyped = {} } of rows) {
    const [first] = Object.entries(mistyped);
    if (first) return { cell: { rowId: id, columnId: first[0] }, mistyped: first[1] };
  }
  return undefined;
}

/** An id that no line has: answers that are still on their way to a removed line must not meet its successor. */
const nextId = (rows: readonly EntryRow[]): number =>
  1 + rows.reduce((highest, { id }) => Math.max(highest, Number(id) || 0), 0);

/** The grid keeps its length: a blank line comes to the end. */
export function removeRow<Row extends EntryRow>(
  rows: readonly Row[],
  rowId: Row['id'],
  blank: (id: number) => Row,
): readonly Row[] {
  if (rows.length <= 1 || !rows.some(({ id }) => id === rowId)) return rows;
  return [...rows.filter(({ id }) => id !== rowId), blank(nextId(rows))];
}

/** The line stays in its place without its contents. */
export const emptyRow = <Row extends EntryRow>(
  rows: readonly Row[],
  rowId: Row['id'],
  blank: (id: number) => Row,
): readonly Row[] => changeRow(rows, rowId, { ...blank(0), id: rowId, mistyped: undefined } as Partial<Row>);

interface Step<Row> {
  number: number;
  /** The lines before the cell was changed or something deleted. */
  rows: readonly Row[];
  place: CellPlace;
}

const MOST_STEPS = 200;

/** What Ctrl+Z brings back, step by step: one for each changed cell and each Delete. */
export class EntryHistory<Row extends EntryRow> {
  private steps: Step<Row>[] = [];
  private lastNumber = 0;

  /** Answers the number of the step. */
  remember(rows: readonly Row[], place: CellPlace): number {
    this.lastNumber += 1;
    this.steps = [...this.steps.slice(1 - MOST_STEPS), { number: this.lastNumber, rows, place }];
    return this.lastNumber;
  }

  rowsBefore(number: number): readonly Row[] | undefined {
    return this.steps.find((step) => step.number === number)?.rows;
  }

  back(): Step<Row> | undefined {
    return this.steps.pop();
  }

  clear(): void {
    this.steps = [];
  }

  /**
   * What a picker answers belongs to the cell that asked, however much has been typed since: Ctrl+Z for a later cell
   * must not take it away.
   */
  changeStepsAfter(number: number, rowId: Row['id'], change: RowChange<Row>): void {
    this.steps = this.steps.map((step) =>
      step.number <= number ? step : { ...step, rows: changeRow(step.rows, rowId, change) },
    );
  }
}
