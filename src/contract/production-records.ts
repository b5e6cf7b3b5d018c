/** Production orders, as windows and host exchange them. */

import type { Stamped } from './records.ts';

/** It follows what the operations of the order have produced. */
export type ProductionOrderStatus = 'planned' | 'in_progress' | 'completed';

export interface ManufacturingOrderForm {
  /** Missing for a new order. */
  id?: string | number | null;
  /** Without it a stored order keeps its own; new ones always get the next. */
  orderNumber?: string;
  bomId: string | number | null;
  warehouseId?: string | number | null;
  warehouseName?: string | null;
  plannedQuantity: string | number;
  /** The three figures count only until the first operation works for the order. */
  actualQuantity?: string | number;
  scrapQuantity?: string | number;
  actualCost?: string | number;
  plannedCost?: string | number;
  status?: ProductionOrderStatus;
  /** Year-month-day. */
  plannedStartDate?: string | null;
  completedDate?: string | null;
  notes?: string | null;
}

/** So much of the first product of a model is to be made. */
export interface ManufacturingOrder extends Stamped {
  id: number;
  orderNumber: string;
  bomId: number;
  bomNumber: string;
  bomName: string;
  outputItemName: string;
  warehouseId: number | null;
  warehouseName: string | null;
  plannedQuantity: number;
  actualQuantity: number;
  scrapQuantity: number;
  plannedCost: number;
  actualCost: number;
  /** Actual less planned. */
  quantityVariance: number;
  costVariance: number;
  /** What is good of it, in percent of the planned quantity. */
  yieldPercent: number;
  status: ProductionOrderStatus;
  plannedStartDate: string | null;
  completedDate: string | null;
  notes: string | null;
}

export interface SavedManufacturingOrder {
  id: number;
  orderNumber: string;
}
