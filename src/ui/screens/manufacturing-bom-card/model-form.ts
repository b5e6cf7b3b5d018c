/** A production model while it is typed: from the stored record to the form, and from the form to what is saved. */

import type { ManufacturingBom, ManufacturingBomForm } from '../../../contract/manufacturing-records.ts';
import { todayIsoDate } from '../../../shared/dates.ts';
import { blankRows, mergeWithBlankRows } from '../../../shared/documents/document-grid.ts';
import { formatRateText } from '../../../shared/formats.ts';
import { cleanNumber, idOrNull } from '../../../shared/numbers.ts';
import { WRONG_SHARES } from '../../../shared/stock/cost-shares.ts';
import { cleanText } from '../../../shared/values.ts';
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
import { blankMaterialLine, isFilled, type MaterialLine } from '../../kits/stock-lines/stock-line.ts';

const ROWS = 50;
export const STORED_DECIMALS = 4;

export interface InputLine extends MaterialLine {
  waste: string;
}

export interface ModelState {
  bomNumber: string;
  bomName: string;
  notes: string;
  /** These three stay as they were read. */
  version: number;
  effectiveFrom: string;
  status: string;
  outputs: readonly ProductLine[];
  inputs: readonly InputLine[];
  costs: readonly CostLine[];
}

export type ModelGrid = 'outputs' | 'inputs' | 'costs';

export const blankInput = (id: number): InputLine => ({ ...blankMaterialLine(id), waste: '' });
export const blankModel = (): ModelState => ({
  bomNumber: '',
  bomName: '',
  notes: '',
  version: 1,
  effectiveFrom: todayIsoDate(),
  status: 'active',
  outputs: blankRows(ROWS, blankProduct),
  inputs: blankRows(ROWS, blankInput),
  costs: blankRows(ROWS, blankCost),
});

const numberText = (value: number): string => (value ? formatRateText(value, STORED_DECIMALS) : '');

interface StoredMaterial {
  materialId: number | null;
  itemName: string;
  unitName: string;
}

const materialCells = (
  { materialId, itemName, unitName }: StoredMaterial,
  quantity: number,
): MaterialLine => ({
  id: 0,
  item: itemName,
  unit: unitName,
  quantity: numberText(quantity),
  materialId: cleanText(materialId),
});

/** Models of older files may name their only product in the header alone. */
export const productsOf = (model: ManufacturingBom) =>
  model.outputs.length
    ? model.outputs
    : [
        {
          materialId: model.outputMaterialId,
          itemName: model.outputItemName,
          unitName: model.outputUnitName,
          quantity: model.outputQuantity || 1,
          allocationPercent: 100,
        },
      ];

export function modelState(model: ManufacturingBom): ModelState {
  const blank = blankModel();
  const outputs = productsOf(model).map((output) => ({
    ...materialCells(output, output.quantity),
    share: shareText(output.allocationPercent),
  }));
  const inputs = model.lines.map((line) => ({
    ...materialCells(line, line.plannedQuantity),
    waste: numberText(line.wastePercent),
  }));
  const costs = model.extraCosts.map(({ account, accountId, description, amount }) => ({
    id: 0,
    account,
    accountId: cleanText(accountId),
    description,
    amount: costAmountText(amount),
  }));
  return {
    bomNumber: model.bomNumber,
    bomName: model.bomName,
    notes: model.notes ?? '',
    version: model.version || 1,
    effectiveFrom: model.effectiveFrom.slice(0, 10) || blank.effectiveFrom,
    status: model.status || blank.status,
    outputs: mergeWithBlankRows(outputs, blank.outputs),
    inputs: mergeWithBlankRows(inputs, blank.inputs),
    costs: mergeWithBlankRows(costs, blank.costs),
  };
}

const isBegun = ({ id: _, ...cells }: object & { id: number }): boolean =>
  Object.values(cells).some((text) => cleanText(text) !== '');

export const signatureOf = ({ outputs, inputs, costs, ...header }: ModelState): string =>
  JSON.stringify([header, ...[outputs, inputs, costs].map((rows) => rows.filter(isBegun))]);

/** In the order in which faults are told. */
export function checkModel(form: ModelState): DocumentProblem | undefined {
  const { outputs, inputs, costs } = form;
  for (const field of ['bomNumber', 'bomName'] as const) {
    if (form[field].trim() === '') return { message: 'رقم النموذج واسمه مطلوبان', field };
  }
  const inLine = (message: string, grid: ModelGrid, id: number, columnId: string): DocumentProblem => ({
    message,
    grid,
    cell: { rowId: id, columnId },
  });
  const missingIn = ({ item }: MaterialLine) => (item.trim() === '' ? 'item' : 'quantity');
  const firstOpen = (rows: readonly MaterialLine[]) => rows.find((row) => isBegun(row) && !isFilled(row));
  const products = outputs.filter(isFilled);
  if (!products.length) {
    const row = firstOpen(outputs) ?? outputs[0]!;
    const message = 'أضف مادة مصنعة واحدة على الأقل مع كمية أكبر من صفر';
    return inLine(message, 'outputs', row.id, missingIn(row));
  }
  if (!inputs.some(isFilled)) {
    const row = firstOpen(inputs) ?? inputs[0]!;
    return inLine('أضف مادة أولية واحدة على الأقل', 'inputs', row.id, missingIn(row));
  }
  if (!doSharesAddUp(products)) return inLine(WRONG_SHARES, 'outputs', products[0]!.id, 'share');
  const cost = findOpenCost(costs);
  if (cost) return cost;
  // A recipe that silently lost one of its materials would cost every product too little.
  for (const [grid, rows] of [['outputs', outputs] as const, ['inputs', inputs] as const]) {
    const open = firstOpen(rows);
    if (open) return inLine('أكمل السطر: المادة والكمية مطلوبة', grid, open.id, missingIn(open));
  }
  return undefined;
}

export function modelToSave(form: ModelState): ManufacturingBomForm {
  const { outputs, inputs, costs, version, ...header } = form;
  const material = ({ materialId, item, unit }: MaterialLine) => ({
    materialId: idOrNull(materialId),
    itemName: item,
    unitName: unit,
  });
  const products = outputs.filter(isFilled);
  const [primary] = products;
  return {
    ...header,
    version: version || 1,
    ...(primary && {
      outputMaterialId: idOrNull(primary.materialId),
      outputItemName: primary.item,
      outputUnitName: primary.unit,
      outputQuantity: cleanNumber(primary.quantity),
    }),
    outputs: products.map((row) => ({
      ...material(row),
      quantity: cleanNumber(row.quantity),
      allocationPercent: cleanNumber(sentShare(row, products)),
    })),
    lines: inputs.filter(isFilled).map((row) => ({
      ...material(row),
      plannedQuantity: cleanNumber(row.quantity),
      wastePercent: cleanNumber(row.waste),
    })),
    extraCosts: costs.filter(isCostBegun).map(({ accountId, account, description, amount }) => ({
      ...{ accountId: idOrNull(accountId), account, description },
      amount: cleanNumber(amount),
    })),
  };
}
