/** The consumed and produced lines of a manufacturing operation, as a save takes them in. */
import { cleanNumber } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';

export interface ManufacturingMaterialLine {
  lineNo: number;
  itemName: string;
  unitName: string;
  quantity: number;
  /** The share of the costs that a produced material bears. */
  allocationPercent: number;
}

export const prepareManufacturingMaterialLine = (
  line: { item?: unknown; unit?: unknown; quantity?: unknown; allocationPercent?: unknown },
  lineNo = 1,
): ManufacturingMaterialLine => ({
  lineNo,
  itemName: cleanText(line.item),
  unitName: cleanText(line.unit),
  quantity: cleanNumber(line.quantity),
  allocationPercent: Math.max(cleanNumber(line.allocationPercent), 0),
});
