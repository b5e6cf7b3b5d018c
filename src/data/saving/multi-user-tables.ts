/** The tables by which several desktops share a company file: a receipt for every save, and the log of changes. */
import { documentTable, type DocumentKind } from '../../shared/documents/document-kinds.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, isRecord } from '../../shared/values.ts';
import { quoteSqlServerIdentifier } from '../dialect/text.ts';
import {
  isCompanyFileComplete,
  isCompanySchemaReady,
  markCompanySchemaReady,
  prepareCompanySchema,
} from '../prepared.ts';
import type { SqlRow, SqlServerClient } from '../server/client.ts';
import { columnExists, tableExists } from '../server/probes.ts';
import type { MutationContext } from './mutation-context.ts';

const infrastructure = [
  `CREATE TABLE IF NOT EXISTS morvane_sync_mutations (
     operation_id TEXT PRIMARY KEY,
     document_type TEXT NOT NULL,
     document_key TEXT NOT NULL,
     remote_id TEXT,
     revision BIGINT NOT NULL DEFAULT 1,
     response_json JSONB NOT NULL DEFAULT '{}'::jsonb,
     user_name TEXT,
     device_id TEXT,
     committed_at TIMESTAMPTZ NOT NULL DEFAULT NOW()
   )`,
  `CREATE TABLE IF NOT EXISTS morvane_change_log (
     change_id BIGSERIAL PRIMARY KEY,
     document_type TEXT NOT NULL,
     document_id TEXT NOT NULL,
     revision BIGINT NOT NULL DEFAULT 1,
     action TEXT NOT NULL,
     operation_id TEXT,
     user_name TEXT,
     device_id TEXT,
     changed_at TIMESTAMPTZ NOT NULL DEFAULT NOW()
   )`,
  `CREATE INDEX IF NOT EXISTS morvane_change_log_document_idx
     ON morvane_change_log (document_type, document_id, change_id DESC)`,
];

async function ensureInfrastructure(client: SqlServerClient): Promise<void> {
  for (const statement of infrastructure) await client.query(statement);
}

/** Gives the kind's table its revision column. Answers how many tables the kind has by now: none or one. */
export async function ensureMultiUserDocumentTriggers(
  client: SqlServerClient,
  kind: string,
): Promise<number> {
  const table = documentTable(kind);
  if (!table || !(await tableExists(client, table))) return 0;
  if (!(await columnExists(client, table, 'revision'))) {
    await client
      .query(`ALTER TABLE ${quoteSqlServerIdentifier(table)} ADD revision BIGINT NOT NULL DEFAULT 1`)
      .catch(async (error: unknown) => {
        // Another desktop may have added it in between.
        if (!(await columnExists(client, table, 'revision'))) throw error;
      });
  }
  return 1;
}

/** Once per company, kind and process. Answers whether the kind's table exists; `force` looks at it again. */
export async function ensureMultiUserDocumentSchema(
  client: SqlServerClient,
  databaseName: string,
  kind: DocumentKind,
  { force = false } = {},
): Promise<boolean> {
  const mark = `multi-user:${kind}`;
  const ready =
    isCompanyFileComplete(client, databaseName) || isCompanySchemaReady(client, databaseName, mark);
  if (ready && !force) return true;
  await prepareCompanySchema(client, databaseName, 'multi-user', () => ensureInfrastructure(client));
  const exists = (await ensureMultiUserDocumentTriggers(client, kind)) > 0;
  if (exists) markCompanySchemaReady(client, databaseName, mark);
  return exists;
}

const receiptColumns =
  'operation_id, document_type, document_key, remote_id, revision, response_json, user_name, device_id';
const insertReceipt = `INSERT INTO morvane_sync_mutations (${receiptColumns}) VALUES ($1, $2, $3, $4, $5, $6, $7, $8);`;
const selectReceipt = `SELECT ${receiptColumns}, committed_at FROM morvane_sync_mutations WHERE operation_id = $1`;

function receiptValues(context: MutationContext, response: unknown) {
  const fields = isRecord(response) ? response : {};
  const remoteId = cleanText(fields.id);
  const revision = storedNumber(fields.revision) || 1;
  return [
    context.operationId,
    context.documentType,
    context.documentKey,
    remoteId || null,
    revision,
    JSON.stringify({ ...fields, ...(remoteId && { id: remoteId }), revision }),
    context.userName || null,
    context.deviceId || null,
  ];
}

export async function findMutationReceipt(
  client: SqlServerClient,
  operationId: string,
): Promise<SqlRow | null> {
  if (!operationId) return null;
  return (await client.query(selectReceipt, [operationId])).rows[0] ?? null;
}

/** Once for each operation. Answers the receipt that it has by now. */
export async function recordFallbackMutationReceipt(
  client: SqlServerClient,
  context: MutationContext,
  response: unknown,
): Promise<SqlRow | null> {
  if (!context.operationId) return null;
  const { rows } = await client.query(
    `IF NOT EXISTS (SELECT 1 FROM morvane_sync_mutations WHERE operation_id = $1)
       ${insertReceipt}
     ${selectReceipt}`,
    receiptValues(context, response),
  );
  return rows[0] ?? null;
}

/** Fails when the operation has a receipt already. Other desktops learn of the change from the log. */
export async function recordQueuedMutation(
  client: SqlServerClient,
  context: MutationContext,
  response: unknown,
  action: 'create' | 'update' | 'delete',
): Promise<void> {
  const values = receiptValues(context, response);
  const [, , documentKey, remoteId] = values;
  await client.query(
    `${insertReceipt}
     INSERT INTO morvane_change_log (document_type, document_id, revision, action, operation_id, user_name, device_id)
     VALUES ($2, $9, $5, $10, $1, $7, $8)`,
    [...values, remoteId ?? documentKey, action],
  );
}
