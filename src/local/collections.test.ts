/*
 * Checks how lists from the server and the copies on this desktop are brought together, in both
 * directions: laid over each other for showing, and taken into the local store. Each test gets a
 * temporary local store of its own and turns direct writes off, because with them on the merge
 * hands back the server's list as it is. Copies are made through the same functions that the
 * outbox uses, and the results are read back from the merged list or from the stored rows.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { absorbCloudCollectionIntoLocalPrimary, mergeLocalPrimaryCollection } from './collections.ts';
import { getLocalDocumentRows, persistLocalDocumentOperation, writeDeletionMark } from './document-copies.ts';
import { buildLocalFirstCollectionResult, shouldAcceptCloudRecord } from './local-first-collection.ts';
import type { OfflineOutboxOperation } from './outbox-records.ts';
import { recordRemoteRevision } from './revisions.ts';
import { syncSettings } from './sync-settings.ts';
import { useTemporaryLocalPlace } from './testing.ts';

const DATABASE = 'MorDb001';
let place: ReturnType<typeof useTemporaryLocalPlace>;
beforeEach(() => {
  place = useTemporaryLocalPlace();
  syncSettings.SQL_SERVER_DIRECT_WRITES = false;
});
// The setting is shared by the whole module, so it is put back for whatever runs next.
afterEach(() => {
  syncSettings.SQL_SERVER_DIRECT_WRITES = true;
  place.remove();
});

// Loading shows just while the server's list is missing and nothing local can be shown: one local
// entry is enough to end it.
test.each([
  { name: 'nothing yet', loaded: false, cached: [], local: [], count: 0, loading: true },
  { name: 'only what was saved here', loaded: false, cached: [], local: ['a'], count: 1, loading: false },
  { name: 'both', loaded: true, cached: ['s'], local: ['a'], count: 2, loading: false },
  { name: 'an empty company', loaded: true, cached: [], local: [], count: 0, loading: false },
])('a list that holds $name', ({ loaded, cached, local, count, loading }) => {
  const merge = (entries: string[]) => [...entries, ...local];
  const entries = [...cached, ...local];
  expect(buildLocalFirstCollectionResult({ loaded, entries: cached }, merge)).toEqual({
    count,
    entries,
    loading,
  });
});

// Copies come with column names or with field names, and both spellings have to be understood. The
// third case shows that the base revision decides: a notice has already raised the remote revision
// to 5, yet the copy still holds the content of 4.
test.each([
  ['none', null, 0, true],
  ['as new', { sync_state: 'synced', base_revision: 4, remote_revision: 4 }, 4, false],
  ['older, as a notice said already', { syncState: 'synced', baseRevision: 4, remoteRevision: 5 }, 5, true],
  ['changed here', { sync_state: 'pending', base_revision: 4 }, 9, false],
  ['in conflict', { sync_state: 'conflict', base_revision: 4 }, 9, false],
  ['deleted', { sync_state: 'synced', deleted: 1, base_revision: 4 }, 9, false],
])('the server replaces a copy: %s', (_name, copy, revision, accepted) => {
  expect(shouldAcceptCloudRecord(copy, revision)).toBe(accepted);
});

/**
 * The date follows from the length of the id: 7 gets the 1st and offline:1, nine characters long,
 * the 9th. That settles the order in which the copies are listed.
 */
const queued = (localId: string, record: object): OfflineOutboxOperation => ({
  id: `op-${localId}`,
  databaseName: DATABASE,
  documentType: 'journal-entry',
  kind: 'save',
  localId,
  record: { id: localId, ...record },
  status: 'pending',
  createdAt: `2026-01-0${localId.length}`,
});

describe('the list to show', () => {
  // One record for each fate: 7 is changed here, 8 is deleted, and 9 has no copy.
  const server = [{ id: 7, text: 'server' }, { id: 8 }, { id: 9 }];
  const merge = (belongs?: (record: object) => boolean) =>
    mergeLocalPrimaryCollection<object>(DATABASE, 'journal-entry', server, belongs);

  beforeEach(() => {
    persistLocalDocumentOperation(queued('7', { text: 'local' }));
    persistLocalDocumentOperation(queued('offline:1', { voucherType: 'payment' }));
    writeDeletionMark(DATABASE, 'journal-entry', 8, 2);
  });

  // The id 7 turns into text because the copy replaces the server's record as a whole. With no
  // revision known anywhere, the merge falls back to 1.
  test('has what was changed here in its place, new entries at the end, and nothing that was deleted', () => {
    expect(merge()).toEqual([
      { id: '7', text: 'local', syncState: 'pending', revision: 1 },
      { id: 9 },
      { id: 'offline:1', voucherType: 'payment', syncState: 'pending', revision: 1 },
    ]);
    // The copy of 7 is the one with a text. The new entry is passed over, and so is the deletion
    // mark of 8, whose record has none: 7, 8 and 9 remain.
    expect(merge((record) => 'text' in record)).toHaveLength(3);
  });

  test('is what the server holds while saves go straight to it', () => {
    syncSettings.SQL_SERVER_DIRECT_WRITES = true;
    expect(merge()).toEqual(server);
    expect(mergeLocalPrimaryCollection(DATABASE, 'journal-entry', null as never)).toEqual([]);
  });
});

test('of a list from the server only newer records replace what this desktop keeps', () => {
  persistLocalDocumentOperation(queued('7', { text: 'typed' }));
  // The recorded revision steps in for a record that brings none, so the first text of 8 is stored
  // with base revision 5.
  recordRemoteRevision(DATABASE, 'journal-entry', 8, 5);
  const absorb = (...records: object[]) =>
    absorbCloudCollectionIntoLocalPrimary(DATABASE, 'journal-entry', records);
  // Of these four, 7 meets a pending change, 9 isn't marked as synced and the last has no id, so 8
  // alone is written.
  absorb(
    { id: 7, text: 'server', revision: 9 },
    { id: 8, text: 'first' },
    { id: 9, syncState: 'pending' },
    {},
  );
  // The same revision 5 again must change nothing, though the text differs.
  absorb({ id: 8, text: 'as new', revision: 5 });
  const texts = () =>
    getLocalDocumentRows(DATABASE).map(({ storageKey, record, baseRevision }) => [
      storageKey,
      record.text,
      baseRevision,
    ]);
  expect(texts()).toEqual([
    ['7', 'typed', 0],
    ['8', 'first', 5],
  ]);
  absorb({ id: 8, text: 'newer', revision: 6 });
  expect(texts()[1]).toEqual(['8', 'newer', 6]);

  place.protection.available = false;
  // When the store can't be protected the whole call fails, and neither the newer 8 nor the new 10
  // may leave a row behind.
  expect(() => absorb({ id: 8, revision: 7 }, { id: 10 })).toThrow('Windows secure storage');
  place.protection.available = true;
  expect(texts()).toHaveLength(2);
});
