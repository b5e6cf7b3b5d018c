/** What stands in the warehouses, what it is worth, and what was earned with it: from the documents of this desktop. */
import type { InventoryProfitReport } from '../../contract/stock-reports.ts';
import type { InventoryValuationRow } from '../../contract/engine-reports.ts';
import {
  replayMovingWeightedAverage,
  type StockCostMovement,
  type StockReplay,
} from '../../inventory/moving-average.ts';
import { summarizeInventoryProfitRows } from '../../inventory/profit-summary.ts';
import {
  buildMaterialCatalog,
  COSTING_EPSILON as EPSILON,
  getWarehouseIdentity,
  normalizeMaterialQuantity,
  roundNumber,
  STOCK_SOURCE_TYPES,
  type MaterialCatalog,
  type StockCostEvent,
  type StockCostSourceType,
} from '../../inventory/stock-events.ts';
import { documentKinds } from '../../shared/documents/document-kinds.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, readField, round } from '../../shared/values.ts';
import {
  baseCurrencyOf,
  byId,
  firstPresent,
  firstText,
  isWithin,
  isoDate,
  linesOf,
  readAmount,
  recordRows,
  storedRate,
  type LocalCollections,
  type LocalReportOptions,
  type LocalRecord,
} from './collections.ts';

// ── lines as the events that costing works on ────────────────────────────────────────────────────────────────

const STOCK_KINDS = [
  'beginning-inventory',
  'purchase-invoice',
  'return-purchase-invoice',
  'transfer-operation',
  'manufacturing-operation',
  'sales-invoice',
  'return-sales-invoice',
] as const;

/** Only goods that come in from outside bring their cost along. */
const hasOwnCost = (sourceType: StockCostSourceType): boolean =>
  sourceType === 'opening' || sourceType === 'purchase';

/**
 * A transfer names two warehouses, told apart by these prefixes: transfer_out reads
 * from_warehouse_id, transfer_in to_warehouse_id. Source types not listed here read the plain
 * column.
 */
const warehouseSides: Partial<Record<StockCostSourceType, string>> = {
  transfer_out: 'from_',
  transfer_in: 'to_',
};

/**
 * The order of the names decides: a line with cost 5 and price 8 counts as 5. The amount is per
 * entered unit and in the document's currency. The manufacturing variance reads its lines through
 * this too.
 */
export const explicitLineCost = (line: LocalRecord): number =>
  storedNumber(firstPresent(line, 'cost', 'price', 'unitCost', 'unitPrice'));

/**
 * Without any extra costs the sum is 0.
 */
export const extraCostsOf = (operation: LocalRecord): number =>
  linesOf(operation, 'extraCosts').reduce(
    (sum, row) => sum + storedNumber(firstPresent(row, 'amount', 'cost', 'total')),
    0,
  );

/**
 * Taken from the list itself, so a kind added there is at once accepted here.
 */
type StockKind = (typeof STOCK_KINDS)[number];

/** There are ten times as many lines as documents: what they share is read once. */
function makeInventoryEvents(
  kind: StockKind,
  sourceType: StockCostSourceType,
  document: LocalRecord,
  lines: readonly LocalRecord[],
  catalog: MaterialCatalog,
): StockCostEvent[] {
  const { direction, priority: sourcePriority, subOrder } = STOCK_SOURCE_TYPES[sourceType];
  const { dateColumn, numberColumn } = documentKinds[kind];
  const documentId = cleanText(document.id);
  const sourceNumber = cleanText(readField(document, numberColumn));
  const postingDate = isoDate(readField(document, dateColumn));
  const createdAt = cleanText(document.createdAt);
  const side = warehouseSides[sourceType] ?? '';
  // The fallback to the document's own field applies when the column is null or undefined; an
  // empty string is kept as it is.
  const { warehouseId, warehouseName, warehouseKey } = getWarehouseIdentity({
    warehouse_id: readField(document, `${side}warehouse_id`) ?? document.warehouseId,
    warehouse_name: readField(document, `${side}warehouse_name`) ?? document.warehouseName,
  });
  const currencyName = cleanText(document.currencyName);
  // One rate for the whole document, as no line is passed; a rate on a line has no effect on stock
  // costs.
  const exchangeRate = storedRate(document);
  const hasExplicitUnitCost = hasOwnCost(sourceType);
  const explicitCostSource = hasExplicitUnitCost ? `${sourceType}-document-cost` : '';
  const isManufacturing = kind === 'manufacturing-operation';
  // Inputs and outputs of one operation share this key, which is how they can be brought together
  // again. For other kinds it stays empty.
  const manufacturingGroupKey = isManufacturing ? `manufacturing:${documentId}` : '';
  // The extra costs of the whole operation, repeated on each of its events. Adding them up over
  // the events would count them several times.
  const extraCostBase = isManufacturing ? extraCostsOf(document) : 0;

  return lines.map((line, index) => {
    // A line without an id goes by its position, counted from 1. The keys below are built on this,
    // so it has to be unique within the document.
    const sourceLineId = firstText(firstPresent(line, 'id', 'lineId')) || String(index + 1);
    const sourceCostKey = `${sourceType}:${documentId}:${sourceLineId}`;
    const material = normalizeMaterialQuantity(line, catalog);
    const enteredCost = explicitLineCost(line);
    // The cost is turned into base currency and then brought down to the base unit: 24 for a box
    // of 12 at rate 1.5 is 36 a box, so 3 a piece. The same figure serves as explicit and as
    // fallback cost, and hasExplicitUnitCost tells the two uses apart.
    const unitCostBase = roundNumber((enteredCost * exchangeRate) / material.conversionFactor);
    // Spread into so many fields, the material would take longer than all the rest.
    return {
      movementKey: `${sourceCostKey}:${subOrder}`,
      sourceType,
      sourceId: documentId,
      documentId,
      sourceLineId,
      sourceNumber,
      postingDate,
      createdAt,
      sourcePriority,
      subOrder,
      lineNo: index + 1,
      direction,
      materialId: material.materialId,
      materialKey: material.materialKey,
      itemName: material.itemName,
      enteredUnitName: material.enteredUnitName,
      baseUnitName: material.baseUnitName,
      conversionFactor: material.conversionFactor,
      enteredQuantity: material.enteredQuantity,
      baseQuantity: material.baseQuantity,
      conversionSource: material.conversionSource,
      warehouseId,
      warehouseName,
      warehouseKey,
      currencyName,
      exchangeRate,
      hasExplicitUnitCost,
      explicitUnitCostBase: unitCostBase,
      explicitCostSource,
      fallbackUnitCostBase: unitCostBase,
      sourceCostKey,
      originalCostKey: '',
      originalSourceLineId: null,
      sourceUnitPrice: enteredCost,
      sourceLineTotal:
        readAmount(firstPresent(line, 'lineTotal', 'total')) ?? material.enteredQuantity * enteredCost,
      transferGroupKey: kind === 'transfer-operation' ? `transfer:${documentId}:${sourceLineId}` : '',
      manufacturingGroupKey,
      allocationPercent: 0,
      extraCostBase,
    };
  });
}

/** Operations hold what they consume and what they produce in lists of their own. */
const lists: Partial<Record<StockCostSourceType, string>> = {
  manufacturing_input: 'consumedItems',
  manufacturing_output: 'producedItems',
};

export interface LocalStockReplay extends StockReplay {
  baseCurrencyName: string;
}

/**
 * Of the options just the base currency is used here. The dates are left alone on purpose: an
 * average cost rests on all that came before, so a replay begun in mid-history would start from
 * wrong averages. Callers narrow the result by date afterwards.
 */
export function buildLocalInventoryReplay(
  collections: LocalCollections,
  options: LocalReportOptions = {},
): LocalStockReplay {
  const catalog = buildMaterialCatalog(recordRows(collections['material-card']));
  // The list runs kind by kind, not day by day. What is needed to put it in order travels in the
  // events: date, priority, suborder and line number.
  const events = STOCK_KINDS.flatMap((kind) =>
    recordRows(collections[kind]).flatMap((document) =>
      documentKinds[kind].movements.flatMap((sourceType: StockCostSourceType) => {
        // For source types missing from lists the name is undefined, and linesOf falls back to its
        // default. A kind with several movements reads its document once for each of them.
        const lines = linesOf(document, lists[sourceType]);
        return makeInventoryEvents(kind, sourceType, document, lines, catalog);
      }),
    ),
  );
  return {
    ...replayMovingWeightedAverage(events),
    baseCurrencyName: baseCurrencyOf(options),
  };
}

// ── valuation ────────────────────────────────────────────────────────────────────────────────────────────────

export interface LocalInventoryValuation {
  /**
   * Null means that no last day was set and all movements count.
   */
  toDate: string | null;
  baseCurrencyName: string;
  totalInventoryValue: number;
  rows: InventoryValuationRow[];
  local: true;
}

/**
 * This replays all stock documents on every call. For several days, build the replay once and pass
 * it to valueStockAt, as the final accounts do.
 */
export const getLocalInventoryValuation = (
  collections: LocalCollections,
  options: LocalReportOptions = {},
): LocalInventoryValuation => valueStockAt(buildLocalInventoryReplay(collections, options), options.toDate);

/** One replay serves any day. */
export function valueStockAt(
  { movements, baseCurrencyName }: LocalStockReplay,
  lastDay: unknown,
): LocalInventoryValuation {
  const toDate = isoDate(lastDay);
  const balances = new Map<string, InventoryValuationRow>();
  for (const { event, quantityDelta, valueDeltaBase } of movements) {
    // ISO dates sort as text, so comparing strings is enough. An event without a date has an empty
    // string, which is never greater, so it counts on any day.
    if (toDate && event.postingDate > toDate) continue;
    const key = `${event.warehouseKey}::${event.materialKey}`;
    const row = balances.get(key) ?? emptyBalance(event, baseCurrencyName);
    // Rounding at each step keeps small errors from piling up over a long history. 10 pieces worth
    // 30, then a movement of -4 and -12, leave 6 worth 18, at an average of 3.
    row.quantity = roundNumber(row.quantity + quantityDelta);
    row.inventoryValueBase = roundNumber(row.inventoryValueBase + valueDeltaBase);
    // With no quantity left there is nothing to divide by, so the average is 0.
    row.averageCostBase =
      Math.abs(row.quantity) > EPSILON ? roundNumber(row.inventoryValueBase / row.quantity) : 0;
    // The date of the last movement counted, not the day asked for; an undated movement leaves it
    // unchanged.
    row.asOfDate = event.postingDate || row.asOfDate;
    balances.set(key, row);
  }
  // A row goes when quantity and value are both nothing. One with no quantity but some value left
  // stays, so that the rows still add up to the total.
  const rows = [...balances.values()].filter(({ quantity, inventoryValueBase }) =>
    [quantity, inventoryValueBase].some((amount) => Math.abs(amount) > EPSILON),
  );
  const totalInventoryValue = round(rows.reduce((sum, row) => sum + row.inventoryValueBase, 0));
  return { toDate: toDate || null, baseCurrencyName, totalInventoryValue, rows, local: true };
}

/**
 * Identity and names come from the first event seen for this warehouse and material; later events
 * change amounts and date alone.
 */
const emptyBalance = (event: StockCostEvent, baseCurrencyName: string): InventoryValuationRow => ({
  warehouseKey: event.warehouseKey,
  warehouseId: cleanText(event.warehouseId) || null,
  warehouseName: event.warehouseName,
  materialKey: event.materialKey,
  materialId: cleanText(event.materialId) || null,
  itemName: event.itemName,
  baseUnitName: event.baseUnitName,
  quantity: 0,
  inventoryValueBase: 0,
  averageCostBase: 0,
  baseCurrencyName,
  asOfDate: '',
});

// ── profit ───────────────────────────────────────────────────────────────────────────────────────────────────

export function getLocalInventoryProfitReport(
  collections: LocalCollections,
  options: LocalReportOptions = {},
): InventoryProfitReport & { local: true } {
  // The replay covers the whole history and toSource picks the period afterwards, since the cost
  // of a sale depends on purchases made before the period.
  const { movements, baseCurrencyName } = buildLocalInventoryReplay(collections, options);
  const materials = byId(recordRows(collections['material-card']));
  // Takes the first movement of the kind as its source type, and indexes the documents by id so
  // that toSource need not search for each movement.
  const sold = (kind: 'sales-invoice' | 'return-sales-invoice') => {
    const [sourceType] = documentKinds[kind].movements;
    return { sourceType, name: documentKinds[kind].posting, documents: byId(recordRows(collections[kind])) };
  };
  const kinds = [sold('sales-invoice'), sold('return-sales-invoice')];
  // Gives a list of one row or none, so that flatMap drops movements that are not sales or
  // returns, or lie outside the period.
  const toSource = ({ event, valueDeltaBase }: StockCostMovement) => {
    const kind = kinds.find(({ sourceType }) => sourceType === event.sourceType);
    if (!kind || !isWithin(event.postingDate, options)) return [];
    // If the document is not found, number, date and warehouse come from the event, and the party
    // shows as '-'.
    const document = kind.documents.get(cleanText(event.sourceId)) ?? {};
    // Under journalMode 'none' the line counts as 0 revenue, yet its stock value still moves, so
    // the cost remains. Amounts are not negated here for returns; sign carries that: 1 for a sale,
    // -1 for a return.
    return [
      {
        document_type: kind.name,
        document_id: event.sourceId,
        document_number: firstText(document.invoiceNumber, event.sourceNumber),
        document_date: firstText(document.invoiceDate, event.postingDate),
        party_name: firstText(document.supplier, document.customer, '-'),
        party_account_id: document.partyAccountId || null,
        warehouse_name: firstText(document.warehouseName, event.warehouseName),
        material_id: event.materialId,
        material_key: event.materialKey,
        material_number: cleanText(materials.get(cleanText(event.materialId))?.materialNumber),
        item_name: event.itemName,
        base_unit_name: event.baseUnitName,
        base_quantity: event.baseQuantity,
        value_delta_base: valueDeltaBase,
        exchange_rate: event.exchangeRate,
        base_currency_name: baseCurrencyName,
        line_total: document.journalMode === 'none' ? 0 : event.sourceLineTotal,
        sign: event.sourceType === 'sale' ? 1 : -1,
      },
    ];
  };
  const report = summarizeInventoryProfitRows(
    movements.flatMap(toSource),
    isoDate(options.fromDate) || null,
    isoDate(options.toDate) || null,
  );
  return { ...report, baseCurrencyName, local: true };
}
