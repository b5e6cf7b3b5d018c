/**
 * What inventory costing works on: one event for each document line that moves stock, in one fixed order, with
 * its quantity in the material's base unit.
 */
import type { StockMovementType } from '../shared/documents/document-kinds.ts';
import { normalizeKeyText } from '../shared/lookup.ts';
import { wholeNumber } from '../shared/numbers.ts';
import { readUnitFactors } from '../shared/stock/units.ts';
import { cleanText, compareTexts, readField, round } from '../shared/values.ts';

/** Quantities, values and costs closer to zero than this are zero. */
export const COSTING_EPSILON = 1e-9;
export const COSTING_DECIMALS = 10;

export const roundNumber = (value: number, decimals = COSTING_DECIMALS): number =>
  Number.isFinite(value) ? round(value, decimals) : 0;

/** A finite number, else the fallback. Empty texts and null are 0. */
export function toNumber(value: unknown, fallback = 0): number {
  const number = Number(value);
  return Number.isFinite(number) ? number : fallback;
}

type Id = string | number;

// ── the kinds of movements ───────────────────────────────────────────────────────────────────────────────────

const sourceType = (
  direction: 'in' | 'out',
  priority: number,
  subOrder: number,
  costKind: string | null,
  originalCostKind: string | null = null,
) => ({ direction, priority, subOrder, costKind, originalCostKind });

/** On one day they are replayed in the order of their priority, whenever they were typed. */
export const STOCK_SOURCE_TYPES = {
  opening: sourceType('in', 10, 0, 'opening'),
  purchase: sourceType('in', 20, 0, 'purchase'),
  purchase_return: sourceType('out', 30, 0, 'purchase_return', 'purchase'),
  transfer_out: sourceType('out', 40, 0, null),
  transfer_in: sourceType('in', 40, 1, null),
  manufacturing_input: sourceType('out', 50, 0, 'manufacturing_input'),
  manufacturing_output: sourceType('in', 50, 100, 'manufacturing_output'),
  sale: sourceType('out', 60, 0, 'sale'),
  sales_return: sourceType('in', 70, 0, 'sales_return', 'sale'),
} as const satisfies Record<StockMovementType, unknown>;

export type StockCostSourceType = keyof typeof STOCK_SOURCE_TYPES;

export interface StockCostEvent {
  movementKey: string;
  sourceType: StockCostSourceType;
  sourceId: Id;
  documentId: Id | null;
  sourceLineId: Id | null;
  sourceNumber: string;
  postingDate: string;
  createdAt: string;
  sourcePriority?: number;
  subOrder?: number;
  lineNo?: number;
  direction: 'in' | 'out';
  materialId: Id | null;
  materialKey: string;
  itemName: string;
  enteredUnitName: string;
  baseUnitName: string;
  conversionFactor: number;
  enteredQuantity: number;
  baseQuantity: number;
  conversionSource: 'configured' | 'fallback-1';
  warehouseId: Id | null;
  warehouseName: string;
  warehouseKey: string;
  currencyName: string;
  exchangeRate: number;
  hasExplicitUnitCost: boolean;
  explicitUnitCostBase: number;
  explicitCostSource: string;
  fallbackUnitCostBase: number;
  /** Under which this movement's final cost is remembered, and whose remembered cost a return takes. */
  sourceCostKey: string;
  originalCostKey: string;
  originalSourceLineId: Id | null;
  sourceUnitPrice: number;
  sourceLineTotal: number;
  transferGroupKey: string;
  manufacturingGroupKey: string;
  allocationPercent: number;
  extraCostBase: number;
}

/** Links a return to the line it returns; empty without a line. */
export const makeSourceCostKey = (costKind: string, lineId: unknown): string =>
  cleanText(lineId) === '' ? '' : `${costKind}:${cleanText(lineId)}`;

// ── the order of replay ──────────────────────────────────────────────────────────────────────────────────────

type EventOrder = Pick<
  StockCostEvent,
  | 'postingDate'
  | 'sourcePriority'
  | 'createdAt'
  | 'documentId'
  | 'subOrder'
  | 'lineNo'
  | 'sourceLineId'
  | 'sourceType'
>;

const LAST_PRIORITY = 999;

/** Day, kind, time of typing, document, and then the lines of the document. */
export function compareInventoryEvents(left: EventOrder, right: EventOrder): number {
  return (
    compareTexts(left.postingDate, right.postingDate) ||
    (left.sourcePriority ?? LAST_PRIORITY) - (right.sourcePriority ?? LAST_PRIORITY) ||
    compareTexts(left.createdAt, right.createdAt) ||
    Number(left.documentId) - Number(right.documentId) ||
    (left.subOrder ?? 0) - (right.subOrder ?? 0) ||
    (left.lineNo ?? 0) - (right.lineNo ?? 0) ||
    Number(left.sourceLineId) - Number(right.sourceLineId) ||
    compareTexts(left.sourceType, right.sourceType)
  );
}

/**
 * The same order as a text that a table can be sorted by. It says nothing of other movements, so an earlier document
 * leaves it as it is.
 */
export function getSequenceKey(event: EventOrder): string {
  const digits = (value: unknown, width: number) => String(value ?? 0).padStart(width, '0');
  return [
    event.postingDate,
    digits(event.sourcePriority ?? LAST_PRIORITY, 4),
    event.createdAt,
    digits(event.documentId, 18),
    digits(event.subOrder, 4),
    digits(event.lineNo, 8),
    digits(event.sourceLineId, 18),
  ].join('|');
}

/** The key with a separator that comes before digits, as it does in the database: an empty field comes first. */
export const toSortableSequenceKey = (key: unknown): string => cleanText(key).replaceAll('|', ' ');

// ── materials and their units ────────────────────────────────────────────────────────────────────────────────

export interface CatalogMaterial {
  id: Id | null;
  materialKey: string;
  materialName: string;
  materialNumber: string;
  baseUnitName: string;
  /** Base units for one such unit, by the unit's key text. */
  factors: Map<string, number>;
}

export interface MaterialCatalog {
  byId: Map<string, CatalogMaterial>;
  byName: Map<string, CatalogMaterial>;
}

/** Rows under their column names or in camelCase. */
type MaterialRow = object;

export function buildMaterialCatalog(rows: readonly MaterialRow[]): MaterialCatalog {
  const catalog: MaterialCatalog = { byId: new Map(), byName: new Map() };
  for (const row of rows) {
    const text = (column: string) => cleanText(readField(row, column));
    const id = text('id');
    const name = text('material_name');
    const number = text('material_number');
    const material: CatalogMaterial = {
      id: id === '' ? null : (readField(row, 'id') as Id),
      materialKey: id === '' ? `name:${normalizeKeyText(name || number)}` : `id:${id}`,
      materialName: name || number,
      materialNumber: number,
      baseUnitName: text('unit_name'),
      factors: readUnitFactors(row),
    };
    if (id !== '') catalog.byId.set(id, material);
    for (const key of [normalizeKeyText(name), normalizeKeyText(number)]) {
      if (key !== '' && !catalog.byName.has(key)) catalog.byName.set(key, material);
    }
  }
  return catalog;
}

type MaterialPart = Pick<
  StockCostEvent,
  | 'materialId'
  | 'materialKey'
  | 'itemName'
  | 'enteredUnitName'
  | 'baseUnitName'
  | 'conversionFactor'
  | 'enteredQuantity'
  | 'baseQuantity'
  | 'conversionSource'
>;

/**
 * A line's material and quantity. A unit that the material does not know counts as its base unit, also one that is only written
 * otherwise than on the card: saves store the card's spelling, and what older lines have cost stands in closed books.
 */
export function normalizeMaterialQuantity(line: object, catalog: MaterialCatalog): MaterialPart {
  const lineId = (readField(line, 'material_id') as Id | null | undefined) || null;
  const lineName = cleanText(readField(line, 'item_name') ?? readField(line, 'item'));
  const enteredUnitName = cleanText(readField(line, 'unit_name') ?? readField(line, 'unit'));
  const unitKey = normalizeKeyText(enteredUnitName);
  const nameKey = normalizeKeyText(lineName);
  const material = catalog.byId.get(cleanText(lineId)) ?? catalog.byName.get(nameKey);
  const factor = material?.factors.get(unitKey);
  const enteredQuantity = Math.abs(toNumber(readField(line, 'quantity')));
  return {
    materialId: material?.id ?? lineId,
    materialKey: material?.materialKey ?? `name:${nameKey || 'unknown'}::unit:${unitKey || 'unknown'}`,
    itemName: material?.materialName || lineName,
    enteredUnitName,
    baseUnitName: material?.baseUnitName || enteredUnitName,
    conversionFactor: factor ?? 1,
    enteredQuantity,
    baseQuantity: roundNumber(enteredQuantity * (factor ?? 1)),
    conversionSource: factor === undefined ? 'fallback-1' : 'configured',
  };
}

export function getWarehouseIdentity(
  row: object,
): Pick<StockCostEvent, 'warehouseId' | 'warehouseName' | 'warehouseKey'> {
  const warehouseId = (readField(row, 'warehouse_id') as Id | null | undefined) || null;
  const warehouseName = cleanText(readField(row, 'warehouse_name'));
  return {
    warehouseId,
    warehouseName,
    warehouseKey: warehouseId ? `id:${warehouseId}` : `name:${normalizeKeyText(warehouseName) || 'unknown'}`,
  };
}

// ── the materials of a run ───────────────────────────────────────────────────────────────────────────────────

/** Positive whole numbers, each once, in their first order. */
export function normalizeMaterialIdList(ids: readonly unknown[]): number[] {
  return [...new Set(ids.map(wholeNumber))].filter((id) => id > 0);
}

/** Groups of at least so many materials. Those that share an operation stand in one group. */
export function groupLinkedMaterials(
  materialIds: readonly number[],
  links: readonly { operation_id: unknown; material_id: number }[],
  atLeast: number,
): number[][] {
  const byMaterial = new Map(materialIds.map((id) => [id, [id]]));
  const byOperation = new Map<unknown, number>();
  for (const { operation_id: operation, material_id: material } of links) {
    const other = byOperation.get(operation) ?? material;
    byOperation.set(operation, other);
    const [one, two] = [byMaterial.get(material), byMaterial.get(other)];
    if (!one || !two || one === two) continue;
    const [smaller, larger] = one.length < two.length ? [one, two] : [two, one];
    larger.push(...smaller);
    for (const id of smaller) byMaterial.set(id, larger);
  }
  const groups: number[][] = [];
  for (const linked of new Set(byMaterial.values())) {
    const last = groups.at(-1);
    if (last && last.length < atLeast) last.push(...linked);
    else groups.push([...linked]);
  }
  return groups;
}
