/**
 * How saves reach the server. Fixed in the program; only tests switch them. Switched otherwise it still wouldn't save without a
 * connection: no request asks for what `src/data/offline/optimistic-documents.ts` does.
 */
export const syncSettings = {
  /** Whether what waits in the outbox is sent. */
  CLOUD_SYNC_ENABLED: false,
  /** Saves go straight to the server, and lists are what the server holds; otherwise this desktop's copies come first. */
  SQL_SERVER_DIRECT_WRITES: true,
};

export const OFFLINE_SYNC_RETRY_DELAY_MS = 15_000;

/** Otherwise the outbox holds at most what earlier releases left there: no list, entry or report counts it. */
export const isOutboxInUse = (): boolean =>
  syncSettings.CLOUD_SYNC_ENABLED || !syncSettings.SQL_SERVER_DIRECT_WRITES;
