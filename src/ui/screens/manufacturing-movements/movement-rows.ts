/** One row for each manufacturing operation of a period: what went in, what came out, and what it cost. */

import type { ManufacturingOperation } from '../../../contract/manufacturing-records.ts';
import { formatAmount } from '../../../shared/formats.ts';
import { parseNumberOrZero } from '../../../shared/numbers.ts';
import {
  consumedItemsOf,
  extraCostsTotal,
  inputWarehouseOf,
  outputWarehouseOf,
  producedItemsOf,
} from '../../../shared/stock/manufacturing-operations.ts';
import { cleanText } from '../../../shared/values.ts';

interface Materials {
  names: string;
  quantity: string;
}

export interface MovementRow {
  id: number;
  number: string;
  date: string;
  outputWarehouse: string;
  inputWarehouse: string;
  consumed: Materials;
  produced: Materials;
  /** In the currency of the company, as the costs beside the materials. */
  materialCost: number;
  extraCosts: number;
  notes: string;
}

interface Line {
  item: string;
  quantity: string;
  cost?: string;
  total?: string;
}

const sumOf = (lines: readonly Line[], value: (line: Line) => number): number =>
  lines.reduce((sum, line) => sum + value(line), 0);

const materialsOf = (lines: readonly Line[]): Materials => ({
  names:
    lines
      .map(({ item }) => cleanText(item))
      .filter(Boolean)
      .join('، ') || '-',
  quantity: formatAmount(sumOf(lines, ({ quantity }) => parseNumberOrZero(quantity))) || '-',
});

const valueOf = ({ total, quantity, cost }: Line): number =>
  parseNumberOrZero(total) || parseNumberOrZero(quantity) * parseNumberOrZero(cost);

const orderOf = ({ operationDate, createdAt, id }: ManufacturingOperation): string =>
  [operationDate, createdAt, id].join('-');

/** The newest first. */
export function movementRows(
  operations: readonly ManufacturingOperation[],
  { fromDate, toDate }: { fromDate: string; toDate: string },
): MovementRow[] {
  return operations
    .map((operation, index) => ({
      operation,
      order: orderOf(operation),
      date: cleanText(operation.operationDate),
      position: index + 1,
    }))
    .filter(({ date }) => date !== '' && date >= fromDate && date <= toDate)
    .sort((one, other) => (one.order < other.order ? 1 : -1))
    .map(({ operation, date, position }) => {
      const consumed: readonly Line[] = consumedItemsOf<Line>(operation);
      return {
        id: operation.id,
        number: cleanText(operation.operationNumber) || String(position),
        date,
        outputWarehouse: outputWarehouseOf(operation),
        inputWarehouse: inputWarehouseOf(operation),
        consumed: materialsOf(consumed),
        produced: materialsOf(producedItemsOf<Line>(operation)),
        materialCost: sumOf(consumed, valueOf),
        extraCosts: extraCostsTotal(operation),
        notes: cleanText(operation.notes),
      };
    });
}
