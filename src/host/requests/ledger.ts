/** The ledger of one account. */
import type { LedgerRequest, ledgerRequests } from '../../contract/ledger.ts';
import { requireActiveDatabaseName } from '../../data/session.ts';
import { refreshActiveJournalPostings } from '../../accounting/refresh.ts';
import { readLedgerEntriesFromDatabase } from '../../documents/journal/read-ledger.ts';
import { answer, type Handlers } from './handlers.ts';

const nothing = { count: 0, journalEntries: [], openingEntries: [] };

const readLedger = (request: LedgerRequest) =>
  readLedgerEntriesFromDatabase(requireActiveDatabaseName(), request);

export const ledgerHandlers: Handlers<typeof ledgerRequests> = {
  getLedgerEntries: answer(readLedger, 'تعذر قراءة دفتر الأستاذ', nothing),
  refreshLedgerEntries: answer(
    async (request: LedgerRequest) => {
      await refreshActiveJournalPostings();
      return readLedger(request);
    },
    'تعذر تحديث دفتر الأستاذ',
    nothing,
  ),
};
