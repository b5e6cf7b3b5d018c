/** Production models, as windows and host exchange them. */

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
export interface ManufacturingBom {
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
