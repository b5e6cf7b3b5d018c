/*
 * Runs the outbox against a test company, with a mock in place of the service that saves warehouse
 * cards. Each test starts with two queued cards and calls the flush itself, then reads the
 * statuses left in the outbox and the sync state shown to the user. Session, settings, save slots
 * and outbox are shared by the whole module, so whatever a test changes has to be put back before
 * the next one.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import { readOfflineOutbox, writeOfflineOutbox } from '../../local/outbox.ts';
import { getEmptyOfflineOutbox } from '../../local/outbox-records.ts';
import { syncSettings } from '../../local/sync-settings.ts';
import { stopAccountingDocumentChangeListener } from '../change-listener.ts';
import { replaceDocumentService } from '../saving/document-services.ts';
import { saveSlots } from '../saving/slots.ts';
import { session } from '../session.ts';
import { flushOfflineOutbox, scheduleOfflineSync } from './flush.ts';
import { queueOfflineDocumentSave } from './optimistic-documents.ts';
import { getOfflineSyncStatus } from './sync-status.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany();
});
afterAll(async () => {
  stopAccountingDocumentChangeListener();
  await company.close();
});

/**
 * Answers like a server that stored the card under id 5. A test overrides single calls with the
 * Once variants, after which this answer holds again.
 */
const save = vi.fn((record: { warehouseName?: string }) => Promise.resolve({ id: 5, ...record }));
beforeEach(() => {
  save.mockClear();
  replaceDocumentService('warehouse-card', { save });
  queueOfflineDocumentSave('warehouse-card', { warehouseNumber: '1', warehouseName: 'الرئيسي' });
  queueOfflineDocumentSave('warehouse-card', { warehouseNumber: '2', warehouseName: 'المعرض' });
  // Switched on only after both cards are queued. Queuing ends in scheduleOfflineSync, which would
  // otherwise start a timer whose run could send the cards before the test does.
  Object.assign(syncSettings, { CLOUD_SYNC_ENABLED: true, SQL_SERVER_DIRECT_WRITES: false });
});
afterEach(() => {
  vi.useRealTimers();
  Object.assign(syncSettings, { CLOUD_SYNC_ENABLED: false, SQL_SERVER_DIRECT_WRITES: true });
  session.localReadOnlyMode = false;
  saveSlots.confirmSignIn = () => Promise.resolve();
  writeOfflineOutbox(getEmptyOfflineOutbox());
});

/**
 * A card that was sent leaves the outbox, so an empty list means that all arrived.
 */
const waiting = () => readOfflineOutbox().operations.map(({ status }) => status);

test('while saves go straight to the server nothing is sent, and no timer runs', async () => {
  Object.assign(syncSettings, { CLOUD_SYNC_ENABLED: false, SQL_SERVER_DIRECT_WRITES: true });
  vi.useFakeTimers();
  scheduleOfflineSync();
  expect(vi.getTimerCount()).toBe(0);
  await flushOfflineOutbox();
  expect(save).not.toHaveBeenCalled();
  expect(waiting()).toEqual(['pending', 'pending']);
});

test('a lost connection ends the run, and all is tried again later', async () => {
  // The code, not the message, marks this as a lost connection. The run stops at the first card,
  // hence one call for two waiting cards, and neither counts as refused.
  save.mockRejectedValueOnce(Object.assign(new Error('lost'), { code: 'etimedout' }));
  await flushOfflineOutbox();
  expect(save).toHaveBeenCalledOnce();
  expect(waiting()).toEqual(['pending', 'pending']);
  expect(getOfflineSyncStatus()).toMatchObject({ state: 'offline', pendingCount: 2 });
  await flushOfflineOutbox();
  expect(waiting()).toEqual([]);
  expect(getOfflineSyncStatus()).toMatchObject({
    state: 'synced',
    lastSyncedAt: expect.stringMatching(/Z$/) as string,
  });
});

test('a refusal that speaks of a connector is no lost connection: the others go on', async () => {
  // The text contains "connect", so a search for that word alone would end the run here. The first
  // card stays as failed, and the second, being another document, is sent.
  save.mockRejectedValueOnce(new Error('Select material from the material card: USB connector'));
  await flushOfflineOutbox();
  expect(waiting()).toEqual(['failed']);
  expect(getOfflineSyncStatus()).toMatchObject({
    state: 'attention',
    lastError: expect.stringMatching('USB') as string,
  });
});

test('another company may be opened meanwhile: nothing of this one is lost or refused', async () => {
  const { activeDatabase } = session;
  // The company changes while the save is under way, so the error comes from the switch and says
  // nothing about the card.
  save.mockImplementationOnce(() => {
    session.activeDatabase = { ...activeDatabase!, database: 'MorDb901' };
    return Promise.reject(new Error('No open database'));
  });
  await flushOfflineOutbox();
  // Put back before the outbox is read, and because the later tests need this company open.
  session.activeDatabase = activeDatabase;
  expect(waiting()).toEqual(['pending', 'pending']);
});

test('after a sign-in without the server the user is checked before anything of his is sent', async () => {
  session.localReadOnlyMode = true;
  // The server itself can be reached here. Only the check of the user fails, and that must be
  // enough to keep the run from reaching the queue.
  saveSlots.confirmSignIn = () => Promise.reject(new Error('disabled'));
  await flushOfflineOutbox();
  expect(save).not.toHaveBeenCalled();
  expect(getOfflineSyncStatus()).toMatchObject({ state: 'offline', localMode: true });
  saveSlots.confirmSignIn = () => Promise.resolve();
  await flushOfflineOutbox();
  expect(session.localReadOnlyMode).toBe(false);
  expect(waiting()).toEqual([]);
});
