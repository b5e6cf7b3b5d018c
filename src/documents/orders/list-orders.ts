/** The orders of an inbox, as windows see them. What comes from outside never stands in for what this program decides. */
import type {
  OrderInboxKind,
  OrderInboxLine,
  OrderInboxRecord,
  OrderInboxStatus,
  OrderInvoiceState,
  OrderListOptions,
} from '../../contract/order-inbox.ts';
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { runWithSqlServerDeadlockRetry } from '../../data/server/deadlock-retry.ts';
import { listed } from '../../schema/engine/json-rows.ts';
import { toIsoTimestamp } from '../../shared/dates.ts';
import { isOrderPhoto, orderTotal, readOrderNumber } from '../../shared/documents/orders.ts';
import { wholeNumber } from '../../shared/numbers.ts';
import { cleanText, isRecord, parseStoredJsonObject, splitList } from '../../shared/values.ts';
import { inboxOf, PAYLOAD_WITHOUT_PHOTO, type OrderPayload } from './stored-orders.ts';

/** The last changed comes first. */
export async function listOrders(
  client: SqlServerClient,
  kind: OrderInboxKind,
  { id, withoutPhotos }: OrderListOptions = {},
): Promise<OrderInboxRecord[]> {
  const isOne = id !== undefined;
  if (withoutPhotos && !isOne) return listSummaries(client, kind);
  const { rows } = await client.query(
    `SELECT ${columnsOf(kind, withoutPhotos)} FROM ${inboxOf(kind).table} ${isOne ? 'WHERE id = $1' : ''}
     ORDER BY updated_at DESC, id DESC`,
    isOne ? [wholeNumber(id)] : [],
  );
  return rows.map(toRecord);
}

const columns = [
  ...['external_order_id', 'source_name', 'status', 'party', 'currency_code', 'linked_invoice_id'],
  ...['created_at', 'updated_at', 'reviewed_at', 'payload', 'whole_length'],
];

/** The length of the whole payload tells whether one without its photo had any. */
function columnsOf(kind: OrderInboxKind, withoutPhotos = false): string {
  const [payload, length] = withoutPhotos
    ? [PAYLOAD_WITHOUT_PHOTO, 'DATALENGTH(order_payload) / 2']
    : ['order_payload', 'NULL'];
  const written: Record<string, string> = {
    party: inboxOf(kind).party,
    payload,
    whole_length: length,
  };
  return ['id', ...columns].map((name) => (written[name] ? `${written[name]} AS ${name}` : name)).join(', ');
}

/** Null where the order has none that a window can show. */
export async function readOrderPhoto(
  client: SqlServerClient,
  kind: OrderInboxKind,
  id: number | string,
): Promise<string | null> {
  const [order] = await listOrders(client, kind, { id });
  return isOrderPhoto(order?.photoDataUrl) ? order.photoDataUrl : null;
}

// ── without photos ───────────────────────────────────────────────────────────────────────────────────────────

/** The server reads whole payloads for them, and others wait for it meanwhile. */
const ORDERS_AT_ONCE = 10;

const isSummarized = ({ status }: SqlRow): boolean => status !== null;

async function listSummaries(client: SqlServerClient, kind: OrderInboxKind): Promise<OrderInboxRecord[]> {
  const current = await readSummaries(client, kind, 'AND s.updated_at = o.updated_at');
  const changed = current.filter((row) => !isSummarized(row)).map(({ id }) => id);
  if (!changed.length) return current.map(toRecord);
  for (const ids of splitList(changed, ORDERS_AT_ONCE)) {
    await runWithSqlServerDeadlockRetry(() => summarize(client, kind, ids));
  }
  // One that has arrived in this very moment is in the next list.
  return (await readSummaries(client, kind)).filter(isSummarized).map(toRecord);
}

async function readSummaries(
  client: SqlServerClient,
  kind: OrderInboxKind,
  condition = '',
): Promise<SqlRow[]> {
  const { rows } = await client.query(
    `SELECT o.id, s.${columns.join(', s.')} FROM ${inboxOf(kind).table} AS o
     LEFT JOIN order_inbox_summaries AS s ON s.inbox = $1 AND s.order_id = o.id ${condition}
     ORDER BY o.updated_at DESC, o.id DESC`,
    [kind],
  );
  return rows;
}

/** Read and written in one statement, so that a summary is never older than its time says. */
const summarize = (client: SqlServerClient, kind: OrderInboxKind, ids: unknown[]): Promise<unknown> =>
  client.query(
    `MERGE INTO order_inbox_summaries WITH (HOLDLOCK) AS s
     USING (SELECT ${columnsOf(kind, true)} FROM ${inboxOf(kind).table} WHERE id IN ${listed('$2')}) AS o
       ON s.inbox = $1 AND s.order_id = o.id
     WHEN MATCHED THEN UPDATE SET ${columns.map((name) => `${name} = o.${name}`).join(', ')}
     WHEN NOT MATCHED THEN INSERT (inbox, order_id, ${columns.join(', ')}) VALUES ($1, o.id, o.${columns.join(', o.')});`,
    [kind, JSON.stringify(ids)],
  );

// ── records ──────────────────────────────────────────────────────────────────────────────────────────────────

/** An object in the place of a value would stop the window that shows it. */
const valueIn = (value: unknown): string | number =>
  typeof value === 'string' || typeof value === 'number' ? value : '';
const textIn = (value: unknown): string => cleanText(valueIn(value));

/** What stands around a photo's place when it is empty is shorter. */
const SHORTEST_PHOTO = 40;

function toRecord(row: SqlRow): OrderInboxRecord {
  const own = {
    id: wholeNumber(row.id),
    externalOrderId: cleanText(row.external_order_id) || null,
    sourceName: cleanText(row.source_name),
    status: row.status as OrderInboxStatus,
    createdAt: toIsoTimestamp(row.created_at),
    updatedAt: toIsoTimestamp(row.updated_at),
    reviewedAt: toIsoTimestamp(row.reviewed_at) || null,
  };
  const payload = parseStoredJsonObject(row.payload, null);
  if (!payload) {
    const [customerName, currency] = [cleanText(row.party), cleanText(row.currency_code)];
    return { ...own, customerName, currency, lines: [], total: 0, isUnreadable: true };
  }
  const { hasPhoto: _hasPhoto, isUnreadable: _isUnreadable, ...fields } = payload;
  const content = toContent(payload);
  const photo =
    row.whole_length === null
      ? { photoDataUrl: textIn(payload.photoDataUrl) || null }
      : { hasPhoto: Number(row.whole_length) - String(row.payload).length > SHORTEST_PHOTO };
  const link = toLink(payload, cleanText(row.linked_invoice_id));
  return {
    ...(fields as object),
    ...content,
    ...photo,
    ...link,
    ...own,
    total: link.invoiceTotal ?? orderTotal(content),
  };
}

const toContent = (payload: OrderPayload) => ({
  customerGuid: textIn(payload.customerGuid) || null,
  customerName: textIn(payload.customerName),
  currency: textIn(payload.currency),
  requestedDate: textIn(payload.requestedDate),
  notes: textIn(payload.notes),
  discount: valueIn(payload.discount),
  allowance: valueIn(payload.allowance),
  lines: Array.isArray(payload.lines) ? payload.lines.filter(isRecord).map(toLine) : [],
  rejectionReason: textIn(payload.rejectionReason) || null,
});

const toLine = (line: Record<string, unknown>): OrderInboxLine => ({
  itemGuid: textIn(line.itemGuid) || null,
  itemName: textIn(line.itemName),
  unit: textIn(line.unit),
  quantity: valueIn(line.quantity),
  unitPrice: valueIn(line.unitPrice),
  discount: valueIn(line.discount),
  allowance: valueIn(line.allowance),
});

/** The column says whether an invoice is linked: it is written by this program alone. */
function toLink(payload: OrderPayload, invoiceId: string) {
  const linked = payload.invoiceState === 'edited' ? 'edited' : 'saved';
  const unlinked = payload.invoiceState === 'deleted' ? 'deleted' : undefined;
  const invoiceState: OrderInvoiceState | undefined = invoiceId ? linked : unlinked;
  const invoiceTotal = valueIn(payload.invoiceTotal);
  const isKnown = invoiceId && invoiceTotal !== '' && Number.isFinite(readOrderNumber(invoiceTotal));
  return {
    invoiceId: invoiceId || null,
    invoiceState,
    invoiceTotal: isKnown ? readOrderNumber(invoiceTotal) : undefined,
    invoiceUpdatedAt: textIn(payload.invoiceUpdatedAt),
    invoiceDeletedAt: textIn(payload.invoiceDeletedAt) || null,
    lastInvoiceId: textIn(payload.lastInvoiceId),
  };
}
