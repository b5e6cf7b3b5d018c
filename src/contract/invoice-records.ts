/** Purchase and sales invoices and their returns, as windows and host exchange them: four kinds of one shape. */

import type { InvoicePatternSnapshot } from '../shared/documents/invoice-calculation.ts';
import type { SentInvoicePatternSnapshot } from '../shared/documents/pattern-snapshots.ts';
import type { Stamped } from './records.ts';

/** What a line holds beside its material, quantity and price, as its window knows it. Texts as typed. */
export interface InvoiceLineDetails {
  giftQuantity: string | number;
  warehouse: string;
  warehouseId: string | number;
  discountPercent: string | number;
  discountValue: string | number;
  additionPercent: string | number;
  additionValue: string | number;
  statement: string;
  secondQuantity: string | number;
  secondUnit: string;
  thirdQuantity: string | number;
  thirdUnit: string;
  productionDate: string;
  expiryDate: string;
  costCenter: string;
  costCenterId: string | number;
  category: string;
  length: string | number;
  width: string | number;
  height: string | number;
  count: string | number;
  remainingValuePercent: string | number;
  remainingValue: string | number;
  itemNet: string | number;
  itemTaxNet: string | number;
  barcode: string;
}

/** As sent. The host finds the material by its name or number. */
export interface InvoiceLineForm extends Partial<InvoiceLineDetails> {
  item: string;
  unit: string;
  quantity: string | number;
  price: string | number;
  /** Of returns: the line that comes back. */
  sourceLineId?: string | number;
  materialId?: string | number;
  /** Proposed, since nobody has paid another one yet, and left as it was: no price of this customer. */
  isPurchasePrice?: boolean;
  /** Sales alone. */
  unitCost?: number;
  purchaseValue?: number;
  netProfit?: number;
  profitMargin?: number;
}

export interface InvoiceLine extends InvoiceLineDetails {
  /** 1 to n within the invoice. */
  id: number;
  /** Of purchases and sales the line's own id in the tables, so that a return can point to it. */
  sourceLineId: number | '';
  materialId: number | '';
  item: string;
  unit: string;
  /** Texts of the numbers; 0 is the empty text. */
  quantity: string;
  price: string;
  taxableBase: number;
  taxRate: number;
  taxAmount: number;
  unitCost?: number;
  purchaseValue?: number;
  netProfit?: number;
  profitMargin?: number;
}

/** A discount or addition of the whole invoice, on an account of its own. */
export interface InvoiceAdjustmentForm {
  account: string;
  accountId?: string | number;
  discount?: string | number;
  discountPercent?: string | number;
  addition?: string | number;
  additionPercent?: string | number;
  statement?: string;
  currencyName?: string;
  equivalentRate?: string | number;
  exchangeRate?: string | number;
  category?: string;
  /** Bears an addition in place of the party. */
  counterAccount?: string;
  counterAccountId?: string | number;
  /** Counts in the total alone. Whoever saves is asked for nothing here: the account decides. */
  isBesideGoods?: boolean;
}

export interface InvoiceAdjustmentLine extends Required<InvoiceAdjustmentForm> {
  id: number;
}

export interface InvoiceHeaderDetails {
  address: string;
  branch: string;
  branchId: string;
  distributor: string;
  seller: string;
  costCenter: string;
  costCenterId: string;
  paymentTerms: string;
  dueDate: string;
  electronicPaymentReference: string;
  customerRenewalValid: boolean;
}

export interface InvoiceForm extends Partial<InvoiceHeaderDetails> {
  /** Missing for a new invoice. */
  id?: string | number | null;
  invoiceNumber?: string;
  /** The party of all four kinds. */
  supplier: string;
  /** Where no card has its name any more. */
  partyAccountId?: string | number;
  sourceInvoiceId?: string | number;
  /** The source as the window has read it: what it shows is what comes back. */
  sourceUpdatedAt?: string;
  currencyName: string;
  equivalentRate: string | number;
  exchangeRate: string | number;
  paymentType: string;
  /** Year-month-day; empty for today. */
  invoiceDate: string;
  warehouseName: string;
  warehouseId?: string | number;
  notes: string;
  patternId: string;
  patternSnapshot: SentInvoicePatternSnapshot | null;
  taxRate?: number;
  documentStatus: string;
  rows: readonly InvoiceLineForm[];
  adjustmentRows: readonly InvoiceAdjustmentForm[];
  /** The order from outside that it was made from, and its `contentState` then. */
  orderId?: string | number;
  orderState?: string;
}

export type PostingMode = 'automatic' | 'manual' | 'none';

export interface InvoicePolicyHeader extends InvoiceHeaderDetails {
  patternSnapshot: InvoicePatternSnapshot;
  patternRevision: number;
  journalMode: PostingMode;
  inventoryMode: PostingMode;
  affectsAverageCost: boolean;
  affectsProfit: boolean;
  taxRate: number;
  taxableTotal: number;
  taxTotal: number;
  documentStatus: string;
  printCount: number;
}

export interface InvoiceRecord extends InvoicePolicyHeader, Stamped {
  id: number;
  invoiceNumber: string;
  patternId: string;
  /** Of returns. */
  sourceInvoiceId?: number | '';
  supplier: string;
  partyAccountId: number | '';
  currencyName: string;
  /** With 10 decimals. */
  equivalentRate: string;
  exchangeRate: string;
  baseCurrencyName: string;
  totalForeign: number;
  totalBase: number;
  paymentType: string;
  invoiceDate: string;
  warehouseName: string;
  warehouseId: number | '';
  notes: string;
  createdAt: string;
  rows: InvoiceLine[];
  adjustmentRows: InvoiceAdjustmentLine[];
}

export interface SavedInvoice {
  id: number;
  invoiceNumber: string;
  total: number;
  baseCurrencyName: string;
  totalForeign: number;
  totalBase: number;
  /** Invoices of the kind, and this one's place among them. */
  count: number;
  position: number;
}

export interface DeletedInvoice {
  invoiceNumber: string;
  count: number;
}
