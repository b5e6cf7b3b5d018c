/** Orders from customers and to suppliers, which wait for an accountant and become invoices. */
import { withArgument, withoutArgument, type BridgeResult } from './forms.ts';

export type OrderInboxKind = 'sales' | 'purchase';

export type OrderInboxStatus = 'pending' | 'approved' | 'rejected';

/** What became of the invoice that was made of an order. */
export type OrderInvoiceState = 'saved' | 'edited' | 'deleted';

/** As people and sources write it: "2,5" is two and a half. */
export type OrderNumber = number | string;

export interface OrderInboxLine {
  /** The item's id at the source of the order. */
  itemGuid?: string | null;
  itemName: string;
  unit: string;
  quantity: OrderNumber;
  unitPrice: OrderNumber;
  discount?: OrderNumber;
  allowance?: OrderNumber;
}

/** What people type of an order. A purchase order's supplier stands in `customerName` too. */
export interface OrderContent {
  /** The party's id at the source of the order. */
  customerGuid?: string | null;
  customerName: string;
  currency: string;
  requestedDate?: string;
  notes?: string;
  /** A JPEG, PNG or WebP picture, up to 1.4 million characters long. */
  photoDataUrl?: string | null;
  discount?: OrderNumber;
  allowance?: OrderNumber;
  lines: readonly OrderInboxLine[];
}

/** A listed order can be sent back as it came, with what was typed in it. New orders have no id. */
export interface OrderForm extends OrderContent {
  id?: number | string;
  /** Of an order that was listed without photos: it keeps the one that it has. */
  hasPhoto?: boolean;
  /** As it was read. Refused where its source has changed the order since. */
  contentState?: string;
}

/** Fields that only the order's source knows come along. */
export interface OrderInboxRecord extends OrderContent {
  id: number;
  externalOrderId: string | null;
  /** "local": typed in here. */
  sourceName: string;
  status: OrderInboxStatus;
  createdAt: string;
  updatedAt: string;
  reviewedAt: string | null;
  /** The invoice's total while one is linked. */
  total: number;
  rejectionReason?: string | null;
  invoiceId?: string | null;
  invoiceState?: OrderInvoiceState;
  invoiceTotal?: number;
  invoiceUpdatedAt?: string;
  invoiceDeletedAt?: string | null;
  /** The last linked invoice that was deleted. */
  lastInvoiceId?: string;
  /** Of an order that was asked for by its id: stands for what an invoice takes over from it. */
  contentState?: string;
  /** In a list without photos, in place of `photoDataUrl`. */
  hasPhoto?: boolean;
  /** Its source sent more than a window can show. The order keeps it. */
  isPhotoTooLarge?: true;
  /** In a list without photos: its content hasn't been read yet, and soon will. Asked for by its id, it comes whole. */
  isBrief?: true;
  /** Its source wrote what nobody can read: only party, currency and times are known, and nothing can be done with it. */
  isUnreadable?: true;
}

export interface OrderListOptions {
  /** Photos make a list of some thousand orders too large for a window. `getOrderPhoto` answers the one that is shown. */
  withoutPhotos?: boolean;
  /** Only this order. */
  id?: number | string;
  /** The `state` of the last answer: while it is the same, the orders aren't sent again. */
  known?: string;
}

export interface OrderList {
  orders: OrderInboxRecord[];
  /** Of a whole list without photos. Another one says that something has changed. */
  state?: string;
  isUnchanged?: true;
}

export interface OrderStatusRequest {
  id: number | string;
  status: OrderInboxStatus;
  /** Rejected orders need one. Their senders get to read it. */
  rejectionReason?: string;
  /** The user knows that the rejection deletes the order's saved invoice. */
  confirmInvoiceDeletion?: boolean;
  /** On which the decision rests: another one that was taken meanwhile stays. */
  expectedStatus?: OrderInboxStatus;
}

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
  /** The order's `contentState` when the invoice was filled from it. Refused where its source has changed it since. */
  orderState?: string;
  invoice: OrderInvoice;
}

/** The server that phones and the connector program share, and the source there that feeds this company. */
export interface SalesOrderConnection {
  /** Scheme, host and port; empty: not set. */
  apiUrl: string;
  sourceId: string;
}

/** An accounting source, as the server tells of it. */
export interface ConnectorSummaryItem {
  sourceId?: string;
  sourceSystem?: string;
  displayName?: string;
  sourceName?: string;
  lastSeenAt?: string | null;
}

export interface OrderConnectionState {
  /** The sources that can be chosen. */
  connectors: ConnectorSummaryItem[];
  selected: ConnectorSummaryItem | null;
  /** Sales orders that came from the chosen source; without one, from any. */
  receivedCount: number;
  lastReceivedAt: string | null;
}

const listsOrders = withArgument<OrderListOptions | void, BridgeResult<OrderList>>();
const savesOrder = withArgument<OrderForm, BridgeResult<{ id: number }>>();
const reviewsOrder = withArgument<OrderStatusRequest, BridgeResult<{ id: number }>>();
/** Null: the invoice was made of no order. */
const linksOrder = withArgument<OrderInvoiceLinkRequest, BridgeResult<{ id: number | null }>>();

export const orderInboxRequests = {
  /** The last changed order comes first. */
  listSalesOrderInbox: listsOrders,
  listPurchaseOrderInbox: listsOrders,
  getOrderPhoto: withArgument<
    { kind: OrderInboxKind; id: number | string },
    BridgeResult<{ photoDataUrl: string | null }>
  >(),
  /** Only orders that wait for their review can be changed. */
  saveSalesOrderInbox: savesOrder,
  savePurchaseOrderInbox: savesOrder,
  setSalesOrderInboxStatus: reviewsOrder,
  setPurchaseOrderInboxStatus: reviewsOrder,
  updateSalesOrderInboxFromInvoice: linksOrder,
  updatePurchaseOrderInboxFromInvoice: linksOrder,

  getSalesOrderConnection: withoutArgument<BridgeResult<{ settings: SalesOrderConnection }>>(),
  saveSalesOrderConnection: withArgument<
    SalesOrderConnection,
    BridgeResult<{ settings: SalesOrderConnection }>
  >(),
  /** Asks the server with these settings, saved or not. */
  testSalesOrderConnection: withArgument<SalesOrderConnection, BridgeResult<OrderConnectionState>>(),
};
