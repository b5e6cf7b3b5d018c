/** Orders that become invoices. */
import type {
  OrderInboxKind,
  OrderInvoiceLinkRequest,
  orderInboxRequests,
} from '../../contract/order-inbox.ts';
import { withCompanyTransaction } from '../../data/clients.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { updateOrderInboxFromInvoice } from '../../documents/orders/invoice-link.ts';
import { answer, type Handlers } from './handlers.ts';

const linksOrder = (kind: OrderInboxKind, fallback: string) =>
  answer(
    async (request: OrderInvoiceLinkRequest) => ({
      id: await withCompanyTransaction(requireActiveDatabaseName(), (client) =>
        updateOrderInboxFromInvoice(client, kind, request),
      ),
    }),
    fallback,
  );

type Answered = 'updateSalesOrderInboxFromInvoice' | 'updatePurchaseOrderInboxFromInvoice';

/** Nobody answers these yet, and pages go on without them. */
export type WaitingOrderRequest = Exclude<keyof typeof orderInboxRequests, Answered>;

export const orderInboxHandlers: Handlers<Pick<typeof orderInboxRequests, Answered>> = {
  updateSalesOrderInboxFromInvoice: linksOrder('sales', 'تعذر تحديث طلب البيع من الفاتورة'),
  updatePurchaseOrderInboxFromInvoice: linksOrder('purchase', 'تعذر تحديث طلب الشراء من الفاتورة'),
};
