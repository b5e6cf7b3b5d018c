/*
 * Checks what queuing a save or a delete leaves behind in the two local stores: the operations in
 * the outbox and the copies of the documents. The first table looks at the shown copy alone; the
 * later groups queue through the real functions and then read both stores. States that only a sync
 * run would produce, such as a refused operation or an id given by the server, are written into
 * the outbox by hand. Each test gets its own temporary store and an open company, since queuing
 * refuses to work without one.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { getLocalDocumentRows, persistLocalDocumentOperation } from '../../local/document-copies.ts';
import { readOfflineOutbox, writeOfflineOutbox } from '../../local/outbox.ts';
import { getOfflineMappingKey } from '../../local/outbox-records.ts';
import { getLocalPrimaryDatabase } from '../../local/store.ts';
import { useTemporaryLocalPlace } from '../../local/testing.ts';
import type { DocumentKind } from '../../shared/documents/document-kinds.ts';
import { session } from '../session.ts';
import { queueOfflineDocumentDelete, queueOfflineDocumentSave } from './optimistic-documents.ts';
import { createOfflineDocumentRecord } from './optimistic-records.ts';
import { cancelOfflineSyncOperation } from './sync-queue.ts';
import { updateOfflineSyncState } from './sync-status.ts';

const DATABASE = 'MorDb001';
let place: ReturnType<typeof useTemporaryLocalPlace>;
beforeEach(() => {
  place = useTemporaryLocalPlace();
  // The currency of the company is what an invoice without one of its own is expected to show.
  session.activeDatabase = { name: '', file: '', provider: '', database: DATABASE, currencyName: 'SYP' };
});
afterEach(() => {
  session.activeDatabase = null;
  place.remove();
});

/**
 * Each row holds what was typed and the part of the copy that matters for it. The comparison
 * passes over fields that a row doesn't name.
 */
const records: [name: string, kind: DocumentKind, typed: object, shown: object][] = [
  ['cash unless said otherwise', 'sales-invoice', {}, { paymentType: 'نقدي', currencyName: 'SYP' }],
  [
    'one rate gives the other',
    'sales-invoice',
    { exchangeRate: 4 },
    { equivalentRate: 1 / 4, exchangeRate: 4 },
  ],
  [
    'rows get their places as ids',
    'sales-invoice',
    { rows: [{}, { id: 9 }] },
    { rows: [{ id: 1 }, { id: 9 }] },
  ],
  ['what the table of fields lacks stays', 'sales-invoice', { taxRate: 10 }, { taxRate: 10 }],
  [
    'a single material and product',
    'manufacturing-operation',
    { consumedItem: { item: 'a' }, producedItem: { item: 'b' } },
    { consumedItems: [{ id: 1, item: 'a' }], producedItems: [{ id: 1, item: 'b' }], extraCosts: [] },
  ],
  [
    'a voucher',
    'journal-entry',
    { voucherType: 'payment' },
    { voucherType: 'payment', exchangeRate: '1.00000' },
  ],
  ['a card keeps its typed number', 'warehouse-card', { warehouseNumber: '3' }, { warehouseNumber: '3' }],
];
test.each(records)('a copy shows what a stored document would: %s', (_name, kind, typed, shown) => {
  // Typed fields are handed over as a shallow copy, so that a change to the top level can't reach
  // the table.
  expect(createOfflineDocumentRecord(kind, { ...typed }, 'offline:1', 'N-1')).toMatchObject({
    ...shown,
    id: 'offline:1',
    syncState: 'pending',
  });
});

/**
 * A valid date and a customer by default, so that a test names just the fields it is about.
 */
const invoice = (fields: object = {}) => ({ invoiceDate: '2026-01-02', customer: 'أحمد', ...fields });
/**
 * The answer carries the record under the key of its kind, which for this one is invoice.
 */
const save = (fields?: object) =>
  queueOfflineDocumentSave('sales-invoice', invoice(fields)).invoice as { id: string; invoiceNumber: string };
const queued = () => readOfflineOutbox().operations;

/** As an earlier save has left it here. */
const keepStored = (id: number, record: object) =>
  persistLocalDocumentOperation(
    {
      ...{ id: 'earlier', databaseName: DATABASE, documentType: 'sales-invoice', kind: 'save' },
      ...{ localId: String(id), record: { ...record }, status: 'pending', createdAt: '2026-01-01' },
    },
    'synced',
    { response: { id, revision: 3 } },
  );

describe('saving', () => {
  test('a new invoice is sent without the id and number that it has here, a new card with its own', () => {
    const { id, invoiceNumber } = save({ invoiceNumber: 'typed' });
    // Saved again under its local id, which the server doesn't know yet. The document is therefore
    // still new, and the list below has one operation for the invoice instead of two.
    save({ id, invoiceNumber });
    queueOfflineDocumentSave('account-card', { accountNumber: '121' });
    expect(queued()).toMatchObject([
      { isNew: true, localId: id, payload: { customer: 'أحمد' }, baseRevision: 0 },
      { isNew: true, payload: { accountNumber: '121' } },
    ]);
    // Asked separately, because toMatchObject would accept a payload with surplus fields.
    expect(queued()[0]!.payload).not.toHaveProperty('id');
    expect(queued()[0]!.payload).not.toHaveProperty('invoiceNumber');
  });

  // The second save takes over the id, the time and the rollback record of the first. Base
  // revision 3 is the one that keepStored put there, and cancelling goes back to the notes from
  // before both changes.
  test('changes of one document wait as one, which can be taken back as a whole', () => {
    keepStored(7, { notes: 'stored' });
    save({ id: 7, notes: 'first' });
    const [first] = queued();
    save({ id: 7, notes: 'second' });
    expect(queued()).toEqual([
      expect.objectContaining({ id: first!.id, createdAt: first!.createdAt, baseRevision: 3, isNew: false }),
    ]);
    expect(queued()[0]).toMatchObject({ payload: { notes: 'second' }, rollbackRecord: { notes: 'stored' } });
    cancelOfflineSyncOperation(first!.id);
    expect(getLocalDocumentRows()).toMatchObject([{ syncState: 'synced', record: { notes: 'stored' } }]);
  });

  // Neither form has an id. Both names come down to the same currency code, so the second save
  // finds the copy made by the first and replaces its waiting operation.
  test('a currency is known by its name', () => {
    queueOfflineDocumentSave('currency', { currencyName: 'USD', rate: '1' });
    queueOfflineDocumentSave('currency', { currencyName: 'Dollar', rate: '2' });
    expect(queued()).toMatchObject([{ payload: { rate: '2' } }]);
    expect(getLocalDocumentRows(DATABASE, 'currency')).toHaveLength(1);
  });

  test('what fails leaves nothing behind that would be sent all the same', () => {
    expect(() => save({ invoiceDate: '2026-02-30' })).toThrow('التاريخ غير صالح');
    expect(() => queueOfflineDocumentSave('x' as 'currency', {})).toThrow('Unsupported offline document');
    // With the table gone, the copy can't be written. The operation must then be missing from the
    // outbox too, or a save that was reported as failed would still be sent.
    getLocalPrimaryDatabase().exec('ALTER TABLE local_documents RENAME TO away');
    expect(() => save()).toThrow();
    getLocalPrimaryDatabase().exec('ALTER TABLE away RENAME TO local_documents');
    session.activeDatabase = null;
    expect(() => save()).toThrow('لا يوجد ملف مفتوح للحفظ');
    expect(queued()).toEqual([]);
  });

  // Queuing sets the state to pending, but the answer tells the state from before. So the first
  // save says offline, and the second, which finds the pending state, doesn't.
  test('the answer says whether the server was last found', () => {
    updateOfflineSyncState({ state: 'offline' });
    expect(queueOfflineDocumentSave('sales-invoice', invoice())).toMatchObject({
      queued: true,
      offline: true,
    });
    expect(queueOfflineDocumentSave('sales-invoice', invoice())).toMatchObject({ offline: false });
  });
});

describe('deleting', () => {
  const remove = (id: unknown) => queueOfflineDocumentDelete('sales-invoice', id);

  // The waiting save is dropped and no delete takes its place. The copy remains as a row marked
  // deleted, and counts as synced since there is nothing to tell the server.
  test('an invoice that was never sent is simply gone', () => {
    const { id, invoiceNumber } = save();
    expect(remove(id)).toEqual({ invoice: { invoiceNumber, count: 0 }, queued: true, offline: false });
    expect(queued()).toEqual([]);
    expect(getLocalDocumentRows()).toMatchObject([{ deleted: true, syncState: 'synced' }]);
  });

  test('one that the server refused is deleted behind it', () => {
    const { id } = save();
    const outbox = readOfflineOutbox();
    // A refused operation is no longer pending, so the delete may not remove it and has to queue
    // up behind it.
    outbox.operations[0]!.status = 'failed';
    writeOfflineOutbox(outbox);
    remove(id);
    expect(queued()).toMatchObject([{ status: 'failed' }, { kind: 'delete', localId: id }]);
  });

  test('one whose first version has arrived is deleted there, not only here', () => {
    const { id } = save();
    const outbox = readOfflineOutbox();
    // The server has given the document id 57 while a save of it still waits. That save is
    // dropped, but the delete is sent, and to 57 instead of the local id.
    outbox.idMappings[getOfflineMappingKey(DATABASE, 'sales-invoice', id)] = { id: 57, revision: 1 };
    writeOfflineOutbox(outbox);
    remove(id);
    expect(queued()).toMatchObject([{ kind: 'delete', targetId: '57' }]);
  });

  // The delete swallows the waiting save and takes over its rollback record. Without that,
  // cancelling would bring back the notes as typed, marked as if the server had them.
  test('taken back, a stored one is as the server has it, not as it was typed since', () => {
    keepStored(7, { notes: 'stored' });
    save({ id: 7, notes: 'typed' });
    remove(7);
    expect(queued()).toMatchObject([{ kind: 'delete', targetId: '7', baseRevision: 3 }]);
    cancelOfflineSyncOperation(queued()[0]!.id);
    expect(getLocalDocumentRows()).toMatchObject([{ deleted: false, record: { notes: 'stored' } }]);
  });
});
