/** The list of movements: of each operation in a period what went in, what came out, and what it cost. */
import type { ManufacturingMovement, ManufacturingOperation } from '../../contract/manufacturing-records.ts';
import { withCompanyClient } from '../../data/clients.ts';
import { parseNumberOrZero } from '../../shared/numbers.ts';
import {
  consumedItemsOf,
  extraCostsTotal,
  inputWarehouseOf,
  outputWarehouseOf,
  producedItemsOf,
} from '../../shared/stock/manufacturing-operations.ts';
import { cleanText } from '../../shared/values.ts';
import { readRecords } from '../stock/read-stock-documents.ts';
import { manufacturingOperationKind } from './operations.ts';

interface Line {
  item: string;
  quantity: string;
  cost?: string;
  total?: string;
}

const sumOf = (lines: readonly Line[], value: (line: Line) => number): number =>
  lines.reduce((sum, line) => sum + value(line), 0);

const materialsOf = (lines: readonly Line[]) => ({
  names: lines
    .map(({ item }) => cleanText(item))
    .filter(Boolean)
    .join('، '),
  quantity: sumOf(lines, ({ quantity }) => parseNumberOrZero(quantity)),
});

const valueOf = ({ total, quantity, cost }: Line): number =>
  parseNumberOrZero(total) || parseNumberOrZero(quantity) * parseNumberOrZero(cost);

function toMovement(operation: ManufacturingOperation): ManufacturingMovement {
  const consumed: readonly Line[] = consumedItemsOf<Line>(operation);
  return {
    id: operation.id,
    number: operation.operationNumber,
    date: operation.operationDate,
    outputWarehouse: outputWarehouseOf(operation),
    inputWarehouse: inputWarehouseOf(operation),
    consumed: materialsOf(consumed),
    produced: materialsOf(producedItemsOf<Line>(operation)),
    materialCost: sumOf(consumed, valueOf),
    extraCosts: extraCostsTotal(operation),
    notes: operation.notes,
  };
}

const orderOf = ({ operationDate, createdAt, id }: ManufacturingOperation): string =>
  [operationDate, createdAt, id].join('-');

/** The newest first. */
export const toMovements = (operations: readonly ManufacturingOperation[]): ManufacturingMovement[] =>
  operations
    .map((operation) => ({ operation, order: orderOf(operation) }))
    .sort((one, other) => (one.order < other.order ? 1 : -1))
    .map(({ operation }) => toMovement(operation));

/** Only what the list shows: the other columns would take a third of the time. */
const listedKind = {
  ...manufacturingOperationKind,
  headerColumns: [
    'id',
    'operation_number',
    'operation_date',
    'warehouse_name',
    'output_warehouse_name',
    'input_warehouse_name',
    'notes',
    'created_at',
  ],
  lineColumns: ['line_no', 'line_type', 'item_name', 'quantity', 'cost', 'line_total'],
  costColumns: ['amount', 'amount_base'],
};

/** Both ends of the period count. */
export const readManufacturingMovements = (
  databaseName: string,
  { fromDate, toDate }: { fromDate: string; toDate: string },
): Promise<ManufacturingMovement[]> =>
  withCompanyClient(databaseName, async (client) => {
    const period = { where: 'd.operation_date BETWEEN $1::date AND $2::date', values: [fromDate, toDate] };
    return toMovements(await readRecords(client, listedKind, period));
  });
