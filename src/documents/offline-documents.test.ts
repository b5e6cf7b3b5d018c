import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { flushOfflineOutbox } from '../data/offline/flush.ts';
import {
  queueOfflineDocumentDelete,
  queueOfflineDocumentSave,
} from '../data/offline/optimistic-documents.ts';
import { cancelOfflineSyncOperation, retryOfflineSyncOperations } from '../data/offline/sync-queue.ts';
import { getOfflineSyncStatus } from '../data/offline/sync-status.ts';
import { SqlServerClient } from '../data/server/client.ts';
import { describeFailedCommit } from '../data/server/failures.ts';
import { getLocalDocumentRows } from '../local/document-copies.ts';
import { readOfflineOutbox, writeOfflineOutbox } from '../local/outbox.ts';
import { getEmptyOfflineOutbox } from '../local/outbox-records.ts';
import { getLocalPrimaryDatabase } from '../local/store.ts';
import { syncSettings } from '../local/sync-settings.ts';
import {
  getMutationResultResponse,
  registerDocumentServices,
  type DocumentOperation,
} from '../data/saving/document-services.ts';
import { executeOfflineDocumentSave } from '../data/saving/save-path.ts';
import { services } from '../host/services.ts';
import {
  DOCUMENT_TYPES,
  documentTable,
  getOfflineDocumentDescriptor,
  type DocumentKind,
} from '../shared/documents/document-kinds.ts';
import { entryForm } from './testing/entries.ts';
import { worked } from './testing/manufacturing.ts';
import { openingForm, transferForm } from './testing/stock-documents.ts';
import { invoiceForm, line, prepareInvoices, saveInvoiceOf, type InvoiceOfTest } from './testing/invoices.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  await prepareInvoices();
  await saveInvoiceOf('purchase-invoice', { rows: [line('شاي', 1000, 3)] });
});
afterAll(() => company.close());
beforeEach(async () => {
  // Only the tests themselves send.
  syncSettings.CLOUD_SYNC_ENABLED = true;
  company.events.length = 0;
  await company.query('DELETE FROM sales_invoices');
});
afterEach(() => {
  Object.assign(syncSettings, { CLOUD_SYNC_ENABLED: false, SQL_SERVER_DIRECT_WRITES: true });
  vi.restoreAllMocks();
  writeOfflineOutbox(getEmptyOfflineOutbox());
  getLocalPrimaryDatabase().exec('DELETE FROM local_documents');
});

interface Shown {
  id: number | string;
  invoiceNumber: string;
  count: number;
  position: number;
}

const saveOffline = (form: InvoiceOfTest & { id?: unknown } = {}): Shown =>
  queueOfflineDocumentSave(
    'sales-invoice',
    invoiceForm({ rows: [line('شاي', 1, 5)], ...form } as InvoiceOfTest),
  ).invoice as Shown;

const readStored = () => company.query('SELECT invoice_number, notes, total FROM sales_invoices ORDER BY id');

test('an invoice typed without the server is shown at once, and is one invoice after it', async () => {
  const shown = saveOffline({ notes: 'أولى' });
  expect(shown).toMatchObject({
    id: expect.stringMatching(/^offline:/) as string,
    invoiceNumber: expect.stringMatching(/^LOCAL-SI-[0-9A-F]{6}$/) as string,
    count: 1,
    position: 1,
  });
  saveOffline({ id: shown.id, notes: 'ثانية' });
  expect(readOfflineOutbox().operations).toHaveLength(1);

  await Promise.all([flushOfflineOutbox(), flushOfflineOutbox()]);
  expect(await readStored()).toMatchObject([{ notes: 'ثانية', total: 5 }]);
  expect(readOfflineOutbox().operations).toEqual([]);
  expect(getLocalDocumentRows()).toMatchObject([{ localId: shown.id, syncState: 'synced' }]);
  expect(getOfflineSyncStatus()).toMatchObject({ state: 'synced', pendingCount: 0 });
  expect(company.events.map(({ name }) => name)).toContain('onOfflineRecordSynced');
});

describe('one invoice each, whatever happens on the way', () => {
  test('the program ends after the server has stored it, before this desktop knows', async () => {
    const { id } = saveOffline({ notes: 'أولى' });
    const { operations } = readOfflineOutbox();
    await flushOfflineOutbox();
    writeOfflineOutbox({
      ...getEmptyOfflineOutbox(),
      operations: operations.map((operation) => ({ ...operation, status: 'syncing' as const })),
    });
    // Typed before the server was asked again: it must not go with an operation that the server knows already.
    saveOffline({ id, notes: 'ثانية' });
    expect(readOfflineOutbox().operations).toHaveLength(2);
    await flushOfflineOutbox();
    expect(await readStored()).toMatchObject([{ notes: 'ثانية' }]);
  });

  test('the connection is lost while the server commits', async () => {
    const { id } = saveOffline();
    const operation = readOfflineOutbox().operations[0]!.id;
    const { executeQuery } = SqlServerClient.prototype;
    const connection = vi.spyOn(SqlServerClient.prototype, 'executeQuery').mockImplementation(async function (
      this: SqlServerClient,
      statement,
      values,
    ) {
      const result = await executeQuery.call(this, statement, values);
      if (statement !== 'COMMIT') return result as never;
      throw describeFailedCommit(Object.assign(new Error('socket hang up'), { code: 'ECONNRESET' }));
    });
    await flushOfflineOutbox();
    expect(getOfflineSyncStatus()).toMatchObject({ state: 'offline', pendingCount: 1 });
    expect(cancelOfflineSyncOperation(operation)).toMatchObject({ ok: false });

    connection.mockRestore();
    queueOfflineDocumentDelete('sales-invoice', id);
    expect(readOfflineOutbox().operations.map(({ kind }) => kind)).toEqual(['save', 'delete']);
    await flushOfflineOutbox();
    expect(await readStored()).toEqual([]);
    expect(readOfflineOutbox().operations).toEqual([]);
  });

  test('it is changed again while it is being sent', async () => {
    const { id } = saveOffline({ notes: 'أولى' });
    const flushed = flushOfflineOutbox();
    saveOffline({ id, notes: 'ثانية' });
    expect(getLocalDocumentRows()).toMatchObject([{ record: { notes: 'ثانية' } }]);
    await flushed;
    expect(await readStored()).toMatchObject([{ notes: 'ثانية' }]);
    expect(getLocalDocumentRows()).toMatchObject([{ syncState: 'synced', record: { notes: 'ثانية' } }]);
  });

  test('a change that the server refused is taken back: the copy is what the server has', async () => {
    const { id } = saveOffline({ notes: 'أولى' });
    const flushed = flushOfflineOutbox();
    saveOffline({ id, rows: [line('شاي', 5000, 1)], notes: 'ثانية' });
    await flushed;
    const [refused] = readOfflineOutbox().operations;
    expect(refused).toMatchObject({ status: 'failed', isNew: false });
    expect(cancelOfflineSyncOperation(refused!.id)).toMatchObject({ ok: true, operations: [] });
    const [stored] = await company.query('SELECT id, invoice_number FROM sales_invoices');
    expect(getLocalDocumentRows()).toMatchObject([
      {
        storageKey: stored!.id,
        syncState: 'synced',
        record: { notes: 'أولى', invoiceNumber: stored!.invoice_number },
      },
    ]);
  });

  test('the clock is set back between two changes', async () => {
    const { id } = saveOffline({ notes: 'أولى' });
    const outbox = readOfflineOutbox();
    Object.assign(outbox.operations[0]!, { createdAt: '2999-01-01T00:00:00.000Z', mayHaveArrived: true });
    writeOfflineOutbox(outbox);
    saveOffline({ id, notes: 'ثانية' });
    await flushOfflineOutbox();
    expect(await readStored()).toMatchObject([{ notes: 'ثانية' }]);
  });

  test('two desktops that work on copies of the same files send it at one moment', async () => {
    const operation: DocumentOperation = {
      id: 'copied',
      databaseName: company.databaseName,
      documentType: 'journal-entry',
      kind: 'save',
      localId: 'offline:copied',
      isNew: true,
      payload: { ...entryForm({ description: 'منسوخ' }) },
      queuedAtRevision: 0,
    };
    const answers = await Promise.all([0, 1].map(() => executeOfflineDocumentSave(operation)));
    const stored = await company.query("SELECT id FROM journal_entries WHERE description = N'منسوخ'");
    expect(stored).toHaveLength(1);
    const ids = answers.map((answer) => String(getMutationResultResponse(answer).id));
    expect(ids).toEqual([stored[0]!.id, stored[0]!.id].map(String));
  });
});

test('what the server refuses stays, holds back its own document alone, and can be taken back', async () => {
  const tooMuch = saveOffline({ rows: [line('شاي', 5000, 1)] });
  const refused = readOfflineOutbox().operations[0]!.id;
  saveOffline({ notes: 'بعدها' });
  await flushOfflineOutbox();
  saveOffline({ id: tooMuch.id, notes: 'مصححة' });
  await flushOfflineOutbox();
  expect(await readStored()).toMatchObject([{ notes: 'بعدها' }]);
  expect(readOfflineOutbox().operations).toMatchObject([{ status: 'failed' }, { status: 'pending' }]);
  expect(getOfflineSyncStatus()).toMatchObject({ state: 'attention', failedCount: 1, pendingCount: 1 });

  expect(cancelOfflineSyncOperation(refused)).toMatchObject({ ok: true });
  await flushOfflineOutbox();
  expect(await readStored()).toMatchObject([{ notes: 'بعدها' }, { notes: 'مصححة' }]);
});

describe('two desktops change one invoice without the server', () => {
  /** The other one is back first. */
  async function sendFromBoth(here: (id: string) => void, there: (id: string) => void) {
    const id = String((await saveInvoiceOf('sales-invoice', { notes: 'قديمة' })).id);
    here(id);
    const queuedHere = readOfflineOutbox();
    writeOfflineOutbox(getEmptyOfflineOutbox());
    there(id);
    await flushOfflineOutbox();
    writeOfflineOutbox(queuedHere);
    await flushOfflineOutbox();
  }
  const change = (notes: string) => (id: string) => void saveOffline({ id, notes });
  const remove = (id: string) => void queueOfflineDocumentDelete('sales-invoice', id);

  test('the later one is not stored unasked, and nothing that was typed is lost', async () => {
    await sendFromBoth(change('من هنا'), change('من هناك'));
    expect(await readStored()).toMatchObject([{ notes: 'من هناك' }]);
    expect(readOfflineOutbox().operations).toMatchObject([
      {
        status: 'conflict',
        payload: { notes: 'من هنا' },
        conflict: { expectedRevision: 1, currentRevision: 2 },
      },
    ]);
    retryOfflineSyncOperations();
    await flushOfflineOutbox();
    expect(await readStored()).toMatchObject([{ notes: 'من هنا' }]);
  });

  test('a change of what is deleted waits for the user; a second delete has nothing to do', async () => {
    await sendFromBoth(change('من هنا'), remove);
    expect(readOfflineOutbox().operations).toMatchObject([
      { status: 'conflict', conflict: { remoteDeleted: true } },
    ]);
    writeOfflineOutbox(getEmptyOfflineOutbox());
    await sendFromBoth(remove, remove);
    expect(readOfflineOutbox().operations).toEqual([]);
    expect(await readStored()).toEqual([]);
  });
});

test('records of every kind are sent in their order, name each other, and are there once', async () => {
  registerDocumentServices(services);
  const queue = (kind: DocumentKind, form: object) => {
    const { responseKey } = getOfflineDocumentDescriptor(kind);
    return (queueOfflineDocumentSave(kind, form)[responseKey] as { id: string }).id;
  };
  const count = async () => {
    const tables = DOCUMENT_TYPES.map((kind) => `(SELECT COUNT(*) FROM ${documentTable(kind)}) AS [${kind}]`);
    return (await company.query(`SELECT ${tables.join(', ')}`))[0]!;
  };
  const before = await count();

  const account = queue('account-card', {
    accountNumber: '121901',
    accountName: 'ليلى',
    partyType: 'customer',
  });
  queue('party-card', { accountId: account, phone: '0999' });
  queue('warehouse-card', { warehouseNumber: '3', warehouseName: 'الميناء' });
  queue('material-group', { groupNumber: '77', groupName: 'حلويات' });
  const material = queue('material-card', {
    materialNumber: 'M77',
    materialName: 'كعك',
    groupName: 'حلويات',
    unitName: 'قطعة',
  });
  queue('currency', { currencyName: 'GBP', rate: '0.8' });
  queue('currency-bulletin', {
    rateDate: '2026-05-01',
    rows: [{ currencyName: 'EUR', equivalentRate: '0.8', exchangeRate: '1.25' }],
  });
  queue('company-setting', { settingKey: 'ملاحظة', settingValue: { text: 'نعم' } });
  queue('beginning-inventory', openingForm());
  const cakes = (quantity: number, form: InvoiceOfTest) =>
    invoiceForm({ rows: [line('كعك', quantity, 2)], ...form });
  const bought = { supplier: 'شركة الغذاء' };
  const sold = { supplier: 'ليلى' };
  const purchase = queue('purchase-invoice', cakes(50, bought));
  const sale = queue('sales-invoice', cakes(2, sold));
  queue('return-purchase-invoice', cakes(1, { ...bought, sourceInvoiceId: purchase }));
  queue('return-sales-invoice', cakes(1, { ...sold, sourceInvoiceId: sale }));
  queue('transfer-operation', transferForm());
  queue('manufacturing-operation', {
    operationDate: '2026-05-14',
    outputWarehouseName: 'الرئيسي',
    inputWarehouseName: 'المعرض',
    consumedItems: [worked('شاي', 2)],
    producedItems: [worked('كعك', 1)],
  });
  const bomId = queue('manufacturing-bom', {
    bomNumber: 'B-1',
    bomName: 'كعك بالشاي',
    outputs: [{ materialId: material, quantity: 1 }],
    lines: [{ itemName: 'شاي', unitName: 'قطعة', plannedQuantity: 1 }],
  });
  queue('manufacturing-order', { bomId, plannedQuantity: 5 });
  queue('journal-entry', entryForm());
  queue('opening-entry', entryForm());

  const queued = readOfflineOutbox();
  await flushOfflineOutbox();
  expect(
    readOfflineOutbox().operations.map(({ documentType, lastError }) => [documentType, lastError]),
  ).toEqual([]);
  const after = await count();
  // Some make more than themselves: an operation its entry with the accounts for it, a currency the rate of its day.
  const more: Partial<Record<DocumentKind, number>> = {
    'journal-entry': 2,
    'account-card': 3,
    'currency-bulletin': 2,
  };
  for (const kind of DOCUMENT_TYPES) {
    expect([kind, Number(after[kind]) - Number(before[kind])]).toEqual([kind, more[kind] ?? 1]);
  }
  expect(await company.query("SELECT phone FROM party_details WHERE phone = '0999'")).toHaveLength(1);

  writeOfflineOutbox(queued);
  await flushOfflineOutbox();
  expect(await count()).toEqual(after);
});
