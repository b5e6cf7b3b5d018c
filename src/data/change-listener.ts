/** Follows the change log of the open company, and tells the windows what others changed. */
import type { AccountingDocumentChangeNotice } from '../contract/events.ts';
import {
  getAccountingChangeCursor,
  getLocalDeviceId,
  recordRemoteRevision,
  setAccountingChangeCursor,
} from '../local/revisions.ts';
import { getLocalPrimaryDatabase } from '../local/store.ts';
import { writeTogether } from '../local/tables.ts';
import {
  DOCUMENT_TYPES,
  documentTable,
  getStoredAccountingDocumentType,
  getWindowAccountingDocumentType,
  isDocumentKind,
} from '../shared/documents/document-kinds.ts';
import { toIsoTimestamp } from '../shared/dates.ts';
import { storedNumber } from '../shared/numbers.ts';
import { cleanText } from '../shared/values.ts';
import { broadcastAccountingDocumentChange, notifyDerivedRowsChanged } from './notices.ts';
import { applyRemoteDocumentDeletion } from './offline/remote-deletions.ts';
import { ensureMultiUserDocumentSchema } from './saving/multi-user-tables.ts';
import type { SqlServerClient } from './server/client.ts';
import { getCompanyPool } from './server/runtime.ts';
import { getActiveDatabaseName, session } from './session.ts';
import { findForeignChanges } from './table-changes.ts';

const ACCOUNTING_CHANGE_POLL_DELAY_MS = 2000;
const ACCOUNTING_CHANGE_RETRY_DELAY_MS = 5000;
const ACCOUNTING_CHANGE_BATCH_SIZE = 500;

/** Rises with every start and stop: a pass whose number is no longer the last gives up. */
let generation = 0;
let timer: NodeJS.Timeout | undefined;
let listeningTo = '';
/** The server could not be asked: windows may show that they have read nothing. */
let hasMissed = false;
let pendingPull: Promise<void> | null = null;

let followForeignChanges: (databaseName: string, tables: readonly string[]) => void = () => undefined;

/** For what is no matter of windows. */
export function setForeignChangesFollower(follow: typeof followForeignChanges): void {
  followForeignChanges = follow;
}

const mayListenTo = (databaseName: string): boolean =>
  databaseName !== '' &&
  getActiveDatabaseName() === databaseName &&
  !session.isClosingAllWindows &&
  !session.localReadOnlyMode;

export function scheduleAccountingDocumentChangeListener(databaseName: string, delay = 0): void {
  const name = databaseName.trim();
  clearTimeout(timer);
  if (session.localReadOnlyMode) hasMissed = true;
  if (!name || session.isClosingAllWindows || session.localReadOnlyMode) return;
  timer = setTimeout(() => {
    if (!mayListenTo(name)) return;
    startAccountingDocumentChangeListener(name).catch((error: unknown) =>
      console.warn(`Could not listen for accounting changes (${name}):`, error),
    );
  }, delay);
  timer.unref();
}

/** One pass, which schedules the next: also after a failure, so that the listener outlives an outage. */
export async function startAccountingDocumentChangeListener(databaseName: string): Promise<void> {
  const name = databaseName.trim();
  if (!name || session.localReadOnlyMode || listeningTo === name) return;
  generation += 1;
  const thisPass = generation;
  clearTimeout(timer);
  listeningTo = name;
  let delay = ACCOUNTING_CHANGE_RETRY_DELAY_MS;
  try {
    const client = await getCompanyPool(name).connect();
    if (thisPass !== generation || !mayListenTo(name)) return;
    for (const kind of DOCUMENT_TYPES) await ensureMultiUserDocumentSchema(client, name, kind);
    await pullAccountingChangeLog(name, client);
    const changed = await findForeignChanges(client, name);
    if (hasMissed) tellAllMayHaveChanged(name);
    else tellForeignChanges(name, changed);
    hasMissed = false;
    followForeignChanges(name, changed);
    delay = ACCOUNTING_CHANGE_POLL_DELAY_MS;
  } catch (error) {
    // Whoever stopped the listener may have closed the pool under this pass.
    if (thisPass !== generation) return;
    hasMissed = true;
    throw error;
  } finally {
    // There is one timer: a pass that was overtaken must not take it from the company that is open now.
    if (thisPass === generation) {
      listeningTo = '';
      if (mayListenTo(name)) scheduleAccountingDocumentChangeListener(name, delay);
    }
  }
}

export function stopAccountingDocumentChangeListener(): void {
  generation += 1;
  clearTimeout(timer);
  listeningTo = '';
}

/** Reads and applies all new rows. Callers that arrive meanwhile share the run. */
export async function pullAccountingChangeLog(databaseName: string, client: SqlServerClient): Promise<void> {
  const name = databaseName.trim();
  if (!name) return;
  pendingPull ??= pullPages(name, client).finally(() => {
    pendingPull = null;
  });
  await pendingPull;
}

interface ChangeRow {
  change_id: string;
  document_type: string;
  document_id: string;
  revision: string;
  action: string;
  operation_id: string | null;
  user_name: string | null;
  device_id: string | null;
  /** A text, where an older ODBC driver reads it. */
  changed_at: Date | string;
}

const readNotice = (row: ChangeRow) => ({
  documentType: getWindowAccountingDocumentType(row.document_type),
  documentId: row.document_id,
  revision: Number(row.revision),
  action: row.action,
  changeId: Number(row.change_id),
  operationId: row.operation_id ?? '',
  userName: row.user_name ?? '',
  deviceId: row.device_id ?? '',
  changedAt: toIsoTimestamp(row.changed_at),
});

async function pullPages(databaseName: string, client: SqlServerClient): Promise<void> {
  for (let pageIsFull = true; pageIsFull;) {
    const { rows } = await client.query<ChangeRow>(
      `SELECT change_id, document_type, document_id, revision, action, operation_id, user_name, device_id, changed_at
       FROM morvane_change_log WHERE change_id > $1 ORDER BY change_id ASC LIMIT ${ACCOUNTING_CHANGE_BATCH_SIZE}`,
      [getAccountingChangeCursor(databaseName)],
    );
    // One write for the whole page: after a failure it is handled again, and nothing is skipped.
    writeTogether(getLocalPrimaryDatabase(), () => {
      for (const row of rows) handleAccountingDocumentChangeNotification(databaseName, readNotice(row));
      setAccountingChangeCursor(databaseName, rows.at(-1)?.change_id);
    });
    pageIsFull = rows.length === ACCOUNTING_CHANGE_BATCH_SIZE;
  }
}

export function handleAccountingDocumentChangeNotification(
  databaseName: string,
  notice: Omit<AccountingDocumentChangeNotice, 'database'>,
): void {
  const kind = getStoredAccountingDocumentType(notice.documentType);
  const { documentId, revision, changeId } = notice;
  if (cleanText(documentId)) {
    // Programs beside this one write the log, too: a kind that only they know must not hold up what follows it.
    const isOwn = notice.deviceId !== undefined && notice.deviceId === getLocalDeviceId();
    if (notice.action.toLowerCase() === 'delete' && isDocumentKind(kind) && !isOwn) {
      applyRemoteDocumentDeletion(databaseName, kind, documentId, revision);
    }
    if (storedNumber(revision)) recordRemoteRevision(databaseName, kind, documentId, revision, changeId);
  }
  broadcastAccountingDocumentChange({
    ...notice,
    documentType: getWindowAccountingDocumentType(kind),
    database: databaseName,
  });
}

/** For windows that could read nothing for a while. */
export function tellAllMayHaveChanged(databaseName: string): void {
  tellForeignChanges(databaseName, [
    ...DOCUMENT_TYPES.flatMap((kind) => documentTable(kind) ?? []),
    'cost_centers',
  ]);
  notifyDerivedRowsChanged(databaseName);
}

/** Most programs write no log. What they have changed is known by its kind alone: windows of that kind read again. */
function tellForeignChanges(databaseName: string, tables: readonly string[]): void {
  const kinds = DOCUMENT_TYPES.filter((kind) => tables.includes(documentTable(kind) ?? ''));
  for (const kind of kinds) {
    const documentType = getWindowAccountingDocumentType(kind);
    broadcastAccountingDocumentChange({ documentType, database: databaseName, action: 'update' });
  }
  const hasCenters = tables.includes('cost_centers');
  if (hasCenters) {
    broadcastAccountingDocumentChange({
      documentType: 'cost-center',
      database: databaseName,
      action: 'update',
    });
  }
  // Entries and costs were mended.
  if (tables.length && !kinds.length && !hasCenters) notifyDerivedRowsChanged(databaseName);
}
