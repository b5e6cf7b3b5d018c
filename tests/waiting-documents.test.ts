/** What an older release has left on this desktop: people see it, and take it back. The books know nothing of it. */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { JournalEntry } from '../src/contract/journal-records.ts';
import type { OfflineOutboxOperation } from '../src/local/outbox-records.ts';
import type { TestProgram } from './program.ts';
import { startWithCards } from './typing.ts';

let program: TestProgram;
beforeEach(async () => {
  program = await startWithCards([]);
  // The company is open; the list that the program begins with still stands before it.
  await (await program.window('open-database')).getByRole('button', { name: 'إلغاء' }).click();
}, 90_000);
afterEach(() => program.close());

/** Plain JSON, as it stood there before it was protected. */
function leave(operation: Partial<OfflineOutboxOperation>): void {
  const name = readdirSync(program.userData).find((file) =>
    /^morvane-local-primary-\w+\.sqlite$/.test(file),
  )!;
  const store = new Database(join(program.userData, name));
  store
    .prepare(
      `INSERT INTO local_sync_operations
       (id, database_name, document_type, local_id, status, created_at, operation_json) VALUES (?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      ...[operation.id, operation.databaseName, operation.documentType, operation.localId],
      ...[operation.status, operation.createdAt, JSON.stringify(operation)],
    );
  store.close();
}

test('the main window tells of them, their window lists them, and a cancelled one is gone', async () => {
  const { database } = (await program.ask('getActiveDatabase')) as { database: string };
  const invoice = {
    ...{ invoiceNumber: 'SI-0731', supplier: 'شركة الشرق الأوسط لاستيراد المواد الغذائية' },
    ...{ invoiceDate: '2024-03-02', rows: [{ quantity: 2, price: 50 }] },
  };
  const operation = {
    ...({ databaseName: database, documentType: 'sales-invoice', kind: 'save', isNew: true } as const),
    ...{ payload: invoice, record: invoice, createdAt: '2024-03-02T09:00:00.000Z' },
  };
  leave({ ...operation, id: 'a', localId: 'offline:a', status: 'failed', lastError: 'المادة غير متوفرة' });
  leave({ ...operation, id: 'b', localId: 'offline:b', status: 'pending' });
  await program.ask('retryOfflineSyncOperation', 'unknown');

  const main = await program.window('main');
  await main.getByRole('button', { name: 'عمليات المزامنة: 2' }).click();
  const queue = await program.window('offline-sync-queue');
  const rows = queue.getByRole('row', { name: 'SI-0731' });
  await expect.poll(() => rows.count()).toBe(2);
  if (process.env.SHOTS) await program.surface.screenshot({ path: `${process.env.SHOTS}/program-queue.png` });
  const { entries } = (await program.ask('getJournalEntries')) as { entries: JournalEntry[] };
  expect(entries).toEqual([]);

  for (const count of [1, 0]) {
    await rows.first().click({ button: 'right' });
    await queue.getByRole('menuitem', { name: 'إلغاء الحركة' }).click();
    await queue.getByRole('alertdialog').getByRole('button', { name: 'إلغاء الحركة' }).click();
    await expect.poll(() => rows.count()).toBe(count);
  }
  await queue.getByText('كل الحركات متزامنة').waitFor();
  await expect.poll(() => main.getByRole('button', { name: 'عمليات المزامنة' }).count()).toBe(0);
});
