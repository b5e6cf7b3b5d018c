/** The one road of every save and delete that a window asks for: straight into the open company's database. */
import { randomUUID } from 'node:crypto';
import type {
  Deleted,
  DeletedKind,
  Mutation,
  Saved,
  SavedKind,
  SaveForm,
} from '../../contract/saved-documents.ts';
import { getLocalDeviceId } from '../../local/revisions.ts';
import { normalizeCurrencyRatesForStorage } from '../../shared/currencies/currency-rates.ts';
import {
  getOfflineDocumentDescriptor,
  getWindowAccountingDocumentType,
  type DocumentKind,
} from '../../shared/documents/document-kinds.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, isRecord } from '../../shared/values.ts';
import { withCompanyClient } from '../clients.ts';
import { broadcastAccountingDocumentChange } from '../notices.ts';
import { getActiveDatabaseName, requireActiveDatabaseName, session } from '../session.ts';
import { runWithSqlServerDeadlockRetry } from '../server/deadlock-retry.ts';
import {
  executeOfflineDocumentDeleteRaw,
  executeOfflineDocumentSaveRaw,
  type DocumentExecution,
  type DocumentOperation,
  type DocumentRecord,
} from './document-services.ts';
import { ensureMultiUserDocumentSchema, recordFallbackMutationReceipt } from './multi-user-tables.ts';
import {
  resetStockMutationAttempt,
  runWithMutationContext,
  type MutationContext,
} from './mutation-context.ts';

let scheduleAccountingEngineRefresh: (kind: DocumentKind) => void = () => undefined;

/** The accounting engine brings its figures up to date after a save. */
export function setAccountingEngineRefresh(schedule: typeof scheduleAccountingEngineRefresh): void {
  scheduleAccountingEngineRefresh = schedule;
}

let confirmSignIn: () => Promise<void> = () => Promise.resolve();

/** Who was let in without the server is checked before anything of his reaches it: he may have been disabled. */
export function setSignInConfirmation(confirm: typeof confirmSignIn): void {
  confirmSignIn = confirm;
}

const newOperationId = (): string => `direct:${randomUUID()}`;

export async function saveSqlServerDocument<Kind extends SavedKind>(
  documentType: Kind,
  record: SaveForm<Kind>,
): Promise<Mutation<Kind, Saved<Kind>>> {
  const payload: DocumentRecord = { ...normalizeCurrencyRatesForStorage<object>(documentType, record) };
  const databaseName = requireActiveDatabaseName();
  const requestedId = cleanText(payload.id ?? payload.accountId ?? payload.settingKey);
  const execution = await executeOfflineDocumentSave({
    id: newOperationId(),
    databaseName,
    documentType,
    kind: 'save',
    localId: requestedId || newOperationId(),
    isNew: !requestedId,
    payload,
  });
  const response = getMutationResultResponse(execution);
  broadcastAccountingDocumentChange({
    documentType: getWindowAccountingDocumentType(documentType),
    database: databaseName,
    documentId: (response.id ?? response.accountId ?? requestedId) as string | number,
    revision: storedNumber(response.revision),
    action: requestedId ? 'update' : 'create',
  });
  scheduleAccountingEngineRefresh(documentType);
  return formatSqlServerDocumentResult(execution);
}

/** `remove`: for whoever deletes a document as a part of something else, in place of the kind's own service. */
export async function deleteSqlServerDocument<Kind extends DeletedKind>(
  documentType: Kind,
  targetId: string | number,
  record: object = {},
  remove?: (targetId: string | number) => Promise<Deleted<Kind>>,
): Promise<Mutation<Kind, Deleted<Kind>>> {
  const databaseName = requireActiveDatabaseName();
  const documentId = cleanText(targetId);
  const execution = await executeOfflineDocumentDelete(
    {
      id: newOperationId(),
      databaseName,
      documentType,
      kind: 'delete',
      localId: documentId,
      targetId,
      payload: { ...record },
    },
    remove,
  );
  broadcastAccountingDocumentChange({
    documentType: getWindowAccountingDocumentType(documentType),
    database: databaseName,
    documentId,
    action: 'delete',
  });
  scheduleAccountingEngineRefresh(documentType);
  return formatSqlServerDocumentResult(execution);
}

export const executeOfflineDocumentSave = (operation: DocumentOperation): Promise<DocumentExecution> =>
  executeConcurrentCloudMutation(operation, () => executeOfflineDocumentSaveRaw(operation));

export const executeOfflineDocumentDelete = (
  operation: DocumentOperation,
  remove?: (targetId: string | number) => Promise<object>,
): Promise<DocumentExecution> =>
  executeConcurrentCloudMutation(operation, () => executeOfflineDocumentDeleteRaw(operation, remove));

/** Runs the work so that other desktops can save at the same moment. */
export async function executeConcurrentCloudMutation(
  operation: DocumentOperation,
  work: () => Promise<DocumentExecution>,
): Promise<DocumentExecution> {
  const { databaseName, documentType } = operation;
  getOfflineDocumentDescriptor(documentType); // Refuses a kind that nobody knows.
  if (session.localReadOnlyMode) await confirmSignIn();
  const hadTable = await withCompanyClient(databaseName, (client) =>
    ensureMultiUserDocumentSchema(client, databaseName, documentType),
  );
  const context: MutationContext = {
    operationId: operation.id,
    documentType,
    documentKey:
      cleanText(operation.payload.id) || cleanText(operation.targetId) || cleanText(operation.localId),
    userName: session.activeUserName,
    deviceId: getDeviceIdIfKnown(),
    affectedMaterialIds: [],
    stockValidationComplete: false,
  };
  const execution = await runWithSqlServerDeadlockRetry(
    () => {
      // Services save into the open company, and another one may have been opened while this save waited.
      if (getActiveDatabaseName() !== databaseName) {
        throw new Error('تغيّر ملف الشركة المفتوح قبل اكتمال العملية، فلم يُحفظ شيء.');
      }
      return runWithMutationContext(resetStockMutationAttempt(context), work);
    },
    {
      onRetry: (error, retry, delay) =>
        console.warn('Retrying SQL Server mutation after deadlock', {
          operationId: context.operationId,
          documentType,
          retry,
          delay,
          message: (error as Error).message,
        }),
    },
  );
  return applyMutationRevision(execution, await writeReceipt(databaseName, context, execution, hadTable));
}

/** The id only informs, so a desktop whose own store is damaged saves all the same. */
function getDeviceIdIfKnown(): string {
  try {
    return getLocalDeviceId();
  } catch (error) {
    console.warn('Could not read the id of this desktop:', error);
    return '';
  }
}

/** The document is saved by now. A failure here must not be told as one, or the user saves it twice. */
async function writeReceipt(
  databaseName: string,
  context: MutationContext,
  execution: DocumentExecution,
  hadTable: boolean,
): Promise<{ revision?: unknown }> {
  try {
    const receipt = await withCompanyClient(databaseName, async (client) => {
      if (!hadTable) {
        await ensureMultiUserDocumentSchema(client, databaseName, context.documentType, { force: true });
      }
      return recordFallbackMutationReceipt(client, context, getMutationResultResponse(execution));
    });
    return receipt ?? {};
  } catch (error) {
    console.error(`Could not write the receipt of the saved document (${context.operationId}):`, error);
    return {};
  }
}

const responseIn = ({ descriptor, result }: DocumentExecution): DocumentRecord | null => {
  const response = result[descriptor.responseKey];
  return isRecord(response) ? response : null;
};

/** The record that was saved or deleted. */
export const getMutationResultResponse = (execution: DocumentExecution): DocumentRecord =>
  responseIn(execution) ?? execution.result;

export function applyMutationRevision(
  execution: DocumentExecution,
  receipt: { revision?: unknown },
): DocumentExecution {
  const revision = storedNumber(receipt.revision) || 1;
  const response = responseIn(execution);
  const result = response
    ? { ...execution.result, [execution.descriptor.responseKey]: { ...response, revision } }
    : { ...execution.result, revision };
  return { ...execution, result };
}

/** The services' own types say what stands in it. */
export const formatSqlServerDocumentResult = <Result>(execution: DocumentExecution): Result =>
  ({
    ...execution.result,
    [execution.descriptor.responseKey]: getMutationResultResponse(execution),
    queued: false,
    offline: false,
  }) as Result;
