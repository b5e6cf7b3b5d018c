/**
 * An order from which an invoice was made follows it: the first save links the two, each later one rewrites the order, and
 * when the invoice is deleted the order remembers that. What the payload holds besides stays as its source wrote it.
 */
import type { OrderInboxKind, OrderInvoice, OrderInvoiceLinkRequest } from '../../contract/order-inbox.ts';
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { getGeneralAmounts, linkedAdjustmentAmount } from '../../shared/documents/invoice-calculation.ts';
import { deliveryDateNote } from '../../shared/documents/orders.ts';
import { cleanNumber, wholeNumber } from '../../shared/numbers.ts';
import { cleanText, cutText, isRecord, parseStoredJsonObject, round } from '../../shared/values.ts';

const TABLES = {
  sales: { table: 'sales_order_inbox', party: 'customer_name' },
  purchase: { table: 'purchase_order_inbox', party: 'supplier_name' },
} as const;

const LENGTHS = { party: 200, currency: 30, item: 200, unit: 80, notes: 2000, invoiceId: 80 };

type Payload = Record<string, unknown>;

interface StoredOrder {
  id: number;
  payload: Payload;
}

function inboxOf(kind: OrderInboxKind): (typeof TABLES)[OrderInboxKind] {
  if (!Object.hasOwn(TABLES, kind)) throw new Error('نوع الطلب غير معروف');
  return TABLES[kind];
}

/** Orders come from outside too. One that can't be read must not stop the sale. */
function toOrder(row: SqlRow | undefined): StoredOrder | null {
  const payload = parseStoredJsonObject(row?.order_payload, null);
  return row && payload ? { id: Number(row.id), payload } : null;
}

async function findByInvoice(
  client: SqlServerClient,
  table: string,
  invoiceId: string,
): Promise<StoredOrder | null> {
  const { rows } = await client.query(
    `SELECT TOP (1) id, order_payload FROM ${table} WHERE linked_invoice_id = $1 ORDER BY id`,
    [invoiceId],
  );
  return toOrder(rows[0]);
}

async function findNamed(
  client: SqlServerClient,
  table: string,
  orderId: number,
  invoiceId: string,
): Promise<StoredOrder> {
  const { rows } = await client.query(`SELECT id, order_payload FROM ${table} WHERE id = $1`, [orderId]);
  const order = toOrder(rows[0]);
  if (!order) throw new Error('لم يتم العثور على الطلب المرتبط بالفاتورة');
  const linked = await findByInvoice(client, table, invoiceId);
  if (linked && linked.id !== order.id) throw new Error('هذه الفاتورة مرتبطة بطلب آخر');
  const present = cleanText(order.payload.invoiceId);
  if (present && present !== invoiceId) throw new Error('الطلب مرتبط بفاتورة أخرى بالفعل');
  return order;
}

/** Answers the order's id; null where the invoice was made of none. */
export async function updateOrderInboxFromInvoice(
  client: SqlServerClient,
  kind: OrderInboxKind,
  { orderId, invoice }: OrderInvoiceLinkRequest,
): Promise<number | null> {
  const { table, party } = inboxOf(kind);
  const namedId = Math.max(wholeNumber(orderId), 0);
  const invoiceId = cutText(invoice.id, LENGTHS.invoiceId);
  if (!namedId && !invoiceId) return null;
  const order = namedId
    ? await findNamed(client, table, namedId, invoiceId)
    : await findByInvoice(client, table, invoiceId);
  if (!order) return null;
  const payload = followInvoice(order.payload, invoice, invoiceId);
  await client.query(
    `UPDATE ${table} SET ${party} = $2, currency_code = $3, order_payload = $4, linked_invoice_id = $5, updated_at = NOW()
     WHERE id = $1`,
    [order.id, payload.customerName, payload.currency, JSON.stringify(payload), invoiceId],
  );
  return order.id;
}

function followInvoice(stored: Payload, invoice: OrderInvoice, invoiceId: string) {
  const customerName = cutText(invoice.supplier, LENGTHS.party);
  const currency = cutText(invoice.currencyName, LENGTHS.currency);
  const rows = invoice.rows.filter(({ item }) => cleanText(item));
  if (!invoiceId || !customerName || !currency || !rows.length) {
    throw new Error('بيانات الفاتورة غير مكتملة لتحديث الطلب');
  }
  const storedLines: unknown[] = Array.isArray(stored.lines) ? stored.lines : [];
  const lines = rows.map((row, index) => toOrderLine(row, storedLines[index]));
  const subtotal = lines.reduce(
    (sum, line) => sum + line.quantity * line.unitPrice - line.discount + line.allowance,
    0,
  );
  const general = invoice.adjustmentRows.map((row) =>
    getGeneralAmounts(row, { discount: subtotal, addition: subtotal }),
  );
  const discount = round(general.reduce((sum, row) => sum + row.discount, 0));
  const allowance = round(general.reduce((sum, row) => sum + row.addition, 0));
  const { totalForeign } = invoice;
  return {
    ...stored,
    customerName,
    customerGuid: cleanText(stored.customerName) === customerName ? (stored.customerGuid ?? null) : null,
    currency,
    notes: withoutDeliveryDate(cutText(invoice.notes, LENGTHS.notes), cleanText(stored.requestedDate)),
    discount,
    allowance,
    lines,
    invoiceId,
    invoiceTotal: Number.isFinite(totalForeign)
      ? totalForeign
      : Math.max(round(subtotal - discount + allowance), 0),
    invoiceState: cleanText(stored.invoiceId) === invoiceId ? 'edited' : 'saved',
    invoiceUpdatedAt: new Date().toISOString(),
    invoiceDeletedAt: null,
  };
}

/** The source knows its items by an id of its own, which stays as long as the item does. */
function toOrderLine(row: OrderInvoice['rows'][number], stored: unknown) {
  const itemName = cutText(row.item, LENGTHS.item);
  const quantity = cleanNumber(row.quantity);
  const unitPrice = cleanNumber(row.price);
  const gross = quantity * unitPrice;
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
  const { table } = inboxOf(kind);
  const id = cleanText(invoiceId);
  const order = id ? await findByInvoice(client, table, id) : null;
  if (!order) return null;
  const deletedAt = new Date().toISOString();
  const payload = {
    ...order.payload,
    invoiceId: null,
    lastInvoiceId: id,
    invoiceState: 'deleted',
    invoiceDeletedAt: deletedAt,
    invoiceUpdatedAt: deletedAt,
  };
  await client.query(
    `UPDATE ${table} SET order_payload = $2, linked_invoice_id = NULL, updated_at = NOW() WHERE id = $1`,
    [order.id, JSON.stringify(payload)],
  );
  return order.id;
}
