/** The ledger of one account. */
import type { LedgerRequest, ledgerRequests } from '../../contract/ledger.ts';
import { flushBeforeReading } from '../../data/offline/flush.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { readProvenReport, refreshActiveJournalPostings } from '../../accounting/refresh.ts';
import { readLedgerEntriesFromDatabase } from '../../documents/journal/read-ledger.ts';
import { answer, type Handlers } from './handlers.ts';

const nothing = { count: 0, journalEntries: [], openingEntries: [] };

const readsLedger = (fallback: string, refresh: () => Promise<unknown>) =>
  answer(
    async (request: LedgerRequest) => {
      requireActiveDatabaseName();
      await refresh();
      return readLedgerEntriesFromDatabase(requireActiveDatabaseName(), request, readProvenReport);
    },
    fallback,
    nothing,
  );

export const ledgerHandlers: Handlers<typeof ledgerRequests> = {
  getLedgerEntries: readsLedger('تعذر قراءة دفتر الأستاذ', () => flushBeforeReading(false)),
  refreshLedgerEntries: readsLedger('تعذر تحديث دفتر الأستاذ', async () => {
    await flushBeforeReading(true);
    await refreshActiveJournalPostings();
  }),
};
