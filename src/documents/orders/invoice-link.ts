/**
 * An order from which an invoice was made follows it: the first save links the two, each later one rewrites the order, and
 * when the invoice is deleted the order remembers that. What the payload holds besides stays as its source wrote it.
 */
import type { OrderInboxKind, OrderInvoice, OrderInvoiceLinkRequest } from '../../contract/order-inbox.ts';
import type { SqlServerClient } from '../../data/server/client.ts';
import { getGeneralAmounts, linkedAdjustmentAmount } from '../../shared/documents/invoice-calculation.ts';
import { deliveryDateNote, ORDER_CHANGED } from '../../shared/documents/orders.ts';
import { cleanNumber, wholeNumber } from '../../shared/numbers.ts';
import { cleanText, cutText, isRecord, round } from '../../shared/values.ts';
import { contentStateOf } from './order-records.ts';
import { findOrderOfInvoice, lockOrder, writeOrder, type StoredOrder } from './stored-orders.ts';

/**
 * Limits handed to cutText for what goes from the invoice into the payload.
 */
const LENGTHS = { party: 200, currency: 30, item: 200, unit: 80, notes: 2000, invoiceId: 80 };

/**
 * Answers the order an invoice may be written to, or throws before anything is changed. It is used
 * only where the request names the order; one found through its invoice skips these checks.
 */
async function lockForInvoice(
  client: SqlServerClient,
  kind: OrderInboxKind,
  orderId: number,
  invoiceId: string,
  orderState: string | undefined,
): Promise<StoredOrder> {
  // Locked before the checks, since they judge the very state that writeOrder replaces afterwards.
  const order = await lockOrder(client, kind, orderId);
  if (!order) throw new Error('لم يتم العثور على الطلب المرتبط بالفاتورة');
  const linkedId = await findOrderOfInvoice(client, kind, invoiceId);
  // An invoice has one order at most, and below, an order one invoice at most. Saving the same
  // pair again passes both.
  if (linkedId && linkedId !== orderId) throw new Error('هذه الفاتورة مرتبطة بطلب آخر');
  if (order.invoiceId && order.invoiceId !== invoiceId) {
    throw new Error('الطلب مرتبط بفاتورة أخرى بالفعل');
  }
  // Only a new link is refused. An order rejected after it got its invoice goes on following it.
  if (order.status === 'rejected' && !order.invoiceId) {
    throw new Error('رُفض الطلب الذي أُنشئت منه هذه الفاتورة. أعده للمراجعة أولًا.');
  }
  // Later saves aren't compared, because followInvoice has itself changed the payload since the
  // form was filled. Without an orderState the first save isn't compared either.
  const isFirstSave = !order.invoiceId;
  if (isFirstSave && orderState && orderState !== contentStateOf(order.payload))
    throw new Error(ORDER_CHANGED);
  return order;
}

/** Answers the order's id; null where the invoice was made of none. */
export async function updateOrderInboxFromInvoice(
  client: SqlServerClient,
  kind: OrderInboxKind,
  { orderId, orderState, invoice }: OrderInvoiceLinkRequest,
): Promise<number | null> {
  // Zero means that no order was named; negative numbers are treated the same.
  const namedId = Math.max(wholeNumber(orderId), 0);
  const invoiceId = cutText(invoice.id, LENGTHS.invoiceId);
  // Looks for an existing link only if no order was named, which is how later saves find theirs.
  const linkedId = !namedId && invoiceId ? await findOrderOfInvoice(client, kind, invoiceId) : null;
  const order = namedId
    ? await lockForInvoice(client, kind, namedId, invoiceId, orderState)
    : linkedId && (await lockOrder(client, kind, linkedId));
  // Orders come from outside. One that can't be read must not stop the sale.
  if (!order) return null;
  // The invoice's id goes into the payload and separately to writeOrder; the two have to agree.
  await writeOrder(client, kind, order.id, { payload: followInvoice(order, invoice, invoiceId), invoiceId });
  return order.id;
}

/**
 * Builds the new payload without writing it. The stored one is spread first, so unknown keys stay
 * and the invoice's values win. A lastInvoiceId stays too, while invoiceDeletedAt is cleared.
 */
function followInvoice({ payload: stored, ...order }: StoredOrder, invoice: OrderInvoice, invoiceId: string) {
  const customerName = cutText(invoice.supplier, LENGTHS.party);
  const currency = cutText(invoice.currencyName, LENGTHS.currency);
  const rows = invoice.rows.filter(({ item }) => cleanText(item));
  if (!invoiceId || !customerName || !currency || !rows.length) {
    throw new Error('بيانات الفاتورة غير مكتملة لتحديث الطلب');
  }
  const storedLines: unknown[] = Array.isArray(stored.lines) ? stored.lines : [];
  // Rows are paired with stored lines by position, counted after rows without an item are dropped.
  // A row beyond the stored lines gets undefined and so no itemGuid.
  const lines = rows.map((row, index) => toOrderLine(row, storedLines[index]));
  const subtotal = lines.reduce(
    (sum, line) => sum + line.quantity * line.unitPrice - line.discount + line.allowance,
    0,
  );
  // Discount and addition both take the subtotal as their base; the addition isn't reckoned from
  // the discounted amount. With a subtotal of 27, a discount of 10 % is 2.7.
  const general = invoice.adjustmentRows.map((row) =>
    getGeneralAmounts(row, { discount: subtotal, addition: subtotal }),
  );
  const discount = round(general.reduce((sum, row) => sum + row.discount, 0));
  const allowance = round(general.reduce((sum, row) => sum + row.addition, 0));
  // The invoice's own total is preferred. Only without a finite one is it reckoned from the lines,
  // and then it doesn't fall below zero.
  const { totalForeign } = invoice;
  return {
    ...stored,
    customerName,
    customerGuid: cleanText(stored.customerName) === customerName ? (stored.customerGuid ?? null) : null,
    currency,
    notes: cutText(
      withoutDeliveryDate(cleanText(invoice.notes), cleanText(stored.requestedDate)),
      LENGTHS.notes,
    ),
    discount,
    allowance,
    lines,
    invoiceId,
    invoiceTotal: Number.isFinite(totalForeign)
      ? totalForeign
      : Math.max(round(subtotal - discount + allowance), 0),
    invoiceState: order.invoiceId === invoiceId ? 'edited' : 'saved',
    invoiceUpdatedAt: new Date().toISOString(),
    invoiceDeletedAt: null,
  };
}

/** The source knows its items by an id of its own, which stays as long as the item does. */
function toOrderLine(row: OrderInvoice['rows'][number], stored: unknown) {
  const itemName = cutText(row.item, LENGTHS.item);
  const quantity = cleanNumber(row.quantity);
  const unitPrice = cleanNumber(row.price);
  // Percentages of a row refer to this amount before either adjustment: 10 × 3 = 30, so 10 % are
  // 3.
  const gross = quantity * unitPrice;
  // The stored line comes from outside and may be anything, so its shape is checked before its
  // name.
  const isSameItem = isRecord(stored) && cleanText(stored.itemName) === itemName;
  return {
    itemGuid: isSameItem ? (stored.itemGuid ?? null) : null,
    itemName,
    unit: cutText(row.unit, LENGTHS.unit),
    quantity,
    unitPrice,
    discount: round(linkedAdjustmentAmount(row.discountValue, row.discountPercent, gross)),
    allowance: round(linkedAdjustmentAmount(row.additionValue, row.additionPercent, gross)),
  };
}

/**
 * Takes off the delivery date only where it opens the notes and matches the order's date.
 * Otherwise they stay as they are, and an order without a date loses nothing.
 */
function withoutDeliveryDate(notes: string, requestedDate: string): string {
  const note = deliveryDateNote(requestedDate);
  return requestedDate && notes.startsWith(note) ? notes.slice(note.length).trim() : notes;
}

/** Answers the id of the order that has lost its invoice, if there is one. Its review isn't undone. */
export async function markOrderInvoiceDeleted(
  client: SqlServerClient,
  kind: OrderInboxKind,
  invoiceId: string | number,
): Promise<number | null> {
  const id = cleanText(invoiceId);
  // An empty id isn't looked up, as it names no invoice.
  const orderId = id ? await findOrderOfInvoice(client, kind, id) : null;
  const order = orderId && (await lockOrder(client, kind, orderId));
  if (!order) return null;
  const deletedAt = new Date().toISOString();
  // Lines, amounts and total stay as the invoice last left them; only the link and its state
  // change.
  const payload = {
    ...order.payload,
    invoiceId: null,
    lastInvoiceId: id,
    invoiceState: 'deleted',
    invoiceDeletedAt: deletedAt,
    invoiceUpdatedAt: deletedAt,
  };
  // The empty id releases the order: lockForInvoice then accepts another invoice and treats its
  // save as a first one.
  await writeOrder(client, kind, order.id, { payload, invoiceId: '' });
  return order.id;
}
