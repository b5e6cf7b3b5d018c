/** The ledger of one account. */
import type { LedgerRequest, ledgerRequests } from '../../contract/ledger.ts';
import { flushBeforeReading } from '../../data/offline/flush.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { refreshActiveJournalPostings } from '../../accounting/refresh.ts';
import { readLedgerEntriesFromDatabase } from '../../documents/journal/read-ledger.ts';
import { answer, type Handlers } from './handlers.ts';

const nothing = { count: 0, journalEntries: [], openingEntries: [] };

async function readLedger(request: LedgerRequest, isRefresh = false) {
  await flushBeforeReading(isRefresh);
  if (isRefresh) await refreshActiveJournalPostings();
  return readLedgerEntriesFromDatabase(requireActiveDatabaseName(), request);
}

export const ledgerHandlers: Handlers<typeof ledgerRequests> = {
  getLedgerEntries: answer(
    (request: LedgerRequest) => readLedger(request),
    'تعذر قراءة دفتر الأستاذ',
    nothing,
  ),
  refreshLedgerEntries: answer(
    (request: LedgerRequest) => readLedger(request, true),
    'تعذر تحديث دفتر الأستاذ',
    nothing,
  ),
};
