/** Lists of the server and this desktop's copies, made into one: for work without a connection, which no request offers. */
import type { DocumentKind } from '../shared/documents/document-kinds.ts';
import { storedNumber } from '../shared/numbers.ts';
import { cleanText, isRecord } from '../shared/values.ts';
import { getLocalDocumentRows, writeSyncedCopies } from './document-copies.ts';
import type { StoredRecord } from './outbox-records.ts';
import { isLocalPlaceReady } from './protected-storage.ts';
import { syncSettings } from './sync-settings.ts';

/** The server's list with what was changed here laid over it. `belongs` picks the copies that the list may show. */
export function mergeLocalPrimaryCollection<Item extends object>(
  databaseName: string,
  documentType: DocumentKind,
  records: readonly Item[],
  belongs: (record: StoredRecord) => boolean = () => true,
): Item[] {
  const list = Array.isArray(records) ? (records as readonly Item[]) : [];
  if (syncSettings.SQL_SERVER_DIRECT_WRITES || !isLocalPlaceReady() || !databaseName.trim()) return [...list];

  const merged: (Item | null)[] = [...list];
  const places = new Map<string, number>();
  for (const [place, record] of list.entries()) {
    const id = cleanText((record as StoredRecord).id);
    if (id && !places.has(id)) places.set(id, place);
  }
  for (const copy of getLocalDocumentRows(databaseName, documentType)) {
    if (!belongs(copy.record)) continue;
    const ids = [copy.storageKey, copy.localId, copy.remoteId, copy.record.id].map(cleanText).filter(Boolean);
    const found = ids.flatMap((id) => places.get(id) ?? []);
    const place = found.length ? Math.min(...found) : merged.length;
    if (copy.deleted) {
      if (found.length) merged[place] = null;
      continue;
    }
    const revision = copy.remoteRevision || copy.baseRevision || storedNumber(copy.record.revision) || 1;
    merged[place] = { ...copy.record, syncState: copy.syncState, revision } as unknown as Item;
    for (const id of ids) places.set(id, place);
  }
  return merged.filter((record) => record !== null);
}

/** Keeps the records of a server's list on this desktop, where nothing newer stands. */
export function absorbCloudCollectionIntoLocalPrimary(
  databaseName: string,
  documentType: DocumentKind,
  records: readonly object[],
): void {
  if (!isLocalPlaceReady() || !databaseName.trim() || !Array.isArray(records)) return;
  const synced = (records as unknown[])
    .filter(isRecord)
    .filter(({ syncState }) => syncState == null || syncState === 'synced');
  if (synced.length) writeSyncedCopies(databaseName, documentType, synced);
}
