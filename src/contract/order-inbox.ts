/** Orders from customers and to suppliers, which wait for an accountant and become invoices. */
import { withArgument, type BridgeResult } from './forms.ts';

export type OrderInboxKind = 'sales' | 'purchase';

/** What an order takes over from its invoice. Numbers may be texts. */
export interface OrderInvoice {
  id: string | number;
  supplier: string;
  currencyName: string;
  notes: string;
  totalForeign?: number;
  rows: readonly {
    item: string;
    unit: string;
    quantity: string | number;
    price: string | number;
    discountValue?: string | number;
    discountPercent?: string | number;
    additionValue?: string | number;
    additionPercent?: string | number;
  }[];
  adjustmentRows: readonly {
    discount?: string | number;
    discountPercent?: string | number;
    addition?: string | number;
    additionPercent?: string | number;
  }[];
}

export interface OrderInvoiceLinkRequest {
  /** Without it the order is found by its invoice. */
  orderId?: string | number;
  invoice: OrderInvoice;
}

/** Null: the invoice was made of no order. */
const linksOrder = withArgument<OrderInvoiceLinkRequest, BridgeResult<{ id: number | null }>>();

export const orderInboxRequests = {
  updateSalesOrderInboxFromInvoice: linksOrder,
  updatePurchaseOrderInboxFromInvoice: linksOrder,
};
