/** Orders from outside, which wait for an accountant and become invoices. */
import type {
  OrderForm,
  OrderInboxKind,
  OrderInvoiceLinkRequest,
  orderInboxRequests,
  OrderList,
  OrderListOptions,
  OrderStatusRequest,
  SalesOrderConnection,
} from '../../contract/order-inbox.ts';
import { withActiveCompanyClient } from '../../data/clients.ts';
import { listChangedOrders, readOrderPhoto } from '../../documents/orders/list-orders.ts';
import {
  getSalesOrderConnection,
  saveSalesOrderConnection,
  testSalesOrderConnection,
} from '../../documents/orders/order-connection.ts';
import { linkSavedInvoice, saveOrder, setReviewedOrderStatus } from '../../documents/orders/review-orders.ts';
import { answer, change, type Handlers } from './handlers.ts';

const lists = (kind: OrderInboxKind, fallback: string) =>
  answer(
    (options: OrderListOptions | void): Promise<OrderList> =>
      withActiveCompanyClient((client) => listChangedOrders(client, kind, options ?? {})),
    fallback,
    { orders: [] },
  );

const saves = (kind: OrderInboxKind, fallback: string) =>
  change(
    async (form: OrderForm) => ({
      id: await withActiveCompanyClient((client) => saveOrder(client, kind, form)),
    }),
    fallback,
  );

const reviews = (kind: OrderInboxKind, fallback: string) =>
  change(
    async (request: OrderStatusRequest) => ({ id: await setReviewedOrderStatus(kind, request) }),
    fallback,
  );

const links = (kind: OrderInboxKind, fallback: string) =>
  change(
    async (request: OrderInvoiceLinkRequest) => ({ id: await linkSavedInvoice(kind, request) }),
    fallback,
  );

export const orderInboxHandlers: Handlers<typeof orderInboxRequests> = {
  listSalesOrderInbox: lists('sales', 'تعذر قراءة طلبات البيع'),
  listPurchaseOrderInbox: lists('purchase', 'تعذر قراءة طلبات الشراء'),
  getOrderPhoto: answer(
    async ({ kind, id }: { kind: OrderInboxKind; id: number | string }) => ({
      photoDataUrl: await withActiveCompanyClient((client) => readOrderPhoto(client, kind, id)),
    }),
    'تعذر قراءة صورة الطلب',
  ),
  saveSalesOrderInbox: saves('sales', 'تعذر حفظ طلب البيع'),
  savePurchaseOrderInbox: saves('purchase', 'تعذر حفظ طلب الشراء'),
  setSalesOrderInboxStatus: reviews('sales', 'تعذر تحديث الطلب'),
  setPurchaseOrderInboxStatus: reviews('purchase', 'تعذر تحديث طلب الشراء'),
  updateSalesOrderInboxFromInvoice: links('sales', 'تعذر تحديث طلب البيع من الفاتورة'),
  updatePurchaseOrderInboxFromInvoice: links('purchase', 'تعذر تحديث طلب الشراء من الفاتورة'),

  getSalesOrderConnection: answer(
    async () => ({ settings: await getSalesOrderConnection() }),
    'تعذر قراءة إعدادات الاتصال',
  ),
  saveSalesOrderConnection: change(
    async (settings: SalesOrderConnection) => ({ settings: await saveSalesOrderConnection(settings) }),
    'تعذر حفظ إعدادات الاتصال',
  ),
  testSalesOrderConnection: answer(
    (settings: SalesOrderConnection) => testSalesOrderConnection(settings),
    'تعذر فحص الاتصال',
  ),
};
