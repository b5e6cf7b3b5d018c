/** Each kind's own service saves and deletes it. The folders of the kinds register them at start-up. */
import { isOfflineLocalId } from '../../local/outbox-records.ts';
import {
  getOfflineDocumentDescriptor,
  type JournalVoucherType,
  type OfflineDocumentDescriptor,
  type DocumentKind,
} from '../../shared/documents/document-kinds.ts';
import { cleanText, isRecord } from '../../shared/values.ts';

export type DocumentRecord = Record<string, unknown>;

export interface DocumentServices<Input extends object = DocumentRecord> {
  save: (record: Input) => Promise<object>;
  /** Left out where a kind can't be deleted. The id is as the window sent it. */
  delete?: (targetId: string | number, voucherType?: JournalVoucherType) => Promise<object>;
}

const services = new Map<DocumentKind, DocumentServices>();

/** `Input` is what the kind's window sends; the service checks it. */
export function registerDocumentServices<Input extends object>(
  kind: DocumentKind,
  given: DocumentServices<Input>,
): void {
  services.set(kind, given as unknown as DocumentServices);
}

export interface DocumentOperation {
  id: string;
  databaseName: string;
  documentType: DocumentKind;
  kind: 'save' | 'delete';
  localId: string;
  payload: DocumentRecord;
  isNew?: boolean;
  targetId?: string | number;
  voucherType?: unknown;
}

/** What a service answered, and where the record stands in it. */
export interface DocumentExecution {
  descriptor: OfflineDocumentDescriptor;
  result: DocumentRecord;
}

type Shape = (answer: DocumentRecord, sent: DocumentRecord) => DocumentRecord;

/** These services answer the bare record. All others answer the fields of the whole answer. */
const shapes: Partial<Record<DocumentKind, Shape>> = {
  'manufacturing-bom': (bom) => ({ bom }),
  'manufacturing-order': (order) => ({ order }),
  'account-card': (account) => ({ account }),
  'warehouse-card': (warehouse) => ({ warehouse }),
  'material-card': (material) => ({ material }),
  'material-group': (group) => ({ group }),
  currency: (currency) => ({ currency }),
  'currency-bulletin': (answer, sent) => ({ bulletin: describeBulletin(answer, sent) }),
  'party-card': (details, sent) => ({ party: { id: sent.accountId, ...details } }),
  'company-setting': (settingValue, sent) => {
    const settingKey = cleanText(sent.settingKey);
    return { setting: { id: settingKey, settingKey, settingValue } };
  },
};

function describeBulletin(answer: DocumentRecord, sent: DocumentRecord): DocumentRecord {
  const rateDate = cleanText(answer.rateDate) || cleanText(sent.rateDate);
  const sentRows = cloneOfflineRows(sent.rows);
  return {
    id: rateDate,
    rateDate,
    rows: Array.isArray(answer.rows) ? answer.rows : sentRows,
    savedCount: answer.savedCount ?? sentRows.length,
  };
}

/** Copies of rows, each with an id: its own, or its place counted from 1. */
export const cloneOfflineRows = (rows: unknown): DocumentRecord[] =>
  Array.isArray(rows) ? rows.map((row: DocumentRecord, index) => ({ ...row, id: row.id ?? index + 1 })) : [];

export async function executeOfflineDocumentSaveRaw(
  operation: DocumentOperation,
): Promise<DocumentExecution> {
  const { documentType } = operation;
  const descriptor = getOfflineDocumentDescriptor(documentType, operation.payload);
  const record = { ...operation.payload };
  if (operation.isNew) {
    delete record.id;
    if (!descriptor.preserveNumberOnCreate) delete record[descriptor.numberKey];
  }
  if (descriptor.voucherType) record.voucherType = descriptor.voucherType;
  const service = services.get(documentType);
  if (!service) throw new Error('Unsupported offline document');
  const answer = (await service.save(record)) as DocumentRecord;
  return { descriptor, result: shapes[documentType]?.(answer, record) ?? answer };
}

/** The operation's own fields win over those of its payload. */
export const getOfflineDeleteDescriptorPayload = (operation: DocumentOperation): DocumentRecord => ({
  ...(isRecord(operation.payload) && operation.payload),
  ...operation,
});

export async function executeOfflineDocumentDeleteRaw(
  operation: DocumentOperation,
): Promise<DocumentExecution> {
  const { documentType, targetId } = operation;
  const descriptor = getOfflineDocumentDescriptor(documentType, getOfflineDeleteDescriptorPayload(operation));
  if (!targetId || isOfflineLocalId(targetId)) return { descriptor, result: {} };
  const remove = services.get(documentType)?.delete;
  if (!remove) throw new Error('Unsupported offline document');
  const answer = (await remove(targetId, descriptor.voucherType)) as DocumentRecord;
  return { descriptor, result: shapes[documentType]?.(answer, { accountId: targetId }) ?? answer };
}
