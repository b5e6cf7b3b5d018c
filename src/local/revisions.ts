/** What this desktop knows of the server's documents: its own id, how far it read, and the newest revisions. */
import { randomUUID } from 'node:crypto';
import { storedNumber } from '../shared/numbers.ts';
import { currentTime } from './protected-storage.ts';
import { getLocalPrimaryDatabase } from './store.ts';
import { readLocalMeta, writeLocalMeta, writeTogether } from './tables.ts';

/**
 * Made at the first call and stored, so later calls give the same id. A blank stored value counts
 * as none.
 */
export function getLocalDeviceId(): string {
  const store = getLocalPrimaryDatabase();
  const stored = readLocalMeta(store, 'device_id').trim();
  if (stored) return stored;
  const deviceId = randomUUID();
  writeLocalMeta(store, 'device_id', deviceId);
  return deviceId;
}

/**
 * Each company has its own cursor, and spaces around its name make no second one.
 */
const cursorKey = (databaseName: string): string => `change_cursor:${databaseName.trim()}`;

export const getAccountingChangeCursor = (databaseName: string): number =>
  storedNumber(readLocalMeta(getLocalPrimaryDatabase(), cursorKey(databaseName)));

/** Only ever rises. */
export function setAccountingChangeCursor(databaseName: string, changeId: unknown): void {
  const next = storedNumber(changeId);
  // With the cursor at 40, change 38 or 40 writes nothing and 41 is stored as '41'. Going back
  // would have changes read again.
  if (next === 0 || next <= getAccountingChangeCursor(databaseName)) return;
  writeLocalMeta(getLocalPrimaryDatabase(), cursorKey(databaseName), String(next));
}

/** A document's row, by whichever of its ids the caller knows. */
export const DOCUMENT_MATCH =
  'database_name = @databaseName AND document_type = @documentType AND @id IN (storage_key, local_id, remote_id)';

/**
 * Ids become text, so 7 and ' 7 ' give the same key; null gives an empty id.
 */
const documentKey = (databaseName: string, documentType: string, documentId: unknown) => ({
  databaseName: databaseName.trim(),
  documentType: documentType.trim(),
  id: String(documentId ?? '').trim(),
});

export type DocumentKey = ReturnType<typeof documentKey>;

/**
 * Null when a part is blank, so that callers stop before the query: an empty id could match a row
 * whose id column is empty.
 */
export function readDocumentKey(
  databaseName: string,
  documentType: string,
  documentId: unknown,
): DocumentKey | null {
  const key = documentKey(databaseName, documentType, documentId);
  return key.databaseName && key.documentType && key.id ? key : null;
}

/**
 * The first comes from local_remote_revisions, the other two from the document's copy; 0 stands
 * for unknown.
 */
interface Revisions {
  recorded: number;
  remote: number;
  base: number;
}

/**
 * Looks under the remote id alone. Asked with an offline id it finds nothing recorded under the
 * server's id, while the copy is found by either.
 */
export const getRecordedRevision = (key: DocumentKey): number =>
  storedNumber(
    getLocalPrimaryDatabase()
      .prepare(
        `SELECT revision FROM local_remote_revisions
         WHERE database_name = @databaseName AND document_type = @documentType AND remote_id = @id`,
      )
      .pluck()
      .get(key),
  );

function readRevisions(key: DocumentKey): Revisions {
  const copy = getLocalPrimaryDatabase()
    .prepare(
      `SELECT remote_revision AS remote, base_revision AS base FROM local_documents WHERE ${DOCUMENT_MATCH}`,
    )
    .get(key) as { remote: number; base: number } | undefined;
  return { recorded: getRecordedRevision(key), remote: copy?.remote ?? 0, base: copy?.base ?? 0 };
}

/** The newest revision that the server is known to hold. */
export function getStoredRemoteRevision(
  databaseName: string,
  documentType: string,
  documentId: unknown,
): number {
  const key = readDocumentKey(databaseName, documentType, documentId);
  if (!key) return 0;
  const { recorded, remote, base } = readRevisions(key);
  // Zero falls through to the next: recorded 0, remote 5 and base 3 give 5.
  return recorded || remote || base;
}

/** The revision whose content the local copy holds. */
export function getStoredBaseRevision(
  databaseName: string,
  documentType: string,
  documentId: unknown,
): number {
  const key = readDocumentKey(databaseName, documentType, documentId);
  if (!key) return 0;
  const { recorded, base } = readRevisions(key);
  // The other way round from getStoredRemoteRevision: with recorded 7 and base 3 the copy still
  // holds 3. The recorded one serves only where no base is known.
  return base || recorded;
}

/**
 * Notes that the server has this revision without touching the copy's content. An unusable key or
 * a revision of 0 changes nothing.
 */
export function recordRemoteRevision(
  databaseName: string,
  documentType: string,
  documentId: unknown,
  revision: unknown,
  changeId: unknown = 0,
): void {
  const key = readDocumentKey(databaseName, documentType, documentId);
  const known = storedNumber(revision);
  if (!key || known === 0) return;
  const store = getLocalPrimaryDatabase();
  writeTogether(store, () => {
    raiseRecordedRevision(key, known, storedNumber(changeId));
    // base_revision stays as it is, because the content does: base 3 beside remote 7 shows that
    // the copy is behind.
    store
      .prepare(
        `UPDATE local_documents SET remote_revision = MAX(remote_revision, @known) WHERE ${DOCUMENT_MATCH}`,
      )
      .run({ ...key, known });
  });
}

/**
 * Inserts the row or raises it, each number by itself: revision 7 with change 40, given 5 and 42,
 * becomes 7 and 42. The default change of 0 therefore never lowers a known one. updated_at moves
 * even when neither rises.
 */
export function raiseRecordedRevision(key: DocumentKey, revision: number, changeId = 0): void {
  getLocalPrimaryDatabase()
    .prepare(
      `INSERT INTO local_remote_revisions (database_name, document_type, remote_id, revision, change_id, updated_at)
       VALUES (@databaseName, @documentType, @id, @revision, @changeId, @now)
       ON CONFLICT (database_name, document_type, remote_id) DO UPDATE SET
         revision = MAX(revision, excluded.revision), change_id = MAX(change_id, excluded.change_id),
         updated_at = excluded.updated_at`,
    )
    .run({ ...key, revision, changeId, now: currentTime() });
}
