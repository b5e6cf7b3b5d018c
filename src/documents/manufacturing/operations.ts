/** Manufacturing operations as they are stored, and as windows ask for them. */
import type { DocumentListOptions } from '../../contract/document-lists.ts';
import type {
  ManufacturingExtraCost,
  ManufacturingMaterialLine,
  ManufacturingOperation,
} from '../../contract/manufacturing-records.ts';
import { stampIn } from '../../data/saving/record-stamps.ts';
import type { SqlRow } from '../../data/server/client.ts';
import { getBaseCurrencyName } from '../../data/session.ts';
import {
  manufacturingOperationExtraCosts,
  manufacturingOperationMaterials,
  manufacturingOperations,
} from '../../schema/manufacturing.ts';
import { formatDatabaseDate, toIsoTimestamp } from '../../shared/dates.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { DEFAULT_WORKSHOP_WAREHOUSE } from '../../shared/stock/manufacturing-operations.ts';
import { cleanText } from '../../shared/values.ts';
import { readStockDocuments } from '../stock/read-stock-documents.ts';
import type { StockKind } from '../stock/stock-kind.ts';
import { cellText, idOrEmpty, rateText } from '../stored-cells.ts';

/**
 * Whatever is not 'output' counts as consumed, so a line of an unforeseen type shows up among the
 * materials instead of dropping out of the record.
 */
export const isProduct = (row: SqlRow): boolean => cleanText(row.line_type) === 'output';

/**
 * Works for both kinds of line. A share is passed on for products only; a consumed line gets an
 * empty text whatever its column holds. A line number of zero becomes 1.
 */
const toLine = (row: SqlRow): ManufacturingMaterialLine => ({
  id: storedNumber(row.line_no) || 1,
  item: cleanText(row.item_name),
  materialId: idOrEmpty(row.material_id),
  unit: cleanText(row.unit_name),
  quantity: cellText(row.quantity),
  allocationPercent: isProduct(row) ? cellText(row.allocation_percent) : '',
  cost: cellText(row.cost),
  total: cellText(row.line_total),
});

/**
 * The id is the place in the list, from 1, and not a stored key, so it shifts when an earlier cost
 * goes. Both amounts fall back to the plain amount only where their own column is null: a stored 0
 * stays 0. A cost without a currency name is shown in the base currency.
 */
const toExtraCost = (row: SqlRow, index: number): ManufacturingExtraCost => ({
  id: index + 1,
  description: cleanText(row.description),
  account: cleanText(row.account_label),
  accountId: idOrEmpty(row.account_id),
  amount: cellText(row.amount_foreign ?? row.amount),
  amountBase: storedNumber(row.amount_base ?? row.amount),
  currencyName: cleanText(row.currency_name) || getBaseCurrencyName(),
  equivalentRate: rateText(row.equivalent_rate),
  exchangeRate: rateText(row.exchange_rate),
});

/**
 * One object serves every operation that lacks a line of either kind, so it must not be changed in
 * place.
 */
const nothing = { item: '', unit: '', quantity: '' };

/** Operations from when there was one warehouse know that one alone. */
const toWarehouses = (row: SqlRow) => {
  const id = idOrEmpty(row.warehouse_id);
  // The default name is settled first, because the output and input names below fall back on it.
  const name = cleanText(row.warehouse_name) || DEFAULT_WORKSHOP_WAREHOUSE;
  // Ids and names fall back each on their own. With warehouse 3 and no others stored, output and
  // input both get 3 and its name; with output 5 stored as well, only input takes 3.
  return {
    warehouseId: id,
    warehouseName: name,
    outputWarehouseId: idOrEmpty(row.output_warehouse_id) || id,
    outputWarehouseName: cleanText(row.output_warehouse_name) || name,
    inputWarehouseId: idOrEmpty(row.input_warehouse_id) || id,
    inputWarehouseName: cleanText(row.input_warehouse_name) || name,
  };
};

/**
 * Tells readStockDocuments which tables and columns to read and how to make a record of them.
 * Header columns follow the schema, while the line and cost lists are kept by hand: they name what
 * isProduct, toLine and toExtraCost read, so a mapper that needs another column needs it added
 * there too.
 */
export const manufacturingOperationKind: StockKind<ManufacturingOperation> = {
  kind: 'manufacturing-operation',
  table: manufacturingOperations,
  lines: manufacturingOperationMaterials,
  costs: manufacturingOperationExtraCosts,
  headerColumns: Object.keys(manufacturingOperations.columns).filter((name) => name !== 'updated_at'),
  lineColumns: [
    'line_no',
    'line_type',
    'item_name',
    'material_id',
    'unit_name',
    'quantity',
    'allocation_percent',
    'cost',
    'line_total',
  ],
  costColumns: [
    'description',
    'account_label',
    'account_id',
    'amount',
    'amount_foreign',
    'amount_base',
    'currency_name',
    'equivalent_rate',
    'exchange_rate',
  ],
  // The first line of each kind stands in the record twice, in its list and as the single item,
  // and both are the same object. A blank posting status reads as 'posted', the same word that the
  // writing of actuals puts in.
  toRecord: (row, lines, costs) => {
    // The split has to be made on the stored rows, since the lines that toLine returns no longer
    // carry their type.
    const consumedItems = lines.filter((line) => !isProduct(line)).map(toLine);
    const producedItems = lines.filter(isProduct).map(toLine);
    return {
      id: Number(row.id),
      operationNumber: cleanText(row.operation_number),
      operationDate: formatDatabaseDate(row.operation_date),
      ...toWarehouses(row),
      inputPatternId: cleanText(row.input_pattern_id),
      outputPatternId: cleanText(row.output_pattern_id),
      notes: cleanText(row.notes),
      bomId: idOrEmpty(row.bom_id),
      productionOrderId: idOrEmpty(row.production_order_id),
      plannedInputQuantity: cellText(row.planned_input_quantity),
      plannedOutputQuantity: cellText(row.planned_output_quantity),
      scrapQuantity: cellText(row.scrap_quantity),
      plannedCost: cellText(row.planned_cost),
      actualCost: cellText(row.actual_cost),
      varianceCost: cellText(row.variance_cost),
      yieldPercent: cellText(row.yield_percent),
      postingStatus: cleanText(row.posting_status) || 'posted',
      createdAt: toIsoTimestamp(row.created_at),
      ...stampIn(row),
      consumedItems,
      producedItems,
      consumedItem: consumedItems[0] ?? nothing,
      producedItem: producedItems[0] ?? nothing,
      extraCosts: costs.map(toExtraCost),
    };
  },
  refusals: {
    vanished: 'The manufacturing operation was deleted or changed by another user',
    nothingToDelete: 'No saved manufacturing operation to delete',
    notFound: 'Manufacturing operation was not found',
  },
};

/**
 * Renames the page's items to operations and hands on whatever else the list reader answers as it
 * is.
 */
export async function readManufacturingOperationsFromDatabase(
  databaseName: string,
  options?: DocumentListOptions,
) {
  const { items, ...list } = await readStockDocuments(databaseName, manufacturingOperationKind, options);
  return { ...list, operations: items };
}
