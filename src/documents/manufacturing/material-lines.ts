/** The consumed and produced lines of a manufacturing operation, as a save takes them in. */
import { cleanNumber } from '../../shared/numbers.ts';
import { cleanText, round } from '../../shared/values.ts';

/** What becomes 0 in its column is no quantity. */
const QUANTITY_DECIMALS = 6;

export interface PreparedMaterialLine {
  lineNo: number;
  itemName: string;
  /** Tells materials of one name apart. */
  materialId?: unknown;
  unitName: string;
  quantity: number;
  /** The share of the costs that a produced material bears. */
  allocationPercent: number;
}

export const prepareManufacturingMaterialLine = (
  line: {
    item?: unknown;
    materialId?: unknown;
    unit?: unknown;
    quantity?: unknown;
    allocationPercent?: unknown;
  },
  lineNo = 1,
): PreparedMaterialLine => ({
  lineNo,
  itemName: cleanText(line.item),
  materialId: line.materialId,
  unitName: cleanText(line.unit),
  quantity: round(cleanNumber(line.quantity), QUANTITY_DECIMALS),
  allocationPercent: Math.max(cleanNumber(line.allocationPercent), 0),
});
