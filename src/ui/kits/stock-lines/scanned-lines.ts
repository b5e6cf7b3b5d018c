/** Goods that were read with a barcode scanner: each is a line of its own, or one more in the line that has them. */

import type { MaterialCard } from '../../../contract/records.ts';
import { formatRateText } from '../../../shared/formats.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { cleanNumber } from '../../../shared/numbers.ts';
import { changeRow, markMistyped, type EntryRow } from '../entry-grid/entry-rows.ts';
import type { MaterialLine } from './stock-line.ts';

/** A whole number or barcode: a scanner reads no parts. */
export const findScanned = (materials: readonly MaterialCard[], text: string): MaterialCard | undefined => {
  const wanted = normalizeKey(text);
  return materials.find(({ materialNumber, barcodes }) =>
    [materialNumber, ...barcodes].some((own) => normalizeKey(own) === wanted),
  );
};

/** Whether the last digit is the one that follows from the others, as in all barcodes of shops: no amount of money is so by chance. */
export function isShopCode(text: string): boolean {
  if (!/^(\d{8}|\d{12,14})$/.test(text)) return false;
  const sum = [...text].reverse().reduce((sum, digit, index) => sum + Number(digit) * (index % 2 ? 3 : 1), 0);
  return sum % 10 === 0;
}

export interface ScannedLines<Line> {
  isFree: (line: Line) => boolean;
  /** What a free line becomes with the material. */
  take: (line: Line, material: MaterialCard) => Partial<Line>;
  withQuantity: (line: Line, quantity: string, material: MaterialCard) => Partial<Line>;
  /** The line that counts one more. */
  findCounted?: (lines: readonly Line[], material: MaterialCard) => Line | undefined;
}

interface AfterScan<Line> {
  lines: readonly Line[];
  /** Where it stands now. */
  rowId: Line extends { id: infer Id } ? Id : never;
  isCounted: boolean;
}

/** Without a material the line keeps what was read, marked, until somebody says what it is. Undefined: no line is free. */
export function withScanned<Line extends MaterialLine & EntryRow>(
  lines: readonly Line[],
  text: string,
  material: MaterialCard | undefined,
  rules: ScannedLines<Line>,
): AfterScan<Line> | undefined {
  const counted = material && rules.findCounted?.(lines, material);
  if (counted) {
    const quantity = formatRateText(cleanNumber(counted.quantity) + 1);
    const changed = changeRow(lines, counted.id, rules.withQuantity(counted, quantity, material));
    return { lines: changed, rowId: counted.id as never, isCounted: true };
  }
  const free = lines.find((line) => rules.isFree(line) && !line.mistyped);
  if (!free) return undefined;
  const rowId = free.id as never;
  if (!material) {
    const named = changeRow(lines, free.id, { item: text } as Partial<Line>);
    const place = { rowId: free.id, columnId: 'item' };
    return { lines: markMistyped(named, place, { text, reads: 'record' }), rowId, isCounted: false };
  }
  const taken = { ...free, ...rules.take(free, material) };
  const line = { ...taken, ...rules.withQuantity(taken, '1', material) };
  return { lines: changeRow(lines, free.id, line), rowId, isCounted: false };
}
