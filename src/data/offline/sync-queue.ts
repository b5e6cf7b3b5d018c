/** The queue window: what waits on this desktop for the server. The user tries again what was refused, or cancels it. */
import type { OfflineQueueAnswer, OfflineSyncQueueRow } from '../../contract/offline.ts';
import {
  deleteLocalDocumentCopies,
  safelyPersistLocalDocumentOperation,
  showLastQueuedChange,
} from '../../local/document-copies.ts';
import {
  listUnreadableOperations,
  readOfflineOutbox,
  writeOfflineOutbox,
  type UnreadableOperation,
} from '../../local/outbox.ts';
import {
  findOperationsOfDocument,
  isOfflineLocalId,
  setStateBefore,
  type OfflineOutboxOperation,
  type StoredRecord,
} from '../../local/outbox-records.ts';
import { currentTime } from '../../local/protected-storage.ts';
import { isOutboxInUse } from '../../local/sync-settings.ts';
import {
  documentKinds,
  documentLabel,
  getOfflineDocumentDescriptor,
  isStockDocument,
} from '../../shared/documents/document-kinds.ts';
import { calculateInvoiceDocument } from '../../shared/documents/invoice-calculation.ts';
import { cleanNumber, storedNumber } from '../../shared/numbers.ts';
import { cleanText, compareTexts, isRecord, round } from '../../shared/values.ts';
import {
  notifyCurrencyRatesChanged,
  notifyJournalEntriesChanged,
  notifyManufacturingMovementsChanged,
  notifyWarehouseStockChanged,
} from '../notices.ts';
import { getActiveDatabaseName } from '../session.ts';
import { scheduleOfflineSync } from './flush.ts';
import {
  getOfflineSyncStatus,
  hasFailed,
  isBeingSent,
  operationsOf,
  settleOfflineSyncState,
} from './sync-status.ts';

const BEING_SENT = 'لا يمكن إلغاء الحركة أثناء إرسالها.';
const MAY_HAVE_ARRIVED = 'انقطع الاتصال أثناء إرسال الحركة وقد تكون حُفظت. تُعرف نتيجتها عند عودة الاتصال.';
const UNREADABLE = 'لا يمكن فتح هذه الحركة بحساب Windows الحالي. تبقى محفوظة على هذا الجهاز ولا تُرسل.';
const NO_SAFE_COPY = 'هذه حركة قديمة ولا تتوفر نسخة آمنة لاستعادة البيانات قبل التعديل.';

/**
 * The order of the keys is the order of preference. Blank values are passed over, and an empty
 * text means that none was filled, which lets callers add a fallback with ||.
 */
const firstText = (record: StoredRecord, keys: readonly string[]): string =>
  keys.map((key) => cleanText(record[key])).find(Boolean) ?? '';

/**
 * Where both have a field, the record wins over the payload. A payload or record that isn't an
 * object spreads to nothing, so the functions below can read fields without checking first.
 */
export const getOfflineOperationDisplayRecord = ({
  payload,
  record,
}: OfflineOutboxOperation): StoredRecord => ({
  ...(isRecord(payload) && payload),
  ...(isRecord(record) && record),
});

export const getOfflineOperationDocumentLabel = (operation: OfflineOutboxOperation): string =>
  documentLabel(operation.documentType, operation.voucherType || operation.payload?.voucherType);

/**
 * Numbers come first, then names that identify, then the ids. A voucher without any of these
 * fields, queued under local id '7', is shown as '7'.
 */
export const getOfflineOperationReference = (operation: OfflineOutboxOperation): string =>
  firstText(getOfflineOperationDisplayRecord(operation), [
    'invoiceNumber',
    'operationNumber',
    'entryNumber',
    'accountNumber',
    'warehouseNumber',
    'materialNumber',
    'groupNumber',
    'currencyName',
    'settingKey',
  ]) ||
  cleanText(operation.targetId) ||
  cleanText(operation.localId);

/**
 * Missing rows become an empty list and entries that aren't objects are dropped, so the callers
 * can take fields from each row.
 */
const rowsOf = ({ rows }: StoredRecord): StoredRecord[] => (Array.isArray(rows) ? rows.filter(isRecord) : []);

/** Whom it concerns, before its warehouse and its remarks: a voucher names him on its lines. */
export function getOfflineOperationName(operation: OfflineOutboxOperation): string {
  const record = getOfflineOperationDisplayRecord(operation);
  // A set, so an account that stands on several lines is named once, in the order of its first
  // line.
  const accounts = new Set(rowsOf(record).map(({ account }) => cleanText(account)));
  // accounts is not a stored field. It is added so that the joined names can take their place in
  // the preference: after a supplier or customer, before the warehouse.
  return firstText({ ...record, accounts: [...accounts].filter(Boolean).join('، ') }, [
    'accountName',
    'materialName',
    'groupName',
    'supplier',
    'customer',
    'accounts',
    'warehouseName',
    'description',
    'notes',
    'currencyName',
  ]);
}

/** In the currency of the document. 0: it comes to nothing, or its lines are in several currencies. */
function getOfflineOperationAmount(operation: OfflineOutboxOperation): number {
  const record = getOfflineOperationDisplayRecord(operation);
  const rows = rowsOf(record);
  // The ending takes in sales, purchases and both returns. Their total depends on discounts,
  // pattern and tax, so it comes from the invoice calculation and not from a sum of rows.
  if (operation.documentType.endsWith('invoice')) {
    const { adjustmentRows, patternSnapshot, taxRate } = record;
    const adjustments = rowsOf({ rows: adjustmentRows });
    return calculateInvoiceDocument({
      rows,
      adjustmentRows: adjustments,
      patternSnapshot,
      taxRate,
      today: '',
    }).total;
  }
  // A line without a currency counts as being in that of the document. With 'USD' on the document,
  // one line in 'EUR' is enough to make the amount 0, since the sums below would mix currencies.
  const isInOne = rows.every(({ currencyName = '' }) => ['', record.currencyName].includes(currencyName));
  const sumOf = (side: string) => rows.reduce((sum, row) => sum + cleanNumber(row[side]), 0);
  // Debit and credit of a balanced entry are equal, and the larger side also serves a voucher
  // typed on one side only: debit 0 and credit 1000 give 1000. Documents without these two fields
  // come to 0.
  return isInOne ? round(Math.max(sumOf('debit'), sumOf('credit'))) : 0;
}

export const getOfflineOperationDate = (operation: OfflineOutboxOperation): string =>
  firstText(getOfflineOperationDisplayRecord(operation), [
    'invoiceDate',
    'operationDate',
    'entryDate',
    'date',
  ]) || cleanText(operation.createdAt);

/** The books may have it by now. While nothing is ever sent nobody would find out, so it can be cancelled then. */
const isInDoubt = ({ mayHaveArrived }: OfflineOutboxOperation): boolean =>
  mayHaveArrived === true && isOutboxInUse();

/** Only what can be put back as it was. */
export function canCancelOfflineOperation(operation: OfflineOutboxOperation): boolean {
  // The stored status is tested besides isBeingSent, so an operation saved as 'syncing' is refused
  // even if no send is running for it.
  if (!operation.id || operation.status === 'syncing') return false;
  if (isBeingSent(operation) || isInDoubt(operation)) return false;
  // A cancelled delete has to bring the document back, which takes the record it removed.
  if (operation.kind === 'delete') return isRecord(operation.record);
  // A new document has no former state and cancelling simply removes it. An edit needs the state
  // before it.
  return operation.isNew === true || isRecord(operation.rollbackRecord);
}

function whyNotCancelled(operation: OfflineOutboxOperation): string {
  if (isBeingSent(operation)) return BEING_SENT;
  if (isInDoubt(operation)) return MAY_HAVE_ARRIVED;
  // A delete without its record gives an empty text although it can't be cancelled, since the
  // message about an edit's former state wouldn't fit it.
  return operation.kind === 'delete' || canCancelOfflineOperation(operation) ? '' : NO_SAFE_COPY;
}

function describeOperation(operation: OfflineOutboxOperation): OfflineSyncQueueRow {
  const isDelete = operation.kind === 'delete';
  // A send that is running outranks the stored status. canRetry below follows from this value, so
  // an operation on its way can't be tried again.
  const status = isBeingSent(operation) ? 'syncing' : operation.status;
  return {
    id: operation.id,
    databaseName: operation.databaseName,
    documentType: operation.documentType,
    documentLabel: getOfflineOperationDocumentLabel(operation),
    kind: operation.kind,
    actionLabel: isDelete ? 'حذف' : operation.isNew ? 'إضافة' : 'تعديل',
    status,
    reference: getOfflineOperationReference(operation),
    name: getOfflineOperationName(operation),
    amount: getOfflineOperationAmount(operation),
    currencyName: cleanText(getOfflineOperationDisplayRecord(operation).currencyName),
    documentDate: getOfflineOperationDate(operation),
    createdAt: cleanText(operation.createdAt),
    updatedAt: cleanText(operation.updatedAt),
    lastError: cleanText(operation.lastError),
    canCancel: canCancelOfflineOperation(operation),
    canRetry: status === 'failed' || status === 'pending',
    cancelBlockedReason: whyNotCancelled(operation),
  };
}

function describeUnreadable(operation: UnreadableOperation): OfflineSyncQueueRow {
  // Only what is known without opening the operation can be shown. 'save' fills a required column
  // while the label is a dash, and a local id made on this desktop is left out as it would tell
  // the user nothing.
  const { localId, documentType } = operation;
  return {
    ...operation,
    documentLabel: documentLabel(documentType),
    kind: 'save',
    actionLabel: '—',
    status: 'failed',
    reference: isOfflineLocalId(localId) ? '' : localId,
    name: '',
    amount: 0,
    currencyName: '',
    documentDate: operation.createdAt,
    updatedAt: '',
    lastError: UNREADABLE,
    canCancel: false,
    canRetry: false,
    cancelBlockedReason: UNREADABLE,
  };
}

/** Newest first. */
export const listOfflineSyncOperations = (databaseName = getActiveDatabaseName()): OfflineSyncQueueRow[] =>
  [
    ...operationsOf(databaseName).map(describeOperation),
    ...listUnreadableOperations()
      .filter((operation) => !databaseName.trim() || operation.databaseName === databaseName.trim())
      .map(describeUnreadable),
  ].sort((left, right) => compareTexts(right.createdAt, left.createdAt));

/** The answer and the state both follow from what is queued now. */
function settledAnswer(databaseName: string): OfflineQueueAnswer {
  // The status and the list are read from the stored outbox, so callers must write their changes
  // before they come here.
  const status = getOfflineSyncStatus(databaseName);
  settleOfflineSyncState(status);
  return { ok: true, status, operations: listOfflineSyncOperations(databaseName) };
}

export function cancelOfflineSyncOperation(operationId: string): OfflineQueueAnswer {
  const outbox = readOfflineOutbox();
  const operation = outbox.operations.find(({ id }) => id === cleanText(operationId));
  if (!operation) return { ok: false, error: 'لم تعد الحركة موجودة في قائمة المزامنة.' };
  // Asked again although the row already said so, because sending may have begun since the window
  // received its list.
  if (!canCancelOfflineOperation(operation)) {
    if (isBeingSent(operation)) return { ok: false, error: BEING_SENT };
    if (isInDoubt(operation)) return { ok: false, error: MAY_HAVE_ARRIVED };
    return { ok: false, error: 'لا تتوفر نسخة آمنة لاستعادة البيانات قبل هذه الحركة.' };
  }
  const ofDocument = findOperationsOfDocument(outbox, operation);
  // The change that follows among those of the same document, or undefined when this was the last.
  const next = ofDocument[ofDocument.indexOf(operation) + 1];
  // What the next one has changed never came to the server.
  if (next && operation.kind === 'save') setStateBefore(next, operation.rollbackRecord ?? null);
  // Removed by identity, which works because operation was taken from this same outbox.
  outbox.operations = outbox.operations.filter((queued) => queued !== operation);
  writeOfflineOutbox(outbox);

  const copy = copyToRestore(operation);
  if (copy) {
    const { numberKey } = getOfflineDocumentDescriptor(operation.documentType);
    const details = { record: copy, response: copy, numberKey };
    // Stored as a synced save even when a delete is cancelled, since the document has to be there
    // again. The former state serves as record and as response alike.
    safelyPersistLocalDocumentOperation({ ...operation, record: copy, kind: 'save' }, 'synced', details);
  } else {
    // Without a state to return to, as with a new document or a conflict, the copy is dropped.
    deleteLocalDocumentCopies(operation.databaseName, operation.documentType, operation.localId);
  }
  // Must come after the restoring: if more changes of this document wait, the last of them is
  // shown over the restored state.
  showLastQueuedChange(outbox, operation);
  notifyOfflineOperationCacheChanged(operation);
  return settledAnswer(operation.databaseName);
}

function copyToRestore({
  status,
  kind,
  record,
  rollbackRecord,
}: OfflineOutboxOperation): StoredRecord | null {
  // In a conflict the server has moved on from the state kept here, so putting that back as synced
  // would show outdated data.
  if (status === 'conflict') return null;
  return (kind === 'delete' ? record : rollbackRecord) ?? null;
}

/** An empty id means every operation of the open company. */
export function retryOfflineSyncOperations(operationId = ''): OfflineQueueAnswer {
  const databaseName = getActiveDatabaseName();
  const id = cleanText(operationId);
  const outbox = readOfflineOutbox();
  // With no company open, the operations of all companies are meant. One that is being sent is
  // left alone, because its own outcome will set its status.
  const meant = outbox.operations.filter(
    (operation) =>
      (!databaseName || cleanText(operation.databaseName) === databaseName) &&
      (!id || operation.id === id) &&
      !isBeingSent(operation),
  );
  for (const operation of meant.filter(hasFailed)) {
    // With a base of 2 and a conflict at 4, the change is sent again on top of 4. After a deletion
    // or a failure without a conflict this is 0, the spread below adds nothing, and the base stays
    // 2.
    const serverRevision = operation.conflict?.remoteDeleted
      ? 0
      : storedNumber(operation.conflict?.currentRevision);
    Object.assign(operation, {
      ...(serverRevision && { baseRevision: serverRevision, remoteRevision: serverRevision }),
      status: 'pending',
      conflict: null,
      lastError: '',
      updatedAt: currentTime(),
    });
    showLastQueuedChange(outbox, operation);
  }
  writeOfflineOutbox(outbox);
  const answer = settledAnswer(databaseName);
  // The loop changed these same objects, so a failure just reset counts as 'pending' here, and so
  // does an operation that was waiting already. The answer is made before, and describes the queue
  // as it stood when sending was scheduled.
  if (meant.some(({ status }) => status === 'pending')) scheduleOfflineSync();
  return answer;
}

export function notifyOfflineOperationCacheChanged(
  operation: OfflineOutboxOperation,
  action: 'save' | 'delete' | 'cancel' = 'cancel',
): void {
  const { documentType } = operation;
  const database = cleanText(operation.databaseName);
  const names = documentKinds[documentType];
  // Not every kind has a posting, hence the test with in. Manufacturing is announced further down
  // through its own notice and not as a journal entry.
  if ('posting' in names && names.posting !== 'manufacturing') {
    // A cancellation names the document by its local id. A save or delete names it by the target,
    // or else by the id in the record.
    notifyJournalEntriesChanged({
      database,
      action,
      sourceType: names.posting,
      sourceId: cleanText(
        action === 'cancel' ? operation.localId : (operation.targetId ?? operation.record?.id),
      ),
      sourceNumber: firstText(operation.record ?? {}, ['invoiceNumber', 'entryNumber']),
      optimistic: true,
    });
  }
  // A save gives 'offline:sales-invoice', a cancellation 'offline:sales-invoice:cancel', so a
  // listener can tell them apart.
  const source = ['offline', documentType, ...(action === 'save' ? [] : [action])].join(':');
  // These tests don't exclude each other: a kind that touches both stock and manufacturing sends
  // both notices.
  if (isStockDocument(documentType)) notifyWarehouseStockChanged(database, source);
  if (documentType === 'manufacturing-operation') notifyManufacturingMovementsChanged(database, source);
  if (documentType === 'currency') notifyCurrencyRatesChanged(database);
}
