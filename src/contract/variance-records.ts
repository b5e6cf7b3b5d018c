/** How manufacturing operations compare with what was planned. */
import type { ManufacturingOrder } from './production-records.ts';

export interface ManufacturingVarianceFilters {
  fromDate?: string;
  toDate?: string;
  /** Operations that consume or produce it. */
  materialId?: string | number;
  warehouseName?: string;
  /** Instead of everything: the operations without the orders, or the summary alone. */
  as?: 'rows' | 'summary';
}

/** Quantities of one unit can be added and compared; where units differ, what depends on that is null. */
export interface ManufacturingVarianceRow {
  id: number;
  operationNumber: string;
  operationDate: string;
  warehouseName: string;
  /** Null without a model, or without an order. */
  bomNumber: string | null;
  bomName: string | null;
  orderNumber: string | null;
  plannedInputQuantity: number;
  plannedOutputQuantity: number;
  actualInputQuantity: number;
  /** Of the model's first product; of everything without one. */
  actualOutputQuantity: number;
  inputUnitName: string | null;
  outputUnitName: string | null;
  quantitiesComparable: boolean;
  /** Actual less planned. */
  inputVarianceQuantity: number;
  outputVarianceQuantity: number;
  /** What went in and came out as no product at all. */
  scrapQuantity: number | null;
  plannedCost: number;
  materialCostBase: number;
  extraCostBase: number;
  actualCost: number;
  /** 0 without a planned cost. */
  varianceCost: number;
  yieldPercent: number | null;
  postingStatus: string;
}

export interface ManufacturingVarianceSummary {
  operationCount: number;
  plannedCost: number;
  actualCost: number;
  varianceCost: number;
  /** All operations make their products in one unit. */
  quantitiesComparable: boolean;
  unitName: string;
  actualInputQuantity: number | null;
  plannedOutputQuantity: number | null;
  actualOutputQuantity: number | null;
  scrapQuantity: number | null;
}

export interface ManufacturingVarianceReport {
  /** The newest first. */
  rows: ManufacturingVarianceRow[];
  orders: ManufacturingOrder[];
  summary: ManufacturingVarianceSummary;
}
