/** The outbox: saves and deletes that wait on this desktop for the server. */
import { normalizeCurrencyCode } from '../shared/currencies/currencies.ts';
import { getOfflineDocumentDescriptor, type DocumentKind } from '../shared/documents/document-kinds.ts';
import { cleanText, isRecord } from '../shared/values.ts';
import { currentTime, serializeStoredJson } from './protected-storage.ts';
import type { LocalDatabase } from './tables.ts';

export type StoredRecord = Record<string, unknown>;
export type SyncState = 'pending' | 'syncing' | 'synced' | 'failed' | 'conflict';

export interface OfflineOutboxOperation {
  id: string;
  databaseName: string;
  documentType: DocumentKind;
  kind: 'save' | 'delete';
  localId: string;
  isNew?: boolean;
  payload?: StoredRecord;
  record?: StoredRecord;
  rollbackRecord?: StoredRecord | null;
  targetId?: string;
  voucherType?: string;
  baseRevision?: number;
  remoteRevision?: number;
  status: Exclude<SyncState, 'synced'>;
  /** It was sent, and the server's answer never came: it stays as it is until the server tells whether it has it. */
  mayHaveArrived?: boolean;
  conflict?: StoredRecord | null;
  lastError?: string;
  createdAt: string;
  updatedAt?: string;
}

export interface OfflineIdMapping {
  id?: number | string;
  number?: string;
  revision?: number;
}

export interface OfflineOutbox {
  version: number;
  idMappings: Record<string, OfflineIdMapping>;
  operations: OfflineOutboxOperation[];
}

const OFFLINE_OUTBOX_VERSION = 1;

export const getEmptyOfflineOutbox = (): OfflineOutbox => ({
  version: OFFLINE_OUTBOX_VERSION,
  idMappings: {},
  operations: [],
});

export const isOfflineLocalId = (value: unknown): boolean => String(value ?? '').startsWith('offline:');

export const getOfflineMappingKey = (databaseName: string, documentType: string, localId: unknown): string =>
  `${databaseName.trim()}::${documentType}::${String(localId ?? '')}`;

export function getQueuedDocumentMapping(
  outbox: OfflineOutbox,
  databaseName: string,
  documentType: string,
  id: unknown,
): OfflineIdMapping | null {
  if (!isOfflineLocalId(id)) return null;
  return outbox.idMappings[getOfflineMappingKey(databaseName, documentType, id)] ?? null;
}

/** The document as this desktop shows it, with the id and number that the server has given it since. */
export function getOfflineOperationRecord(
  { databaseName, documentType, localId, record = {} }: OfflineOutboxOperation,
  outbox: OfflineOutbox,
): StoredRecord {
  const mapping = getQueuedDocumentMapping(outbox, databaseName, documentType, localId);
  if (!mapping?.id) return { ...record };
  return { ...record, ...identityOnServer(documentType, record, mapping) };
}

/** Its number too, unless people type the numbers of this kind: then the typed one is the newer. */
export function identityOnServer(
  documentType: DocumentKind,
  record: StoredRecord,
  { id, number }: OfflineIdMapping,
): StoredRecord {
  const { numberKey, preserveNumberOnCreate } = getOfflineDocumentDescriptor(documentType, record);
  return { id, ...(number && !preserveNumberOnCreate && { [numberKey]: number }) };
}

type Named = Pick<OfflineOutboxOperation, 'databaseName' | 'documentType' | 'localId'>;

/** One for each document, by whichever of its ids a window knew it when it was changed. */
export function getQueuedDocumentKey(
  outbox: OfflineOutbox,
  { databaseName, documentType, localId }: Named,
): string {
  const id = getQueuedDocumentMapping(outbox, databaseName, documentType, localId)?.id ?? localId;
  return getOfflineMappingKey(databaseName, documentType, id);
}

/** In the order in which they were made. */
export function findOperationsOfDocument(outbox: OfflineOutbox, document: Named): OfflineOutboxOperation[] {
  const key = getQueuedDocumentKey(outbox, document);
  return outbox.operations.filter((operation) => getQueuedDocumentKey(outbox, operation) === key);
}

/** The document before the operation: as such it comes back when the operation is cancelled. */
export function setStateBefore(operation: OfflineOutboxOperation, stored: StoredRecord | null): void {
  if (operation.kind === 'save') operation.rollbackRecord = stored;
  else if (stored) operation.record = stored;
}

/** Of several queued saves of one currency only the last counts, beside those that the server may have. */
export function deduplicateCurrencyOutboxOperations(
  operations: readonly OfflineOutboxOperation[],
): OfflineOutboxOperation[] {
  const currencyKey = (operation: OfflineOutboxOperation): string => {
    if (operation.documentType !== 'currency' || operation.kind !== 'save') return '';
    if (operation.mayHaveArrived || operation.status === 'syncing') return '';
    const name = operation.payload?.currencyName || operation.record?.currencyName;
    const currency = normalizeCurrencyCode(name, '').toUpperCase();
    return currency && `${cleanText(operation.databaseName)}::${currency}`;
  };
  const last = new Map(operations.map((operation) => [currencyKey(operation), operation]));
  return operations.filter((operation) => {
    const key = currencyKey(operation);
    return !key || last.get(key) === operation;
  });
}

/** The id by which an operation's document is known on this desktop. */
export const operationLocalId = (operation: OfflineOutboxOperation): string =>
  cleanText(operation.localId) || cleanText(operation.record?.id) || cleanText(operation.id);

/** Operations without company or kind can be neither shown nor sent, so they are left out. */
export function insertOutboxRows(store: LocalDatabase, outbox: OfflineOutbox, verb = 'INSERT'): void {
  const insertOperation = store.prepare(
    `${verb} INTO local_sync_operations
     (id, database_name, document_type, local_id, status, created_at, operation_json) VALUES (?, ?, ?, ?, ?, ?, ?)`,
  );
  const operations = Array.isArray(outbox.operations) ? outbox.operations.filter(isRecord) : [];
  for (const operation of deduplicateCurrencyOutboxOperations(operations as OfflineOutboxOperation[])) {
    if (!operation.id || !operation.databaseName || !operation.documentType) continue;
    insertOperation.run(
      String(operation.id),
      cleanText(operation.databaseName),
      cleanText(operation.documentType),
      operationLocalId(operation),
      cleanText(operation.status) || 'pending',
      cleanText(operation.createdAt) || currentTime(),
      serializeStoredJson(operation),
    );
  }
  const insertMapping = store.prepare(
    `${verb} INTO local_id_mappings (mapping_key, mapping_json) VALUES (?, ?)`,
  );
  for (const [key, mapping] of Object.entries(outbox.idMappings ?? {})) {
    insertMapping.run(key, serializeStoredJson(mapping));
  }
}

/** Shown until the server gives the document its number. */
export function createOfflineDocumentNumber(prefix: string, localId: string): string {
  const ending = localId.replace(/[^a-z0-9]/gi, '').slice(-6);
  return `LOCAL-${prefix}-${ending.toUpperCase() || 'PENDING'}`;
}

/** The account of a queued document's entry: known by its label alone until the server has posted it. */
export const getOfflineJournalAccount = (reference: unknown, fallbackNumber = '', fallbackName = '') => ({
  id: '',
  label: [fallbackNumber, cleanText(reference) || fallbackName].filter(Boolean).join(' - '),
});
