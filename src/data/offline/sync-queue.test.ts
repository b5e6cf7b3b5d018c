/*
 * Checks what the queue window lists and allows, and what a cancellation, a retry, a deletion
 * elsewhere and a start do to the outbox, the local copies and the events. Before each test the
 * local storage is a fresh temporary place, the event list is emptied and the read-only mode is
 * off, because the session and the list are shared by the tests here. A test fills the outbox
 * through queue with variants of one default invoice, calls a function, and then looks at its
 * answer or at what is stored.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { getLocalDocumentRows, persistLocalDocumentOperation } from '../../local/document-copies.ts';
import { readOfflineOutbox, writeOfflineOutbox } from '../../local/outbox.ts';
import { getEmptyOfflineOutbox, type OfflineOutboxOperation } from '../../local/outbox-records.ts';
import { getLocalPrimaryDatabase } from '../../local/store.ts';
import { useTemporaryLocalPlace } from '../../local/testing.ts';
import { setEventSender } from '../notices.ts';
import { session } from '../session.ts';
import { hydrateRuntimeCache } from '../start.ts';
import { applyRemoteDocumentDeletion } from './remote-deletions.ts';
import {
  cancelOfflineSyncOperation,
  listOfflineSyncOperations,
  retryOfflineSyncOperations,
} from './sync-queue.ts';
import { getOfflineSyncStatus } from './sync-status.ts';

const DATABASE = 'MorDb001';
let place: ReturnType<typeof useTemporaryLocalPlace>;
const events: unknown[][] = [];
beforeEach(() => {
  place = useTemporaryLocalPlace();
  // Emptied in place, since the list is a constant that the sender below and the expectations
  // share.
  events.length = 0;
  setEventSender((...event) => void events.push(event));
  session.localReadOnlyMode = false;
});
afterEach(() => place.remove());

/**
 * The given fields come last and override the defaults, so a test states only what it is about.
 * Tests with several operations must give them different ids, because operations are found by id.
 */
const operation = (fields: Partial<OfflineOutboxOperation> = {}): OfflineOutboxOperation => ({
  id: 'op',
  databaseName: DATABASE,
  documentType: 'sales-invoice',
  kind: 'save',
  localId: '7',
  isNew: true,
  payload: { id: 7, invoiceNumber: 'SI-7', customer: 'أحمد' },
  status: 'pending',
  createdAt: '2026-01-01',
  ...fields,
});
/**
 * Starts from an empty outbox, so a second call would replace what was queued, not add to it.
 */
const queue = (...operations: OfflineOutboxOperation[]) =>
  writeOfflineOutbox({ ...getEmptyOfflineOutbox(), operations });

describe('rows of the queue window', () => {
  // Each row names only the columns that its case is about. The discount case expects 10 × 3 − 5 =
  // 25. The customer's money has a credit of '1,000' and no debit, so the larger side is 1000.
  const rows: [name: string, fields: Partial<OfflineOutboxOperation>, row: object][] = [
    [
      'a new invoice',
      {},
      {
        documentLabel: 'فاتورة مبيعات',
        actionLabel: 'إضافة',
        reference: 'SI-7',
        name: 'أحمد',
        documentDate: '2026-01-01',
        canCancel: true,
        canRetry: true,
      },
    ],
    [
      'an invoice with a discount',
      {
        payload: {
          ...{ supplier: 'أحمد', warehouseName: 'الرئيسي', currencyName: 'USD' },
          rows: [{ item: 'رز', quantity: '10', price: '3' }],
          adjustmentRows: [{ discount: '5' }],
        },
      },
      { name: 'أحمد', amount: 10 * 3 - 5, currencyName: 'USD' },
    ],
    [
      'money of a customer',
      {
        documentType: 'journal-entry',
        payload: { description: 'دفعة', rows: [{ account: '121001 - أحمد', credit: '1,000' }] },
      },
      { name: '121001 - أحمد', amount: 1000 },
    ],
    [
      'a payment voucher',
      { documentType: 'journal-entry', payload: { voucherType: 'payment' } },
      { documentLabel: 'سند دفع', reference: '7' },
    ],
    [
      'an unknown voucher',
      { documentType: 'journal-entry', voucherType: 'x' },
      { documentLabel: 'قيد يومية' },
    ],
    ['an unknown kind', { documentType: 'x' as 'currency' }, { documentLabel: 'حركة محفوظة' }],
    [
      'an edit without its former state',
      { isNew: false },
      {
        actionLabel: 'تعديل',
        canCancel: false,
        cancelBlockedReason: 'هذه حركة قديمة ولا تتوفر نسخة آمنة لاستعادة البيانات قبل التعديل.',
      },
    ],
    [
      'a delete without its document',
      { kind: 'delete' },
      { actionLabel: 'حذف', canCancel: false, cancelBlockedReason: '' },
    ],
    ['a conflict', { status: 'conflict' }, { canRetry: false, canCancel: true }],
  ];
  // toMatchObject with an array of one also checks that exactly one row is listed.
  test.each(rows)('%s', (_name, fields, row) => {
    queue(operation(fields));
    expect(listOfflineSyncOperations(DATABASE)).toMatchObject([row]);
  });

  test('newest first, of one company or of all', () => {
    queue(
      operation({ id: 'a' }),
      operation({ id: 'b', createdAt: '2026-02-01' }),
      operation({ id: 'c', databaseName: 'MorDb002' }),
    );
    expect(listOfflineSyncOperations(DATABASE).map(({ id }) => id)).toEqual(['b', 'a']);
    // An empty name counts every company: 'a', 'b' and 'c' make 3. With DATABASE below, 'c' drops
    // out and 2 remain.
    expect(getOfflineSyncStatus('')).toMatchObject({ pendingCount: 3 });
    session.localReadOnlyMode = true;
    expect(getOfflineSyncStatus(DATABASE)).toMatchObject({
      state: 'offline',
      localMode: true,
      pendingCount: 2,
    });
  });
});

test('what this user of Windows cannot open is shown all the same', () => {
  queue(operation(), operation({ id: 'other' }));
  // The text is changed directly in the table, because writing through the outbox would store an
  // operation that can be opened again.
  getLocalPrimaryDatabase().exec(
    "UPDATE local_sync_operations SET operation_json = 'morvane-dpapi-v1:AAAA' WHERE id = 'op'",
  );
  // The unreadable operation still shows '7', since its local id is known without its contents. It
  // can't be cancelled, as no former state can be read from it.
  expect(listOfflineSyncOperations(DATABASE)).toMatchObject([
    { id: 'other', status: 'pending' },
    { id: 'op', status: 'failed', reference: '7', canCancel: false },
  ]);
  expect(getOfflineSyncStatus(DATABASE)).toMatchObject({ pendingCount: 2 });
});

test('a cancelled edit puts the document back as it was; a cancelled conflict forgets the copy', () => {
  // The first is an edit that knows its former state; the second is a new invoice in conflict.
  // Together they take both ways through the cancellation: putting a copy back and dropping it.
  queue(
    operation({ isNew: false, rollbackRecord: { id: 7, total: 1 } }),
    operation({ id: 'other', localId: '8', status: 'conflict' }),
  );
  // Invoice 8 gets a local copy here, so that its disappearance can be seen at the end.
  persistLocalDocumentOperation(operation({ localId: '8' }));
  // The one failure that remains is the conflict of invoice 8, which the first cancellation must
  // not touch.
  expect(cancelOfflineSyncOperation('op')).toMatchObject({ ok: true, status: { failedCount: 1 } });
  expect(getLocalDocumentRows()).toMatchObject([
    { storageKey: '7', syncState: 'synced', record: { total: 1 } },
    { storageKey: '8' },
  ]);
  // An invoice concerns both the journal and the stock. The status comes last, because the queue
  // is settled after the notices have gone out.
  expect(events.map(([name]) => name)).toEqual([
    'onJournalEntriesChanged',
    'onWarehouseStockChanged',
    'onOfflineSyncStatus',
  ]);
  expect(cancelOfflineSyncOperation('other')).toMatchObject({ ok: true, operations: [] });
  expect(getLocalDocumentRows()).toHaveLength(1);
  // The operation went with the first cancellation, so a second one finds nothing and answers with
  // an error instead of throwing.
  expect(cancelOfflineSyncOperation('other')).toEqual({
    ok: false,
    error: 'لم تعد الحركة موجودة في قائمة المزامنة.',
  });
});

test('a retry takes over the revision of the server, unless it deleted the document', () => {
  queue(
    operation({ id: 'a', status: 'conflict', conflict: { currentRevision: 4 }, baseRevision: 2 }),
    operation({
      id: 'b',
      status: 'conflict',
      conflict: { currentRevision: 4, remoteDeleted: true },
      baseRevision: 2,
    }),
  );
  expect(retryOfflineSyncOperations()).toMatchObject({
    ok: true,
    status: { pendingCount: 2, failedCount: 0 },
  });
  // 'a' takes the 4 from its conflict. 'b' keeps its 2, because a deleted document has no current
  // revision to build on.
  expect(readOfflineOutbox().operations.map(({ baseRevision }) => baseRevision)).toEqual([4, 2]);
});

test('a deletion by another desktop makes a conflict of the changes that wait here', () => {
  queue(operation({ baseRevision: 2 }));
  // The number 7 has to match the queued invoice through the id in its payload, as the operation
  // has no target.
  expect(applyRemoteDocumentDeletion(DATABASE, 'sales-invoice', 7, 5)).toEqual({ conflicted: true });
  expect(readOfflineOutbox().operations).toMatchObject([
    { status: 'conflict', conflict: { expectedRevision: 2, currentRevision: 5, remoteDeleted: true } },
  ]);
  expect(getOfflineSyncStatus(DATABASE)).toMatchObject({ state: 'attention', failedCount: 1 });
  // Nothing is queued under this kind, so the call reaches the check of the kind and throws. The
  // empty kind below returns before that check.
  expect(() => applyRemoteDocumentDeletion(DATABASE, 'unknown', 7)).toThrow('Unsupported offline document');
  expect(applyRemoteDocumentDeletion(DATABASE, '', 7)).toEqual({ conflicted: false });
});

test('a start offers the last company, opens none, and refreshes the copies of what is queued', () => {
  place.write('morvane-local-state-f0b8b68213d6d720.json', { lastOpenedDatabase: { database: DATABASE } });
  queue(operation());
  // A company left in the session shows that the start really closes it: afterwards activeDatabase
  // must be null and only the last opened one is offered.
  session.activeDatabase = { name: '', file: '', provider: '', database: 'MorDb002' };
  hydrateRuntimeCache();
  expect(session).toMatchObject({ lastOpenedDatabase: { database: DATABASE }, activeDatabase: null });
  expect(getLocalDocumentRows()).toMatchObject([{ storageKey: '7', syncState: 'pending' }]);
});
