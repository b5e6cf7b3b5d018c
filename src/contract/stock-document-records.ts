/** Transfers between warehouses and opening stock, as windows and host exchange them. */

import type { InvoicePatternSnapshot } from '../shared/documents/invoice-calculation.ts';
import type { SentInvoicePatternSnapshot } from '../shared/documents/pattern-snapshots.ts';
import type {
  InvoiceHeaderDetails,
  InvoiceLine,
  InvoiceLineDetails,
  InvoicePolicyHeader,
} from './invoice-records.ts';
import type { Stamped } from './records.ts';

/** The host finds the material by its name or number; the id tells materials of one name apart. */
export interface TransferLineForm {
  item: string;
  unit: string;
  quantity: string | number;
  materialId?: string | number;
}

export interface TransferForm {
  /** Missing for a new transfer. */
  id?: string | number | null;
  operationNumber?: string;
  fromWarehouseName: string;
  fromWarehouseId?: string | number;
  toWarehouseName: string;
  toWarehouseId?: string | number;
  /** Year-month-day; empty for today. */
  operationDate: string;
  currencyName: string;
  equivalentRate: string | number;
  exchangeRate: string | number;
  notes: string;
  rows: readonly TransferLineForm[];
}

export interface TransferLine {
  /** 1 to n within the transfer. */
  id: number;
  item: string;
  materialId: number | '';
  unit: string;
  /** Text of the number; 0 is the empty text. */
  quantity: string;
}

export interface TransferOperation extends Stamped {
  id: number;
  operationNumber: string;
  fromWarehouseName: string;
  toWarehouseName: string;
  fromWarehouseId: number | '';
  toWarehouseId: number | '';
  operationDate: string;
  currencyName: string;
  equivalentRate: number;
  exchangeRate: number;
  notes: string;
  createdAt: string;
  rows: TransferLine[];
}

export interface DeletedTransfer {
  operationNumber: string;
  /** Transfers that are left. */
  count: number;
}

export interface SavedTransfer extends DeletedTransfer {
  id: number;
  /** Among all transfers. */
  position: number;
}

export interface OpeningLineForm extends Partial<InvoiceLineDetails> {
  item: string;
  unit: string;
  quantity: string | number;
  /** Of one piece. A total, where one is given, wins over it. Both are meant before discounts, additions and taxes. */
  cost: string | number;
  total?: string | number;
  materialId?: string | number;
}

/** The rate is that of the day, whatever a window knows. */
export interface BeginningInventoryForm extends Partial<InvoiceHeaderDetails> {
  /** Missing for a new entry. */
  id?: string | number | null;
  entryNumber?: string;
  warehouseName: string;
  warehouseId?: string | number;
  /** Year-month-day; empty for today. */
  entryDate: string;
  currencyName: string;
  documentStatus: string;
  notes: string;
  patternId: string;
  patternSnapshot: SentInvoicePatternSnapshot | InvoicePatternSnapshot | null;
  taxRate?: number;
  rows: readonly OpeningLineForm[];
}

export interface BeginningInventoryLine extends Omit<InvoiceLine, 'sourceLineId'> {
  /** What one piece counts in stock, as text. */
  cost: string;
  /** After discounts, additions and taxes, as text. */
  total: string;
}

export interface BeginningInventoryEntry extends InvoicePolicyHeader, Stamped {
  id: number;
  entryNumber: string;
  warehouseName: string;
  warehouseId: number | '';
  entryDate: string;
  currencyName: string;
  equivalentRate: number;
  exchangeRate: number;
  patternId: string;
  notes: string;
  createdAt: string;
  rows: BeginningInventoryLine[];
}

export interface DeletedBeginningInventory {
  entryNumber: string;
  /** Entries that are left. */
  count: number;
}

export interface SavedBeginningInventory extends DeletedBeginningInventory {
  id: number;
  /** Among all entries. */
  position: number;
}
