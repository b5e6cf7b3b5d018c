/** A manufacturing operation while it is typed: from the stored record to the form, and from the form to what is saved. */

import type {
  ManufacturingExtraCost,
  ManufacturingMaterialLine,
  ManufacturingOperation,
  ManufacturingOperationForm,
} from '../../../contract/manufacturing-records.ts';
import { rateToBase } from '../../../shared/currencies/currency-rates.ts';
import { todayIsoDate } from '../../../shared/dates.ts';
import { blankRows, mergeWithBlankRows } from '../../../shared/documents/document-grid.ts';
import type { DocumentPattern } from '../../../shared/documents/document-patterns.ts';
import { formatAmountFixed2, formatRateText } from '../../../shared/formats.ts';
import { normalizeKey } from '../../../shared/lookup.ts';
import { cleanNumber, parseRate } from '../../../shared/numbers.ts';
import { WRONG_SHARES } from '../../../shared/stock/cost-shares.ts';
import { inputWarehouseOf, outputWarehouseOf } from '../../../shared/stock/manufacturing-operations.ts';
import { normalizeUnitName } from '../../../shared/stock/units.ts';
import { cleanText } from '../../../shared/values.ts';
import { PAR } from '../../kits/document/rate-texts.ts';
import type { DocumentProblem } from '../../kits/document/use-document.ts';
import {
  blankCost,
  costAmountText,
  findOpenCost,
  isCostBegun,
  type CostLine,
} from '../../kits/stock-lines/cost-lines.ts';
import {
  blankProduct,
  doSharesAddUp,
  sentShare,
  shareText,
  type ProductLine,
} from '../../kits/stock-lines/product-lines.ts';
import {
  blankMaterialLine,
  isFilled,
  isMaterialBegun,
  type MaterialLine,
} from '../../kits/stock-lines/stock-line.ts';

const ROWS = 50;

export interface ConsumedLine extends MaterialLine {
  /** What it cost when it was stored. Null once its material or quantity is another one. */
  storedValue: number | null;
}

export interface RatedCostLine extends CostLine {
  /** Empty: that of the company. */
  currencyName: string;
  equivalentRate: string;
  exchangeRate: string;
}

export interface OperationState {
  operationDate: string;
  /** The raw materials leave it. */
  outputWarehouseName: string;
  /** The products enter it. */
  inputWarehouseName: string;
  notes: string;
  bomId: string;
  productionOrderId: string;
  /** These three come from the model and the order. */
  plannedInputQuantity: number;
  plannedOutputQuantity: number;
  plannedCost: number;
  /** Of the raw materials that go out. */
  inputPatternId: string;
  /** Of the products that come in. */
  outputPatternId: string;
  consumed: readonly ConsumedLine[];
  produced: readonly ProductLine[];
  costs: readonly RatedCostLine[];
}

export const materialGrids = ['consumed', 'produced'] as const;
export type OperationGrid = (typeof materialGrids)[number] | 'costs';

// ── lines ────────────────────────────────────────────────────────────────────────────────────────────────────

export const blankConsumed = (id: number): ConsumedLine => ({ ...blankMaterialLine(id), storedValue: null });
export const blankRatedCost = (id: number): RatedCostLine => ({
  ...blankCost(id),
  currencyName: '',
  ...PAR,
});

const blankLines = {
  consumed: blankRows(ROWS, blankConsumed),
  produced: blankRows(ROWS, blankProduct),
  costs: blankRows(ROWS, blankRatedCost),
};

/** These lines first, blank ones after them. */
export const linesOf = <Grid extends OperationGrid>(
  grid: Grid,
  lines: readonly OperationState[Grid][number][],
): OperationState[Grid] =>
  mergeWithBlankRows<{ id: number }>(lines, blankLines[grid]) as unknown as OperationState[Grid];

export const quantityText = (quantity: unknown): string =>
  cleanNumber(quantity) ? formatRateText(quantity) : '';

const isSameAccount = (one: CostLine, other: CostLine): boolean =>
  (one.accountId !== '' && one.accountId === other.accountId) ||
  (one.account.trim() !== '' && normalizeKey(one.account) === normalizeKey(other.account));

/** The first line whose account stands in an earlier one already. */
export const findDuplicateExtraCostAccount = (costs: readonly CostLine[]): CostLine | undefined =>
  costs.find((cost, index) => costs.slice(0, index).some((earlier) => isSameAccount(earlier, cost)));

export const duplicateAccount = (account: string): string =>
  `الحساب ${account} مضاف مسبقاً في التكاليف الإضافية`;

// ── the whole form ───────────────────────────────────────────────────────────────────────────────────────────

export interface OperationPatterns {
  input: DocumentPattern | null;
  output: DocumentPattern | null;
}

export function blankOperation({ input, output }: OperationPatterns): OperationState {
  const [leaves, enters] = [cleanText(input?.defaultWarehouse), cleanText(output?.defaultWarehouse)];
  return {
    operationDate: todayIsoDate(),
    outputWarehouseName: leaves || enters,
    inputWarehouseName: enters || leaves,
    ...{ notes: '', bomId: '', productionOrderId: '' },
    ...{ plannedInputQuantity: 0, plannedOutputQuantity: 0, plannedCost: 0 },
    inputPatternId: input?.id ?? '',
    outputPatternId: output?.id ?? '',
    ...blankLines,
  };
}

const materialCells = ({ item, materialId, unit, quantity }: ManufacturingMaterialLine): MaterialLine => ({
  ...{ id: 0, item, unit },
  materialId: cleanText(materialId),
  quantity: quantityText(quantity),
});

const costCells = (cost: ManufacturingExtraCost): RatedCostLine => ({
  ...cost,
  accountId: cleanText(cost.accountId),
  amount: costAmountText(cost.amount),
});

export const operationState = (operation: ManufacturingOperation): OperationState => ({
  operationDate: operation.operationDate || todayIsoDate(),
  outputWarehouseName: outputWarehouseOf(operation),
  inputWarehouseName: inputWarehouseOf(operation),
  notes: operation.notes,
  bomId: cleanText(operation.bomId),
  productionOrderId: cleanText(operation.productionOrderId),
  plannedInputQuantity: cleanNumber(operation.plannedInputQuantity),
  plannedOutputQuantity: cleanNumber(operation.plannedOutputQuantity),
  plannedCost: cleanNumber(operation.plannedCost),
  inputPatternId: operation.inputPatternId,
  outputPatternId: operation.outputPatternId,
  consumed: linesOf(
    'consumed',
    operation.consumedItems.map((line) => ({
      ...materialCells(line),
      storedValue: cleanNumber(line.total),
    })),
  ),
  produced: linesOf(
    'produced',
    operation.producedItems.map((line) => ({
      ...materialCells(line),
      share: shareText(line.allocationPercent),
    })),
  ),
  costs: linesOf('costs', operation.extraCosts.map(costCells)),
});

export const signatureOf = ({ consumed, produced, costs, ...header }: OperationState): string =>
  JSON.stringify([
    header,
    consumed.filter(isMaterialBegun),
    produced.filter(isMaterialBegun),
    costs.filter(isCostBegun),
  ]);

// ── what it comes to ─────────────────────────────────────────────────────────────────────────────────────────

/** In the currency of the company. */
export const baseAmount = ({ amount, equivalentRate, exchangeRate }: RatedCostLine): number =>
  cleanNumber(amount) * (rateToBase(parseRate(equivalentRate), parseRate(exchangeRate)) || 1);

type Planned = Pick<OperationState, OperationGrid | 'plannedOutputQuantity' | 'plannedCost'>;

export interface OperationSummary {
  consumed: number;
  produced: number;
  /** In the currency of the company, as the variance. */
  extraCosts: number;
  /** These two are null where kilos would be compared with boxes. */
  yieldPercent: number | null;
  scrap: number | null;
  /** Null where nothing was planned, or the materials have no cost yet. */
  costVariance: number | null;
}

export const percentText = (percent: number | null): string =>
  percent === null ? '-' : `${formatAmountFixed2(percent)}%`;

export function summaryOf(form: Planned): OperationSummary {
  const { plannedOutputQuantity, plannedCost } = form;
  const consumedLines = form.consumed.filter(isMaterialBegun);
  const producedLines = form.produced.filter(isMaterialBegun);
  const quantityOf = (lines: readonly MaterialLine[]) =>
    lines.reduce((sum, { quantity }) => sum + cleanNumber(quantity), 0);
  const [consumed, produced] = [quantityOf(consumedLines), quantityOf(producedLines)];
  const extraCosts = form.costs.reduce((sum, cost) => sum + baseAmount(cost), 0);
  const units = [...consumedLines, ...producedLines].map(({ unit }) => normalizeUnitName(unit));
  const isComparable = new Set(units.filter(Boolean)).size <= 1;
  const isPlanned = plannedOutputQuantity > 0;
  const expected = isPlanned ? plannedOutputQuantity : consumed;
  const yieldPercent = expected > 0 ? (quantityOf(producedLines.slice(0, 1)) / expected) * 100 : 0;
  const isCosted = consumedLines.every(({ storedValue }) => storedValue !== null);
  const materialCost = consumedLines.reduce((sum, { storedValue }) => sum + (storedValue ?? 0), 0);
  return {
    consumed,
    produced,
    extraCosts,
    yieldPercent: isPlanned || isComparable ? yieldPercent : null,
    scrap: isComparable ? Math.max(consumed - produced, 0) : null,
    costVariance:
      plannedCost > 0 && consumedLines.length > 0 && isCosted
        ? materialCost + extraCosts - plannedCost
        : null,
  };
}

// ── checks, and what is sent ─────────────────────────────────────────────────────────────────────────────────

/** In the order in which faults are told. */
export function checkOperation(form: OperationState): DocumentProblem | undefined {
  const { consumed, produced, costs } = form;
  if (form.outputWarehouseName.trim() === '') {
    return { message: 'اختر مستودع الإخراج أو أنشئ مستودعاً جديداً', field: 'outputWarehouseName' };
  }
  if (form.inputWarehouseName.trim() === '') {
    return { message: 'اختر مستودع الإدخال أو أنشئ مستودعاً جديداً', field: 'inputWarehouseName' };
  }
  const inLine = (
    message: string,
    grid: OperationGrid,
    rowId: number,
    columnId: string,
  ): DocumentProblem => ({
    message,
    grid,
    cell: { rowId, columnId },
  });
  const findOpen = (lines: readonly MaterialLine[]) =>
    lines.find((line) => isMaterialBegun(line) && !isFilled(line)) ??
    (lines.some(isFilled) ? undefined : lines[0]);
  for (const [grid, lines, message] of [
    ['consumed', consumed, 'أدخل المادة الأولى والكمية المستخدمة منها'],
    ['produced', produced, 'أدخل المادة المصنعة والكمية الناتجة منها'],
  ] as const) {
    const open = findOpen(lines);
    if (open) return inLine(message, grid, open.id, open.item.trim() === '' ? 'item' : 'quantity');
  }
  const products = produced.filter(isFilled);
  if (!doSharesAddUp(products)) return inLine(WRONG_SHARES, 'produced', products[0]!.id, 'share');
  const duplicate = findDuplicateExtraCostAccount(costs);
  if (duplicate) return inLine(duplicateAccount(duplicate.account), 'costs', duplicate.id, 'account');
  return findOpenCost(costs);
}

export function operationToSave(form: OperationState): ManufacturingOperationForm {
  const { consumed, produced, costs, ...header } = form;
  const material = ({ item, materialId, unit, quantity }: MaterialLine) => ({
    item,
    materialId,
    unit,
    quantity,
  });
  const products = produced.filter(isFilled);
  return {
    ...header,
    consumedItems: consumed.filter(isFilled).map(material),
    producedItems: products.map((line) => ({
      ...material(line),
      allocationPercent: sentShare(line, products),
    })),
    extraCosts: costs.filter(isCostBegun).map(({ id: _, ...cost }) => cost),
  };
}
