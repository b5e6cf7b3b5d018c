/**
 * What each warehouse holds, as a window works it out from the document lists that it has read. Simpler than the
 * costing of the host: lines count as they stand, without currencies, and each unit by itself.
 */
import { parseNumberOrZero } from '../numbers.ts';
import { normalizeKey } from '../lookup.ts';
import {
  consumedItemsOf,
  extraCostsTotal,
  inputWarehouseOf,
  outputWarehouseOf,
  producedItemsOf,
} from './manufacturing-operations.ts';
import { defaultUnitName, materialKeyOf, type MaterialLike } from './materials.ts';
import { EPSILON } from '../documents/posting-rules.ts';
import { normalizeUnitName } from './units.ts';
import { cleanText, compareTexts } from '../values.ts';

export interface StockBucket {
  item: string;
  materialId: string;
  unit: string;
  quantity: number;
  value: number;
}

type BucketMap = Map<string, StockBucket>;

/** A warehouse known by id and by name has both keys, which lead to the same buckets. */
export type WarehouseStockMap = Map<string, BucketMap>;

export interface WarehouseLike {
  id?: unknown;
  warehouseId?: unknown;
  warehouseName?: unknown;
}

export interface StockLine {
  item?: unknown;
  materialName?: unknown;
  itemName?: unknown;
  materialId?: unknown;
  unit?: unknown;
  unitName?: unknown;
  quantity?: unknown;
  cost?: unknown;
  price?: unknown;
  /** On lines of sales returns: what the goods cost when they were sold. */
  unitCost?: unknown;
  /** On products: their share of the operation's cost. */
  allocationPercent?: unknown;
}

export interface StockDocument extends WarehouseLike {
  createdAt?: unknown;
  entryDate?: unknown;
  invoiceDate?: unknown;
  operationDate?: unknown;
  rows?: readonly StockLine[];
}

export interface StockTransfer extends StockDocument {
  fromWarehouseId?: unknown;
  fromWarehouseName?: unknown;
  toWarehouseId?: unknown;
  toWarehouseName?: unknown;
}

export interface StockOperation extends StockDocument {
  inputWarehouseId?: unknown;
  inputWarehouseName?: unknown;
  outputWarehouseId?: unknown;
  outputWarehouseName?: unknown;
  consumedItems?: readonly StockLine[] | null;
  consumedItem?: StockLine | null;
  producedItems?: readonly StockLine[] | null;
  producedItem?: StockLine | null;
  extraCosts?: readonly { amountBase?: unknown; amount?: unknown; exchangeRate?: unknown }[] | null;
}

export interface StockDocuments {
  beginningInventory?: readonly StockDocument[];
  purchases?: readonly StockDocument[];
  transfers?: readonly StockTransfer[];
  manufacturing?: readonly StockOperation[];
  sales?: readonly StockDocument[];
  returnPurchases?: readonly StockDocument[];
  returnSales?: readonly StockDocument[];
}

// ── buckets ──────────────────────────────────────────────────────────────────────────────────────────────────

const UNNAMED_WAREHOUSE = 'none:';

/** A stock document names its warehouse by `warehouseId`; its own `id` is the document's. */
function warehouseKeys(warehouse: WarehouseLike | string): string[] {
  const record = typeof warehouse === 'string' ? { warehouseName: warehouse } : warehouse;
  const id = cleanText('warehouseId' in record ? record.warehouseId : record.id);
  const name = normalizeKey(record.warehouseName);
  const keys = [id && `id:${id}`, name && `name:${name}`].filter((key) => key !== '');
  return keys.length > 0 ? keys : [UNNAMED_WAREHOUSE];
}

const lineName = (line: StockLine) =>
  cleanText(line.item) || cleanText(line.materialName) || cleanText(line.itemName);
const lineUnit = (line: StockLine, unit: unknown) =>
  cleanText(line.unit) || cleanText(line.unitName) || cleanText(unit);

function materialUnitKey(line: StockLine, unit: unknown): string {
  const id = cleanText(line.materialId);
  const material = id ? `id:${id}` : `name:${normalizeKey(lineName(line))}`;
  return `${material}::${normalizeUnitName(lineUnit(line, unit))}`;
}

export function getStockBucket(
  stock: WarehouseStockMap,
  warehouse: WarehouseLike | string,
  line: StockLine,
  unit: unknown = '',
): StockBucket | null {
  const item = lineName(line);
  if (item === '') return null;
  const keys = warehouseKeys(warehouse);
  const buckets: BucketMap =
    keys.map((key) => stock.get(key)).find((known) => known) ?? new Map<string, StockBucket>();
  for (const key of keys) stock.set(key, buckets);

  const key = materialUnitKey(line, unit);
  let bucket = buckets.get(key);
  if (!bucket) {
    bucket = {
      item,
      materialId: cleanText(line.materialId),
      unit: lineUnit(line, unit),
      quantity: 0,
      value: 0,
    };
    buckets.set(key, bucket);
  }
  return bucket;
}

const ownUnitCost = (line: StockLine) =>
  parseNumberOrZero(cleanText(line.cost) === '' ? line.price : line.cost);

/** Answers the value added. */
export function addToStockBucket(
  stock: WarehouseStockMap,
  warehouse: WarehouseLike | string,
  line: StockLine,
  fallbackUnitCost = 0,
): number {
  const quantity = parseNumberOrZero(line.quantity);
  const bucket = quantity > 0 ? getStockBucket(stock, warehouse, line) : null;
  if (!bucket) return 0;
  const value = quantity * (ownUnitCost(line) || fallbackUnitCost);
  bucket.quantity += quantity;
  bucket.value += value;
  return value;
}

/** Takes at the average cost and answers the value taken. Nobody checks here that there is enough. */
export function takeFromStockBucket(
  stock: WarehouseStockMap,
  warehouse: WarehouseLike | string,
  line: StockLine,
): number {
  const quantity = parseNumberOrZero(line.quantity);
  const bucket = quantity > 0 ? getStockBucket(stock, warehouse, line) : null;
  if (!bucket) return 0;
  const unitCost = Math.abs(bucket.quantity) > EPSILON ? bucket.value / bucket.quantity : ownUnitCost(line);
  const value = quantity * unitCost;
  bucket.quantity = dropCrumbs(bucket.quantity - quantity);
  bucket.value = dropCrumbs(bucket.value - value);
  return value;
}

const dropCrumbs = (amount: number) => (Math.abs(amount) < EPSILON ? 0 : amount);

// ── the replay ───────────────────────────────────────────────────────────────────────────────────────────────

interface StockEvent {
  key: string;
  run(stock: WarehouseStockMap): void;
}

/** `isCounted` tells by their days which documents to take; without it all are taken. */
export function replayInventoryCosts(
  documents: StockDocuments,
  isCounted: (day: unknown) => boolean = () => true,
): WarehouseStockMap {
  const events: StockEvent[] = [];
  const collect = <Document extends StockDocument>(
    list: readonly Document[] | undefined,
    dateField: 'entryDate' | 'invoiceDate' | 'operationDate',
    order: number,
    actions: (document: Document) => StockEvent['run'][],
  ) => {
    for (const document of list ?? []) {
      if (!isCounted(document[dateField])) continue;
      const key = [
        cleanText(document[dateField]),
        String(order).padStart(3, '0'),
        cleanText(document.createdAt),
        cleanText(document.id).padStart(12, '0'),
      ].join('-');
      for (const run of actions(document)) events.push({ key, run });
    }
  };
  const eachLine =
    <Document extends StockDocument>(
      action: (stock: WarehouseStockMap, document: Document, line: StockLine) => void,
    ) =>
    (document: Document) =>
      (document.rows ?? []).map((line) => (stock: WarehouseStockMap) => action(stock, document, line));
  const add = eachLine((stock, document, line) => addToStockBucket(stock, warehouseOf(document), line));
  const take = eachLine((stock, document, line) => takeFromStockBucket(stock, warehouseOf(document), line));

  collect(documents.beginningInventory, 'entryDate', 10, add);
  collect(documents.purchases, 'invoiceDate', 20, add);
  collect(documents.transfers, 'operationDate', 30, eachLine(transferLine));
  collect(documents.manufacturing, 'operationDate', 35, (operation) => [
    (stock) => runOperation(stock, operation),
  ]);
  collect(documents.sales, 'invoiceDate', 40, take);
  collect(documents.returnPurchases, 'invoiceDate', 50, take);
  collect(documents.returnSales, 'invoiceDate', 60, eachLine(returnSoldLine));

  const stock: WarehouseStockMap = new Map();
  events.sort((left, right) => compareTexts(left.key, right.key));
  for (const event of events) event.run(stock);
  return stock;
}

const warehouseOf = (document: StockDocument): WarehouseLike => ({
  warehouseId: document.warehouseId,
  warehouseName: document.warehouseName,
});

function transferLine(stock: WarehouseStockMap, transfer: StockTransfer, line: StockLine): void {
  const quantity = parseNumberOrZero(line.quantity);
  const from = { warehouseId: transfer.fromWarehouseId, warehouseName: transfer.fromWarehouseName };
  const to = { warehouseId: transfer.toWarehouseId, warehouseName: transfer.toWarehouseName };
  const taken = takeFromStockBucket(stock, from, line);
  addToStockBucket(stock, to, line, quantity > 0 ? taken / quantity : 0);
}

/** Goods come back at what they cost, else at what is in stock now; at their selling price only where nothing is. */
function returnSoldLine(stock: WarehouseStockMap, document: StockDocument, line: StockLine): void {
  const bucket = getStockBucket(stock, warehouseOf(document), line);
  const average =
    bucket && bucket.quantity > 0 ? bucket.value / bucket.quantity : parseNumberOrZero(line.price);
  const cost = parseNumberOrZero(line.unitCost) || average;
  addToStockBucket(stock, warehouseOf(document), { ...line, cost });
}

function runOperation(stock: WarehouseStockMap, operation: StockOperation): void {
  const source = {
    warehouseId: operation.outputWarehouseId || operation.warehouseId,
    warehouseName: outputWarehouseOf(operation),
  };
  const target = {
    warehouseId: operation.inputWarehouseId || operation.warehouseId,
    warehouseName: inputWarehouseOf(operation),
  };
  const consumed = consumedItemsOf(operation).reduce(
    (sum, line) => sum + takeFromStockBucket(stock, source, line),
    0,
  );
  const produced = producedItemsOf(operation);
  // By quantity only where no product has a share: one of 0 % beside others costs nothing.
  const shareOf = (line: StockLine) => Math.max(parseNumberOrZero(line.allocationPercent), 0);
  const weightOf = produced.some((line) => shareOf(line) > 0) ? shareOf : quantityOf;
  const weights = produced.reduce((sum, line) => sum + weightOf(line), 0);
  const totalCost = consumed + extraCostsTotal(operation);
  for (const line of produced) {
    const divisor = weights * quantityOf(line);
    addToStockBucket(stock, target, line, divisor > 0 ? (totalCost * weightOf(line)) / divisor : 0);
  }
}

const quantityOf = (line: StockLine) => Math.max(parseNumberOrZero(line.quantity), 0);

// ── what windows ask ─────────────────────────────────────────────────────────────────────────────────────────

/** The buckets of a warehouse, or of all. */
export function stockBucketsOf(
  stock: WarehouseStockMap,
  warehouse?: WarehouseLike | string | null,
): StockBucket[] {
  if (warehouse) return [...(stock.get(warehouseKeys(warehouse)[0] ?? '')?.values() ?? [])];
  return [...new Set(stock.values())].flatMap((buckets) => [...buckets.values()]);
}

/** The quantity of each material in its default unit; without one in that unit, over all its units. */
export function computeMaterialQuantities(
  materials: readonly MaterialLike[],
  stock: WarehouseStockMap,
  warehouse?: WarehouseLike | string | null,
): Map<string, number> {
  const totals = new Map<string, number>();
  const add = (key: string, quantity: number) => totals.set(key, (totals.get(key) ?? 0) + quantity);
  for (const bucket of stockBucketsOf(stock, warehouse)) {
    for (const key of materialKeys(bucket.materialId, bucket.item)) {
      add(key, bucket.quantity);
      add(`${key}::${normalizeUnitName(bucket.unit)}`, bucket.quantity);
    }
  }
  const quantities = new Map<string, number>();
  for (const material of materials) {
    const unit = normalizeUnitName(defaultUnitName(material));
    const answers = materialKeys(material.id, material.materialName, material.materialNumber).map(
      (key) => (unit === '' ? undefined : totals.get(`${key}::${unit}`)) ?? totals.get(key),
    );
    const resultKey = materialKeyOf(material);
    if (resultKey !== '') quantities.set(resultKey, answers.find((answer) => answer !== undefined) ?? 0);
  }
  return quantities;
}

const materialKeys = (id: unknown, ...names: unknown[]): string[] => [
  ...(cleanText(id) === '' ? [] : [`id:${cleanText(id)}`]),
  ...new Set(
    names
      .map(normalizeKey)
      .filter((name) => name !== '')
      .map((name) => `name:${name}`),
  ),
];
