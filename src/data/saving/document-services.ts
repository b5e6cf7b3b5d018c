/** Each kind's own service saves and deletes it. The folders of the kinds register them at start-up. */
import type { Deleted, DeletedKind, Saved, SavedKind, SaveForm } from '../../contract/saved-documents.ts';
import { isOfflineLocalId } from '../../local/outbox-records.ts';
import {
  getDocumentDescriptor,
  namesOf,
  type JournalVoucherType,
  type DocumentDescriptor,
  type DocumentKind,
} from '../../shared/documents/document-kinds.ts';
import { storedNumber } from '../../shared/numbers.ts';
import { cleanText, isRecord } from '../../shared/values.ts';

export type DocumentRecord = Record<string, unknown>;

/** How a kind is saved and, where the contract has an answer for it, deleted. The id is as the window sent it. */
type DocumentService<Kind extends SavedKind> = {
  save: (form: SaveForm<Kind>) => Promise<Saved<Kind>>;
} & (Kind extends DeletedKind
  ? { delete: (targetId: string | number, voucherType?: JournalVoucherType) => Promise<Deleted<Kind>> }
  : { delete?: never });

export type DocumentServices = { [Kind in SavedKind]: DocumentService<Kind> };

interface AnyService {
  save: (record: never) => Promise<object>;
  delete?: (targetId: string | number, voucherType?: JournalVoucherType) => Promise<object>;
}

const services = new Map<DocumentKind, AnyService>();

/** All of them: a kind that the contract knows and nobody serves doesn't compile. */
export function registerDocumentServices(given: DocumentServices): void {
  for (const [kind, service] of Object.entries(given)) replaceDocumentService(kind as DocumentKind, service);
}

/** For tests, which bring services of their own. */
export function replaceDocumentService(kind: DocumentKind, service: AnyService): void {
  services.set(kind, service);
}

export interface DocumentOperation {
  id: string;
  databaseName: string;
  documentType: DocumentKind;
  kind: 'save' | 'delete';
  localId: string;
  payload: DocumentRecord;
  /** The record's stamp when its window read it. Missing: whatever is stored is overwritten or deleted. */
  known?: string;
  isNew?: boolean;
  targetId?: string | number;
  voucherType?: unknown;
  /** It waited on this desktop, and was made of the document as it was at this revision. */
  queuedAtRevision?: number;
}

/** By which a window names the record that it saves; empty for a new one. */
export const getRequestedId = (record: DocumentRecord): string =>
  cleanText(record.id ?? record.accountId ?? record.settingKey);

/** What a service answered, and where the record stands in it. */
export interface DocumentExecution {
  descriptor: DocumentDescriptor;
  result: DocumentRecord;
}

const responseIn = ({ descriptor, result }: DocumentExecution): DocumentRecord | null => {
  const response = result[descriptor.responseKey];
  return isRecord(response) ? response : null;
};

/** The record that was saved or deleted. */
export const getMutationResultResponse = (execution: DocumentExecution): DocumentRecord =>
  responseIn(execution) ?? execution.result;

function withFields(execution: DocumentExecution, fields: object): DocumentExecution {
  const response = responseIn(execution);
  const result = response
    ? { ...execution.result, [execution.descriptor.responseKey]: { ...response, ...fields } }
    : { ...execution.result, ...fields };
  return { ...execution, result };
}

export const applyMutationRevision = (
  execution: DocumentExecution,
  receipt: { revision?: unknown },
): DocumentExecution => withFields(execution, { revision: storedNumber(receipt.revision) || 1 });

/** The window's next save of the record brings the stamp back. */
export const withStamp = (execution: DocumentExecution, updatedAt: string | undefined): DocumentExecution =>
  updatedAt === undefined ? execution : withFields(execution, { updatedAt });

/** A service answers the record, or all fields of the answer; the window finds it as the table of kinds says. */
function shapeAnswer(kind: DocumentKind, answer: DocumentRecord, sent: DocumentRecord = {}): DocumentRecord {
  const { answersAlone, responseKey } = namesOf(kind);
  if (!answersAlone) return answer;
  return { [responseKey]: kind === 'currency-bulletin' ? describeBulletin(answer, sent) : answer };
}

function describeBulletin(answer: DocumentRecord, sent: DocumentRecord): DocumentRecord {
  const rateDate = cleanText(answer.rateDate) || cleanText(sent.rateDate);
  const sentRows = copyRowsWithIds(sent.rows);
  return {
    id: rateDate,
    rateDate,
    rows: Array.isArray(answer.rows) ? answer.rows : sentRows,
    savedCount: answer.savedCount ?? sentRows.length,
  };
}

/** Copies of rows, each with an id: its own, or its place counted from 1. */
export const copyRowsWithIds = (rows: unknown): DocumentRecord[] =>
  Array.isArray(rows) ? rows.map((row: DocumentRecord, index) => ({ ...row, id: row.id ?? index + 1 })) : [];

export async function runSaveService(operation: DocumentOperation): Promise<DocumentExecution> {
  const { documentType } = operation;
  const descriptor = getDocumentDescriptor(documentType, operation.payload);
  const record = { ...operation.payload };
  if (operation.isNew) {
    delete record.id;
    if (!descriptor.preserveNumberOnCreate) delete record[descriptor.numberKey];
  }
  if (descriptor.voucherType) record.voucherType = descriptor.voucherType;
  const service = services.get(documentType);
  if (!service) throw new Error('Unsupported offline document');
  const answer = (await service.save(record as never)) as DocumentRecord;
  return { descriptor, result: shapeAnswer(documentType, answer, record) };
}

/** The operation's own fields win over those of its payload. */
export const getDeletionFields = (operation: DocumentOperation): DocumentRecord => ({
  ...(isRecord(operation.payload) && operation.payload),
  ...operation,
});

export async function runDeletionService(
  operation: DocumentOperation,
  remove: AnyService['delete'] = services.get(operation.documentType)?.delete,
): Promise<DocumentExecution> {
  const { documentType, targetId } = operation;
  const descriptor = getDocumentDescriptor(documentType, getDeletionFields(operation));
  if (!targetId || isOfflineLocalId(targetId)) return { descriptor, result: {} };
  if (!remove) throw new Error('Unsupported offline document');
  const answer = (await remove(targetId, descriptor.voucherType)) as DocumentRecord;
  return { descriptor, result: shapeAnswer(documentType, answer) };
}
