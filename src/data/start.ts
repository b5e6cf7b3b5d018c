/** What start-up hands to the data layer, before anything else of it is used. */
import { showLastQueuedChange } from '../local/document-copies.ts';
import { readOfflineOutbox } from '../local/outbox.ts';
import { setLocalPlace, type LocalPlace } from '../local/protected-storage.ts';
import { readLocalState } from '../local/state-file.ts';
import { closeLocalPrimaryDatabase } from '../local/store.ts';
import {
  scheduleAccountingDocumentChangeListener,
  stopAccountingDocumentChangeListener,
} from './change-listener.ts';
import { setEventSender, type EventSender } from './notices.ts';
import { setFailedStatementLog } from './server/client.ts';
import { setLocalSignIn, type SignIn } from './server/driver.ts';
import { getDatabaseRuntimeUrl, setBeforePoolReset } from './server/runtime.ts';
import { getActiveDatabaseName, session } from './session.ts';

export interface DataHost extends Pick<LocalPlace, 'userDataFolder' | 'protectedStorage'> {
  sendEvent: EventSender;
  now?: () => Date;
  /** Who signs in to the server of this computer where Windows doesn't vouch for the user. */
  localSignIn?: () => SignIn | null;
  logFailedStatements?: boolean;
}

export function startDataAccess(host: DataHost): void {
  setLocalPlace({
    userDataFolder: host.userDataFolder,
    protectedStorage: host.protectedStorage,
    now: host.now ?? (() => new Date()),
    getRuntimeUrl: getDatabaseRuntimeUrl,
  });
  setEventSender(host.sendEvent);
  setLocalSignIn(host.localSignIn ?? null);
  setFailedStatementLog(host.logFailedStatements ?? false);
  setBeforePoolReset(() => {
    stopAccountingDocumentChangeListener();
    // An open company is followed further, over its new pool.
    scheduleAccountingDocumentChangeListener(getActiveDatabaseName(), 2000);
  });
}

/** At quit. */
export function stopDataAccess(): void {
  stopAccountingDocumentChangeListener();
  closeLocalPrimaryDatabase();
}

/** At the start of a run and after a restore: nobody has signed in, and the last company is the one to offer. */
export function hydrateRuntimeCache(): void {
  const { lastOpenedDatabase } = readLocalState();
  session.lastOpenedDatabase = lastOpenedDatabase?.database ? lastOpenedDatabase : null;
  session.activeDatabase = null;
  session.pendingLoginDatabase = null;
  const outbox = readOfflineOutbox();
  for (const operation of outbox.operations) showLastQueuedChange(outbox, operation);
}
