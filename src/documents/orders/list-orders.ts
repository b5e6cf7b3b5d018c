/** The orders of an inbox, with their photos or quickly without. */
import { createHash } from 'node:crypto';
import type {
  OrderInboxKind,
  OrderInboxRecord,
  OrderList,
  OrderListOptions,
} from '../../contract/order-inbox.ts';
import { withCompanyClient } from '../../data/clients.ts';
import type { SqlRow, SqlServerClient } from '../../data/server/client.ts';
import { runWithSqlServerDeadlockRetry } from '../../data/server/deadlock-retry.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { listed } from '../../schema/engine/json-rows.ts';
import { isOrderPhoto } from '../../shared/documents/orders.ts';
import { wholeNumber } from '../../shared/numbers.ts';
import { splitList } from '../../shared/values.ts';
import { contentStateOf, toOrderRecord } from './order-records.ts';
import { inboxOf, IS_LARGE, PAYLOAD_WITHOUT_PHOTO, READABLE_PAYLOAD } from './stored-orders.ts';

/** A window waits no longer than that for what has changed: some thousand orders may have come at once. */
const PATIENCE_MS = 300;

/** The last changed comes first. */
export async function listOrders(
  client: SqlServerClient,
  kind: OrderInboxKind,
  { id, withoutPhotos }: OrderListOptions = {},
  patience = PATIENCE_MS,
): Promise<OrderInboxRecord[]> {
  const isOne = id !== undefined;
  if (withoutPhotos && !isOne) return listSummaries(client, kind, patience);
  const { rows } = await client.query(
    `SELECT ${columnsOf(kind, withoutPhotos)} FROM ${inboxOf(kind).table} ${isOne ? 'WHERE id = $1' : ''}
     ORDER BY updated_at DESC, id DESC`,
    isOne ? [wholeNumber(id)] : [],
  );
  const orders = rows.map(toOrderRecord);
  return isOne ? orders.map((order) => ({ ...order, contentState: contentStateOf({ ...order }) })) : orders;
}

/** For windows that list again and again: mostly nothing has changed, and then nothing is read but ids and times. */
export async function listChangedOrders(
  client: SqlServerClient,
  kind: OrderInboxKind,
  { known, ...options }: OrderListOptions = {},
): Promise<OrderList> {
  if (!options.withoutPhotos || options.id !== undefined) {
    return { orders: await listOrders(client, kind, options) };
  }
  if (known) {
    const { rows } = await client.query(`SELECT id, updated_at FROM ${inboxOf(kind).table}`);
    const state = stateOf(rows.map((row) => [Number(row.id), Number(row.updated_at)]));
    if (state === known) return { orders: [], state, isUnchanged: true };
  }
  const orders = await listOrders(client, kind, options);
  if (orders.some(({ isBrief }) => isBrief)) return { orders };
  return { orders, state: stateOf(orders.map(({ id, updatedAt }) => [id, Date.parse(updatedAt)])) };
}

const stateOf = (changes: [id: number, time: number][]): string =>
  createHash('sha256').update(changes.map(String).sort().join(' ')).digest('base64');

const columns = [
  ...['external_order_id', 'source_name', 'status', 'party', 'currency_code', 'linked_invoice_id'],
  ...['created_at', 'updated_at', 'reviewed_at', 'payload', 'whole_length'],
];

/** The length of the whole payload tells whether one without its photo had any. */
function columnsOf(kind: OrderInboxKind, withoutPhotos = false): string {
  const [payload, length] = withoutPhotos
    ? [PAYLOAD_WITHOUT_PHOTO, 'DATALENGTH(order_payload) / 2']
    : [READABLE_PAYLOAD, `CASE WHEN ${IS_LARGE} THEN DATALENGTH(order_payload) / 2 END`];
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

async function listSummaries(
  client: SqlServerClient,
  kind: OrderInboxKind,
  patience: number,
): Promise<OrderInboxRecord[]> {
  const started = performance.now();
  const current = await readSummaries(client, kind);
  const changed = missingIn(current);
  if (!changed.length) return current.map(toOrderRecord);
  const parts = splitList(changed, ORDERS_AT_ONCE);
  const large: unknown[] = [];
  while (parts.length && performance.now() - started < patience) {
    large.push(...(await summarizeQuickOnes(client, kind, parts.shift()!)));
  }
  void summarizeLater(requireActiveDatabaseName(), kind, parts, large);
  const read = await readSummaries(client, kind, changed);
  const brief = await readBriefly(client, kind, missingIn(read));
  const fresh = new Map(read.map((row) => [row.id, { ...row, ...brief.get(row.id) }]));
  return current.map((row) => toOrderRecord(fresh.get(row.id) ?? row));
}

const missingIn = (rows: SqlRow[]): unknown[] =>
  rows.filter(({ status }) => status === null).map(({ id }) => id);

/** An order without a summary of its present state has but its id and its time. */
async function readSummaries(
  client: SqlServerClient,
  kind: OrderInboxKind,
  ids?: unknown[],
): Promise<SqlRow[]> {
  const shown = columns.map((name) => (name === 'updated_at' ? `o.${name}` : `s.${name}`));
  const { rows } = await client.query(
    `SELECT o.id, ${shown.join(', ')} FROM ${inboxOf(kind).table} AS o
     LEFT JOIN order_inbox_summaries AS s
       ON s.inbox = $1 AND s.order_id = o.id AND s.updated_at = o.updated_at
     ${ids ? `WHERE o.id IN ${listed('$2')}` : ''} ORDER BY o.updated_at DESC, o.id DESC`,
    ids ? [kind, JSON.stringify(ids)] : [kind],
  );
  return rows;
}

/** Only columns that stand before the payload: the server would have to go through it for those behind. */
async function readBriefly(
  client: SqlServerClient,
  kind: OrderInboxKind,
  ids: unknown[],
): Promise<Map<unknown, SqlRow>> {
  if (!ids.length) return new Map();
  const { table, party } = inboxOf(kind);
  const { rows } = await client.query(
    `SELECT id, source_name, status, ${party} AS party, currency_code, 1 AS is_brief FROM ${table}
     WHERE id IN ${listed('$1')}`,
    [JSON.stringify(ids)],
  );
  return new Map(rows.map((row) => [row.id, row]));
}

const working = new Set<string>();

/** Beside all other work, and the large ones last and one by one. What fails here is left to the next list. */
async function summarizeLater(
  databaseName: string,
  kind: OrderInboxKind,
  parts: unknown[][],
  large: unknown[],
): Promise<void> {
  const work = `${databaseName} ${kind}`;
  if (!(parts.length || large.length) || working.has(work)) return;
  working.add(work);
  try {
    const found = [...large];
    await withCompanyClient(databaseName, async (client) => {
      for (const ids of parts) found.push(...(await summarizeQuickOnes(client, kind, ids)));
      for (const id of found) await summarize(client, kind, [id]);
    });
  } catch (error) {
    console.warn('Could not read all orders that have changed:', error);
  } finally {
    working.delete(work);
  }
}

/** Answers those that are too large for it: nobody shall wait until they are read. */
async function summarizeQuickOnes(
  client: SqlServerClient,
  kind: OrderInboxKind,
  ids: unknown[],
): Promise<unknown[]> {
  const { rows } = await client.query(
    `SELECT id FROM ${inboxOf(kind).table} WHERE id IN ${listed('$1')} AND ${IS_LARGE}`,
    [JSON.stringify(ids)],
  );
  const large = new Set(rows.map(({ id }) => id));
  const quick = ids.filter((id) => !large.has(id));
  if (quick.length) await summarize(client, kind, quick);
  return [...large];
}

/** Read and written in one statement, so that a summary is never older than its time says. */
const summarize = (client: SqlServerClient, kind: OrderInboxKind, ids: unknown[]): Promise<unknown> =>
  runWithSqlServerDeadlockRetry(() =>
    client.query(
      `MERGE INTO order_inbox_summaries WITH (HOLDLOCK) AS s
       USING (SELECT ${columnsOf(kind, true)} FROM ${inboxOf(kind).table} WHERE id IN ${listed('$2')}) AS o
         ON s.inbox = $1 AND s.order_id = o.id
       WHEN MATCHED THEN UPDATE SET ${columns.map((name) => `${name} = o.${name}`).join(', ')}
       WHEN NOT MATCHED THEN
         INSERT (inbox, order_id, ${columns.join(', ')}) VALUES ($1, o.id, o.${columns.join(', o.')});`,
      [kind, JSON.stringify(ids)],
    ),
  );
