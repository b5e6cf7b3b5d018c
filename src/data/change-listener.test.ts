import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openTestCompany, type TestCompany } from '../../tests/company.ts';
import { getLocalDocumentRows } from '../local/document-copies.ts';
import { getAccountingChangeCursor, getStoredRemoteRevision } from '../local/revisions.ts';
import {
  scheduleAccountingDocumentChangeListener,
  startAccountingDocumentChangeListener,
  stopAccountingDocumentChangeListener,
} from './change-listener.ts';
import { withCompanyClient } from './clients.ts';
import { tableExists } from './server/probes.ts';
import { session } from './session.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany();
  await company.query('CREATE TABLE IF NOT EXISTS currencies (id BIGSERIAL PRIMARY KEY)');
});
afterAll(() => company.close());
beforeEach(() => void (company.events.length = 0));

const pass = () => startAccountingDocumentChangeListener(company.databaseName);

const log = (rows: [type: string, id: string, revision: number, action: string][]) =>
  company.query(
    `INSERT INTO morvane_change_log (document_type, document_id, revision, action) VALUES ${rows
      .map(([type, id, revision, action]) => `('${type}', '${id}', ${revision}, '${action}')`)
      .join(', ')}`,
  );

test('a pass prepares what it follows, and an empty log says nothing', async () => {
  await pass();
  expect(await company.query("SELECT COL_LENGTH(N'dbo.currencies', N'revision') AS length")).toEqual([
    { length: 8 },
  ]);
  expect(company.events).toEqual([]);
});

test('rows are applied in pages, in order, and only once', async () => {
  await log([
    ['sales-return', '7', 3, 'update'],
    ['currency', '9', 2, 'DELETE'],
    ['kind of another program', '1', 1, 'delete'],
  ]);
  await log(Array.from({ length: 997 }, (_, index) => ['currency', String(index + 100), 1, 'update']));
  await pass();
  expect(company.events).toHaveLength(1000);
  expect(company.events[0]?.payload).toMatchObject({
    documentType: 'sales-return',
    database: company.databaseName,
    documentId: '7',
    revision: 3,
    changeId: 1,
  });
  expect(getStoredRemoteRevision(company.databaseName, 'return-sales-invoice', 7)).toBe(3);
  expect(getLocalDocumentRows(company.databaseName)).toMatchObject([
    { storageKey: '9', deleted: true, baseRevision: 2 },
  ]);
  expect(getAccountingChangeCursor(company.databaseName)).toBe(1000);
  await pass();
  expect(company.events).toHaveLength(1000);
});

test('windows that have read nothing read again as soon as the server is back', async () => {
  const missing = 'MorDb902';
  const { activeDatabase } = session;
  session.activeDatabase = { ...activeDatabase!, database: missing };
  await expect(startAccountingDocumentChangeListener(missing)).rejects.toMatchObject({
    name: 'ConnectionError',
  });
  session.activeDatabase = activeDatabase;
  expect(company.events).toEqual([]);
  await pass();
  const told = company.events.map(({ payload }) => (payload as { documentType: string }).documentType);
  expect(told).toEqual(expect.arrayContaining(['journal-entry', 'account-card', 'accounting-engine']));
  company.events.length = 0;
  await pass();
  expect(company.events).toEqual([]);
  stopAccountingDocumentChangeListener();
});

test('a pass for a company that is no longer open does nothing', async () => {
  const { activeDatabase } = session;
  const warn = vi.spyOn(console, 'warn');
  await log([['currency', '1', 1, 'update']]);
  scheduleAccountingDocumentChangeListener(company.databaseName);
  session.activeDatabase = null;
  await new Promise((resolve) => setTimeout(resolve, 30));
  expect(company.events).toEqual([]);
  session.activeDatabase = activeDatabase;

  scheduleAccountingDocumentChangeListener(company.databaseName);
  await expect.poll(() => company.events).toHaveLength(1);
  stopAccountingDocumentChangeListener();
  expect(warn).not.toHaveBeenCalled();
});

test('the company that is open now is followed, whatever the pass of the former one does', async () => {
  const { activeDatabase } = session;
  const next = await company.server.newDatabase('MorDb900');
  const formerPass = pass();
  session.activeDatabase = { ...activeDatabase!, database: next };
  scheduleAccountingDocumentChangeListener(next, 50);
  await formerPass;
  const hasLog = () => withCompanyClient(next, (client) => tableExists(client, 'morvane_change_log'));
  await expect.poll(hasLog).toBe(true);
  stopAccountingDocumentChangeListener();
  session.activeDatabase = activeDatabase;
});
