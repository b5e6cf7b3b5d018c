/**
 * Saves and deletes that waited on this desktop. Nobody may know whether one has reached the server before, so each is
 * committed together with its receipt: sent again, it is answered from there.
 */
import { storedNumber } from '../../shared/numbers.ts';
import { documentTable, getDocumentDescriptor } from '../../shared/documents/document-kinds.ts';
import { cleanText, parseStoredJsonObject } from '../../shared/values.ts';
import { withCompanyClient, withSharedTransaction } from '../clients.ts';
import type { SqlRow, SqlServerClient } from '../server/client.ts';
import { isDuplicateKeyError } from '../server/failures.ts';
import {
  applyMutationRevision,
  getMutationResultResponse,
  getDeletionFields,
  type DocumentExecution,
  type DocumentOperation,
} from './document-services.ts';
import { findMutationReceipt, recordQueuedMutation } from './multi-user-tables.ts';
import type { MutationContext } from './mutation-context.ts';
import { lockRecord } from './record-stamps.ts';

export async function runQueuedMutationOnce(
  operation: DocumentOperation,
  context: MutationContext,
  work: () => Promise<DocumentExecution>,
): Promise<DocumentExecution> {
  const { databaseName } = operation;
  const findEarlier = async (): Promise<DocumentExecution | null> => {
    const receipt = await withCompanyClient(databaseName, (client) =>
      findMutationReceipt(client, context.operationId),
    );
    return receipt && answerFromReceipt(operation, receipt);
  };
  const earlier = await findEarlier();
  if (earlier) return earlier;
  try {
    return await withSharedTransaction(databaseName, (client) => run(client, operation, context, work));
  } catch (error) {
    // A copy of this desktop's files may send the same operation at the same moment.
    const sentByOther = isDuplicateKeyError(error) ? await findEarlier() : null;
    if (sentByOther) return sentByOther;
    throw error;
  }
}

function answerFromReceipt(operation: DocumentOperation, receipt: SqlRow): DocumentExecution {
  const descriptor = getDocumentDescriptor(operation.documentType, getDeletionFields(operation));
  return { descriptor, result: { [descriptor.responseKey]: parseStoredJsonObject(receipt.response_json) } };
}

async function run(
  client: SqlServerClient,
  operation: DocumentOperation,
  context: MutationContext,
  work: () => Promise<DocumentExecution>,
): Promise<DocumentExecution> {
  const { documentType, kind, isNew = false, queuedAtRevision } = operation;
  const latest = isNew ? null : await lockDocument(client, context);
  const currentRevision = storedNumber(latest?.revision) || 1;
  const isGone = latest?.action === 'delete';
  const expectedRevision = storedNumber(queuedAtRevision) || 1;
  if (!isNew && !(isGone && kind === 'delete') && (isGone || currentRevision > expectedRevision)) {
    throw conflictError({
      expectedRevision,
      currentRevision,
      table: documentTable(documentType),
      ...(isGone && { remoteDeleted: true }),
    });
  }
  // What another desktop has deleted already is as this one wants it.
  const execution = isGone ? answerFromReceipt(operation, {}) : await work();
  const revised = applyMutationRevision(execution, { revision: isNew ? 1 : currentRevision + 1 });
  const action = kind === 'delete' ? 'delete' : isNew ? 'create' : 'update';
  await recordQueuedMutation(client, context, getMutationResultResponse(revised), action);
  return revised;
}

/** Until the end of the transaction no other desktop changes this document. Answers its last change, where one is known. */
async function lockDocument(client: SqlServerClient, context: MutationContext): Promise<SqlRow | null> {
  await lockRecord(client, context.documentType, context.documentKey);
  const { rows } = await client.query(
    `SELECT TOP (1) revision, action FROM morvane_change_log
     WHERE document_type = $1 AND document_id = $2 ORDER BY change_id DESC`,
    [context.documentType, context.documentKey],
  );
  return rows[0] ?? null;
}

// ── conflicts ────────────────────────────────────────────────────────────────────────────────────────────────

const CONFLICT = 'MORVANE_CONFLICT:';

const conflictError = (details: object): Error => new Error(CONFLICT + JSON.stringify(details));

/** Null: another failure. Triggers of older company files raise the same text. */
export function parseConflictError(error: unknown): Record<string, unknown> | null {
  const message = error instanceof Error ? error.message : cleanText(error);
  if (!message.startsWith(CONFLICT)) return null;
  return parseStoredJsonObject(message.slice(CONFLICT.length), null) ?? { message };
}
