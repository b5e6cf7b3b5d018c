import { join } from 'node:path';
import type sql from 'mssql';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { registerCountingTransfer } from '../../../tests/counting-desktop.ts';
import { startSecondDesktop } from '../../../tests/second-desktop.ts';
import type { DocumentKind } from '../../shared/documents/document-kinds.ts';
import { withCompanyTransaction } from '../clients.ts';
import { loadDriver } from '../server/driver.ts';
import { session } from '../session.ts';
import { replaceDocumentService, type DocumentRecord } from './document-services.ts';
import { getMutationContext } from './mutation-context.ts';
import * as savePath from './save-path.ts';
import { saveSlots, type StockChecks } from './slots.ts';
import { checkStockOnce, recordStockMutationMaterials } from './stock-safety.ts';

// The road is the same for all kinds, also for those that no window saves yet.
type AnyRecord = (kind: DocumentKind, record: unknown, more?: object) => Promise<DocumentRecord>;
const saveSqlServerDocument = savePath.saveSqlServerDocument as unknown as AnyRecord;
const deleteSqlServerDocument = savePath.deleteSqlServerDocument as unknown as AnyRecord;

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany();
  await company.query(
    'CREATE TABLE IF NOT EXISTS transfer_operations (id BIGSERIAL PRIMARY KEY, amount INTEGER NOT NULL, updated_at TIMESTAMPTZ)',
  );
});
afterAll(() => company.close());
beforeEach(async () => {
  company.events.length = 0;
  await company.query('DELETE FROM transfer_operations');
});
afterEach(() => {
  saveSlots.stock = null;
  saveSlots.refreshEngine = () => undefined;
  vi.restoreAllMocks();
});

const readReceipts = () =>
  company.query(
    'SELECT document_type, document_key, remote_id, revision, user_name FROM morvane_sync_mutations ORDER BY committed_at DESC',
  );

describe('one save', () => {
  const cases: {
    name: string;
    kind: DocumentKind;
    record: DocumentRecord;
    answer: object;
    reachesService: DocumentRecord;
    result: DocumentRecord;
    notice: object;
  }[] = [
    {
      name: 'a new document gets its number from the service, and the answer twice',
      kind: 'return-sales-invoice',
      record: { id: '', invoiceNumber: 'typed', total: 5 },
      reachesService: { total: 5 },
      answer: { id: 7, invoiceNumber: 'SI-1' },
      result: {
        id: 7,
        invoiceNumber: 'SI-1',
        invoice: { id: 7, invoiceNumber: 'SI-1', revision: 1 },
        revision: 1,
      },
      notice: { documentType: 'sales-return', documentId: 7, action: 'create', revision: 1 },
    },
    {
      name: 'a new card keeps the number that was typed',
      kind: 'account-card',
      record: { accountNumber: '121' },
      reachesService: { accountNumber: '121' },
      answer: { id: 3, accountNumber: '121' },
      result: { account: { id: 3, accountNumber: '121', revision: 1 } },
      notice: { documentType: 'account-card', documentId: 3, action: 'create', revision: 1 },
    },
    {
      name: 'a new production model keeps its number too: nobody else gives it one',
      kind: 'manufacturing-bom',
      record: { bomNumber: 'M-1' },
      reachesService: { bomNumber: 'M-1' },
      answer: { id: 5, bomNumber: 'M-1' },
      result: { bom: { id: 5, bomNumber: 'M-1', revision: 1 } },
      notice: { documentType: 'manufacturing-bom', documentId: 5, action: 'create', revision: 1 },
    },
    {
      name: 'an existing voucher keeps id, number and type',
      kind: 'journal-entry',
      record: { id: 4, entryNumber: '9', voucherType: 'transfer' },
      reachesService: { id: 4, entryNumber: '9', voucherType: 'journal' },
      answer: { id: 4 },
      result: { id: 4, revision: 1, entry: { id: 4, revision: 1 } },
      notice: { documentType: 'journal-entry', documentId: 4, action: 'update', revision: 1 },
    },
    {
      name: 'a party is known by its account',
      kind: 'party-card',
      record: { accountId: 12 },
      reachesService: { accountId: 12 },
      answer: { id: 12, phone: '1' },
      result: { party: { id: 12, phone: '1', revision: 1 } },
      notice: { documentType: 'party-card', documentId: 12, action: 'update', revision: 1 },
    },
    {
      name: 'a bulletin without rows of its own answers the sent ones, numbered',
      kind: 'currency-bulletin',
      record: { rateDate: '2026-01-02', rows: [{ rate: 1 }, { id: 0, rate: 2 }] },
      reachesService: { rateDate: '2026-01-02', rows: expect.any(Array) as unknown },
      answer: {},
      result: {
        bulletin: {
          id: '2026-01-02',
          rateDate: '2026-01-02',
          rows: [expect.objectContaining({ id: 1 }), expect.objectContaining({ id: 0 })],
          savedCount: 2,
          revision: 1,
        },
      },
      notice: { documentType: 'currency-bulletin', documentId: '2026-01-02', action: 'create', revision: 1 },
    },
  ];
  test.each(cases)('$name', async ({ kind, record, answer, reachesService, result, notice }) => {
    const save = vi.fn((_record: DocumentRecord) => Promise.resolve(answer));
    const refresh = vi.fn();
    replaceDocumentService(kind, { save });
    saveSlots.refreshEngine = refresh;
    expect(await saveSqlServerDocument(kind, record)).toEqual({ ...result, queued: false, offline: false });
    expect(save.mock.calls[0]?.[0]).toEqual(reachesService);
    expect(company.events).toEqual([
      { name: 'onAccountingDocumentsChanged', payload: { ...notice, database: company.databaseName } },
    ]);
    expect(refresh).toHaveBeenCalledWith(kind);
  });

  test('a receipt names the record, the user and the new id', async () => {
    replaceDocumentService('account-card', { save: () => Promise.resolve({ id: 31 }) });
    await saveSqlServerDocument('account-card', {});
    await expect
      .poll(async () => (await readReceipts())[0])
      .toEqual({
        document_type: 'account-card',
        document_key: expect.stringMatching(/^direct:[0-9a-f-]{36}$/),
        remote_id: '31',
        revision: '1',
        user_name: 'admin',
      });
  });

  test('a document that was saved is answered as saved, even without its receipt', async () => {
    const error = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    replaceDocumentService('account-card', {
      save: async () => {
        await company.query('DROP TABLE morvane_sync_mutations');
        return { id: 5 };
      },
    });
    expect(await saveSqlServerDocument('account-card', {})).toMatchObject({
      account: { id: 5, revision: 1 },
    });
    expect(company.events).toHaveLength(1);
    await expect.poll(() => error).toHaveBeenCalledOnce();
    await company.query(`CREATE TABLE morvane_sync_mutations (operation_id NVARCHAR(255) PRIMARY KEY,
      document_type NVARCHAR(255) NOT NULL, document_key NVARCHAR(255) NOT NULL, remote_id NVARCHAR(255) NULL,
      revision BIGINT NOT NULL DEFAULT 1, response_json NVARCHAR(MAX) NOT NULL, user_name NVARCHAR(255) NULL,
      device_id NVARCHAR(255) NULL, committed_at DATETIMEOFFSET NOT NULL DEFAULT SYSUTCDATETIME())`);
  });

  test('the first save of a kind may make its table, which then counts revisions', async () => {
    replaceDocumentService('warehouse-card', {
      save: async () => {
        await company.query('CREATE TABLE IF NOT EXISTS warehouses (id BIGSERIAL PRIMARY KEY)');
        return { id: 1 };
      },
    });
    await saveSqlServerDocument('warehouse-card', {});
    expect(await company.query("SELECT COL_LENGTH(N'dbo.warehouses', N'revision') AS length")).toEqual([
      { length: 8 },
    ]);
  });

  test('nothing is sent without an open company, or for a kind without a service', async () => {
    await expect(saveSqlServerDocument('opening-entry', {})).rejects.toThrow('Unsupported offline document');
    const { activeDatabase } = session;
    session.activeDatabase = null;
    await expect(saveSqlServerDocument('account-card', {})).rejects.toThrow('No open database');
    await expect(deleteSqlServerDocument('account-card', 1)).rejects.toThrow('No open database');
    session.activeDatabase = activeDatabase;
    expect(company.events).toEqual([]);
  });
});

test('a delete names its voucher type, and one without a target deletes nothing', async () => {
  const remove = vi.fn(() => Promise.resolve({ entryNumber: '9' }));
  replaceDocumentService('journal-entry', { save: () => Promise.resolve({}), delete: remove });
  expect(await deleteSqlServerDocument('journal-entry', 4, { voucherType: 'payment' })).toEqual({
    entryNumber: '9',
    revision: 1,
    entry: { entryNumber: '9', revision: 1 },
    queued: false,
    offline: false,
  });
  expect(remove).toHaveBeenCalledWith(4, 'payment');
  await deleteSqlServerDocument('journal-entry', '');
  expect(remove).toHaveBeenCalledOnce();
  await expect(deleteSqlServerDocument('currency', 1)).rejects.toThrow('Unsupported offline document');
});

describe('the connection is lost before the server has answered the COMMIT', () => {
  const loseNextAnswer = async (arrives: boolean) => {
    const { Transaction } = await loadDriver();
    const commit: () => Promise<void> = Transaction.prototype.commit;
    vi.spyOn(Transaction.prototype, 'commit').mockImplementationOnce(async function (this: sql.Transaction) {
      await (arrives ? commit.call(this) : this.rollback());
      throw Object.assign(new Error('read ECONNRESET'), { code: 'ECONNRESET' });
    });
  };
  const write = (statement: string, values: unknown[]) =>
    withCompanyTransaction(company.databaseName, async (client) => {
      const { rows } = await client.query(statement, values);
      return { id: Number(rows[0]?.id) };
    });
  const stored = () => company.query('SELECT amount FROM transfer_operations ORDER BY id');
  const lost = { code: 'ECONNRESET', message: 'read ECONNRESET' };

  beforeEach(() =>
    replaceDocumentService('transfer-operation', {
      save: ({ id, amount }: DocumentRecord) =>
        id
          ? write(
              'UPDATE transfer_operations SET amount = $1, updated_at = NOW() WHERE id = $2 RETURNING id',
              [amount, id],
            )
          : write('INSERT INTO transfer_operations (amount, updated_at) VALUES ($1, NOW()) RETURNING id', [
              amount,
            ]),
      delete: (id) => write('DELETE FROM transfer_operations WHERE id = $1', [id]),
    }),
  );

  test.each([
    { name: 'what has reached it is saved, and nobody saves it twice', arrives: true },
    { name: 'what has not reached it is told as not saved', arrives: false },
  ])('$name', async ({ arrives }) => {
    const attempt = async (work: () => Promise<DocumentRecord>) => {
      await loseNextAnswer(arrives);
      if (arrives) return work();
      await expect(work()).rejects.toMatchObject(lost);
      return work();
    };
    const { id, updatedAt } = await attempt(() => saveSqlServerDocument('transfer-operation', { amount: 1 }));
    expect(await stored()).toEqual([{ amount: 1 }]);
    const changed = await attempt(() =>
      saveSqlServerDocument('transfer-operation', { id, updatedAt, amount: 2 }),
    );
    expect(await stored()).toEqual([{ amount: 2 }]);
    await attempt(() =>
      deleteSqlServerDocument('transfer-operation', id as number, { updatedAt: changed.updatedAt }),
    );
    expect(await stored()).toEqual([]);
  });
});

describe('stock documents', () => {
  const saveTransfer = () => saveSqlServerDocument('transfer-operation', {});
  const checkStockBy = (check: StockChecks['check']) => {
    const nothing = () => Promise.resolve();
    saveSlots.stock = { begin: nothing, end: nothing, check };
  };
  const countTransfers = () =>
    company.query('SELECT COUNT(*)::int AS count, MAX(amount) AS amount FROM transfer_operations');

  test('the check runs once, before COMMIT, on the materials of the attempt', async () => {
    const seen: unknown[] = [];
    checkStockBy((_client, context) => {
      seen.push(context.affectedMaterialIds);
      return Promise.resolve('checked');
    });
    replaceDocumentService('transfer-operation', {
      save: () =>
        withCompanyTransaction(company.databaseName, async (client) => {
          recordStockMutationMaterials([
            { materialId: 7 },
            { material_id: '8' },
            { materialId: 7 },
            { materialId: 'x' },
          ]);
          return { id: 0, result: await checkStockOnce(client) };
        }),
    });
    expect(await saveTransfer()).toMatchObject({ result: 'checked' });
    expect(seen).toEqual([[7, 8]]);
    expect(getMutationContext()).toBeUndefined();
  });

  test('a refused check leaves nothing behind', async () => {
    checkStockBy(() => Promise.reject(new Error('سالب')));
    registerCountingTransfer();
    await expect(saveTransfer()).rejects.toThrow('سالب');
    expect(await countTransfers()).toEqual([{ count: 0, amount: null }]);
    expect(company.events).toEqual([]);
  });

  test('after a deadlock the whole save runs again, and counts once', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    const before = (await readReceipts()).length;
    const attempts: unknown[] = [];
    registerCountingTransfer(() => {
      attempts.push(getMutationContext()?.affectedMaterialIds);
      recordStockMutationMaterials([{ materialId: 1 }]);
      if (attempts.length < 3) return Promise.reject(Object.assign(new Error('victim'), { number: 1205 }));
      return Promise.resolve();
    });
    await saveTransfer();
    expect(attempts).toEqual([[], [], []]);
    expect(await countTransfers()).toEqual([{ count: 1, amount: 1 }]);
    await expect.poll(async () => (await readReceipts()).length).toBe(before + 1);
    expect(company.events).toHaveLength(1);
  });

  test('a save that runs again never lands in a company that was opened meanwhile', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    const { activeDatabase } = session;
    const save = vi.fn(() => {
      session.activeDatabase = { ...activeDatabase!, database: 'MorDb901' };
      return Promise.reject(Object.assign(new Error('victim'), { number: 1205 }));
    });
    replaceDocumentService('transfer-operation', { save });
    await expect(saveTransfer()).rejects.toThrow('تغيّر ملف الشركة');
    expect(save).toHaveBeenCalledOnce();
    session.activeDatabase = activeDatabase;
  });

  test('two desktops never pass each other, and one that is killed leaves no trace', async () => {
    const other = await startSecondDesktop(
      company,
      join(import.meta.dirname, '../../../tests/counting-desktop.ts'),
    );
    registerCountingTransfer();
    const others = other.ask({ saves: 10 });
    await Promise.all(Array.from({ length: 10 }, saveTransfer));
    expect(await others).toBe('done');
    expect(await countTransfers()).toEqual([{ count: 20, amount: 20 }]);

    expect(await other.ask({})).toBe('half-way');
    const waiting = saveTransfer();
    await other.kill();
    expect(await waiting).toMatchObject({ amount: 21 });
    expect(await countTransfers()).toEqual([{ count: 21, amount: 21 }]);
  });
});
