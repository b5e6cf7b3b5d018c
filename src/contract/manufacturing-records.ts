/** Production models and manufacturing operations, as windows and host exchange them. */

import type { Stamped } from './records.ts';

/** The host finds the material by its id, else by its name or number. */
interface ModelMaterialForm {
  materialId?: string | number | null;
  itemName?: string | null;
  unitName?: string | null;
}

export interface ManufacturingBomOutputForm extends ModelMaterialForm {
  /** Of older callers, which name it as the header does. */
  outputQuantity?: string | number;
  quantity?: string | number;
  /** The share of the cost that it bears. */
  allocationPercent?: string | number;
}

export interface ManufacturingBomLineForm extends ModelMaterialForm {
  plannedQuantity: string | number;
  /** On top of the planned quantity. */
  wastePercent?: string | number;
}

export interface ManufacturingBomExtraCostForm {
  accountId?: string | number | null;
  account: string;
  description?: string | null;
  amount: string | number;
}

export interface ManufacturingBomForm {
  /** Missing for a new model. */
  id?: string | number | null;
  bomNumber: string;
  bomName: string;
  version?: string | number;
  /** The only product where `outputs` names none. */
  outputMaterialId?: string | number | null;
  outputItemName?: string | null;
  outputUnitName?: string | null;
  outputQuantity?: string | number;
  /** Year-month-day; empty for today. */
  effectiveFrom?: string;
  status?: string;
  notes?: string | null;
  outputs?: readonly ManufacturingBomOutputForm[];
  lines?: readonly ManufacturingBomLineForm[];
  extraCosts?: readonly ManufacturingBomExtraCostForm[];
}

interface ModelMaterial {
  id: number;
  lineNo: number;
  materialId: number | null;
  itemName: string;
  unitName: string;
}

export interface ManufacturingBomOutput extends ModelMaterial {
  quantity: number;
  allocationPercent: number;
}

export interface ManufacturingBomLine extends ModelMaterial {
  plannedQuantity: number;
  wastePercent: number;
}

export interface ManufacturingBomExtraCost {
  id: number;
  lineNo: number;
  accountId: number | null;
  account: string;
  description: string;
  /** In the base currency. */
  amount: number;
}

/** How products are made: what goes in, what comes out, and what else it costs. */
export interface ManufacturingBom extends Stamped {
  id: number;
  bomNumber: string;
  bomName: string;
  version: number;
  /** The first product, which stands among the outputs too. */
  outputMaterialId: number | null;
  outputItemName: string;
  outputUnitName: string;
  outputQuantity: number;
  effectiveFrom: string;
  status: string;
  notes: string | null;
  outputs: ManufacturingBomOutput[];
  lines: ManufacturingBomLine[];
  extraCosts: ManufacturingBomExtraCost[];
}

export interface SavedManufacturingBom {
  id: number;
  bomNumber: string;
  outputCount: number;
  lineCount: number;
  extraCostCount: number;
}

export interface DeletedManufacturingBom {
  id: number;
  bomNumber: string;
  bomName: string;
}

/** The host finds the material by its name or number; the id tells materials of one name apart. */
export interface ManufacturingMaterialLineForm {
  item: string;
  materialId?: string | number | null;
  unit: string;
  quantity: string | number;
  /** Of products: the share of the cost that it bears, in percent. Without any, they divide it by their quantities. */
  allocationPercent?: string | number;
}

/** Labour, energy or services. */
export interface ManufacturingExtraCostForm {
  description?: string;
  /** The account that it is charged to, by label, number or name. */
  account: string;
  accountId?: string | number;
  /** In the currency of the cost. */
  amount: string | number;
  /** Without one, the account's. */
  currencyName?: string;
  /** A pair of 1 and 1 in another currency than the company's stands for the rates of the day. */
  equivalentRate?: string | number;
  exchangeRate?: string | number;
}

/** Warehouses as the stock sees them: materials leave the output warehouse, products enter the input warehouse. */
export interface ManufacturingOperationForm {
  /** Missing for a new operation. */
  id?: string | number | null;
  operationNumber?: string;
  /** Year-month-day; empty for today. */
  operationDate: string;
  outputWarehouseName?: string;
  outputWarehouseId?: string | number;
  /** Without one, the output warehouse. */
  inputWarehouseName?: string;
  inputWarehouseId?: string | number;
  /** Of older callers, for whom one warehouse is both. */
  warehouseName?: string;
  consumedItems?: readonly ManufacturingMaterialLineForm[];
  producedItems?: readonly ManufacturingMaterialLineForm[];
  /** Of older callers, who know a single line of each. */
  consumedItem?: ManufacturingMaterialLineForm;
  producedItem?: ManufacturingMaterialLineForm;
  extraCosts?: readonly ManufacturingExtraCostForm[];
  notes?: string;
  /** Of the types "rawMaterialsOut" and "readyProductIn". */
  inputPatternId?: string;
  outputPatternId?: string;
  bomId?: string | number | null;
  productionOrderId?: string | number | null;
  plannedInputQuantity?: string | number;
  plannedOutputQuantity?: string | number;
  /** In the base currency, as all costs below. */
  plannedCost?: string | number;
}

/** Numbers are texts of the stored ones; 0 is the empty text. */
export interface ManufacturingMaterialLine {
  /** The place that it had in the window. */
  id: number;
  item: string;
  materialId: number | '';
  unit: string;
  quantity: string;
  /** Of products alone. */
  allocationPercent: string;
  /** Of one entered unit. */
  cost: string;
  total: string;
}

export interface ManufacturingExtraCost {
  /** 1 to n within the operation. */
  id: number;
  description: string;
  account: string;
  accountId: number | '';
  /** In the currency of the cost. */
  amount: string;
  amountBase: number;
  currencyName: string;
  /** With 10 decimals. */
  equivalentRate: string;
  exchangeRate: string;
}

type FirstLine = Pick<ManufacturingMaterialLine, 'item' | 'unit' | 'quantity'>;

export interface ManufacturingOperation extends Stamped {
  id: number;
  operationNumber: string;
  operationDate: string;
  /** For older callers: the output warehouse. */
  warehouseId: number | '';
  warehouseName: string;
  outputWarehouseId: number | '';
  outputWarehouseName: string;
  inputWarehouseId: number | '';
  inputWarehouseName: string;
  inputPatternId: string;
  outputPatternId: string;
  notes: string;
  bomId: number | '';
  productionOrderId: number | '';
  plannedInputQuantity: string;
  plannedOutputQuantity: string;
  scrapQuantity: string;
  plannedCost: string;
  actualCost: string;
  varianceCost: string;
  yieldPercent: string;
  postingStatus: string;
  createdAt: string;
  consumedItems: ManufacturingMaterialLine[];
  producedItems: ManufacturingMaterialLine[];
  /** For older callers: the first line of each list, or an empty one. */
  consumedItem: FirstLine;
  producedItem: FirstLine;
  extraCosts: ManufacturingExtraCost[];
}

interface MovedMaterials {
  /** Those that have a name, joined. */
  names: string;
  quantity: number;
}

/** An operation as the list of movements shows it. Costs are in the base currency. */
export interface ManufacturingMovement {
  id: number;
  number: string;
  date: string;
  outputWarehouse: string;
  inputWarehouse: string;
  consumed: MovedMaterials;
  produced: MovedMaterials;
  materialCost: number;
  extraCosts: number;
  notes: string;
}

export interface DeletedManufacturingOperation {
  operationNumber: string;
  /** Operations that are left. */
  count: number;
}

export interface SavedManufacturingOperation extends DeletedManufacturingOperation {
  id: number;
  /** The output warehouse. */
  warehouseName: string;
  outputWarehouseId: number;
  outputWarehouseName: string;
  inputWarehouseId: number;
  inputWarehouseName: string;
  /** Empty where nothing was worth anything. */
  journalEntryNumber: string;
  /** Among all operations. */
  position: number;
}
