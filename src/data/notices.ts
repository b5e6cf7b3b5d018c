/** What windows are told. Which windows there are, and which of them listens to what, the host knows. */
import type { BridgeEvents, EventName } from '../contract/bridge.ts';
import type { AccountingDocumentChangeNotice, JournalEntriesChange } from '../contract/events.ts';
import type { PayloadOf } from '../contract/forms.ts';
import type { Currency } from '../contract/records.ts';
import { getActiveDatabaseName } from './session.ts';

/** Never fails: a window that is gone is passed over. */
export type EventSender = <Name extends EventName>(
  name: Name,
  payload: PayloadOf<BridgeEvents[Name]>,
) => void;

let send: EventSender = () => undefined;

export function setEventSender(sender: EventSender): void {
  send = sender;
}

export const sendEvent: EventSender = (name, payload) => send(name, payload);

const settlementGenerations = new Map<string, number>();

/** Rises with every change of the company's documents: settlements that were computed before are stale. */
export const getInvoiceSettlementGeneration = (databaseName: string): number =>
  settlementGenerations.get(databaseName.trim()) ?? 0;

export function broadcastAccountingDocumentChange(notice: AccountingDocumentChangeNotice): void {
  const database = notice.database.trim() || getActiveDatabaseName();
  if (database && notice.documentType !== 'accounting-engine') {
    settlementGenerations.set(database, getInvoiceSettlementGeneration(database) + 1);
  }
  send('onAccountingDocumentsChanged', notice);
}

export const notifyWarehouseStockChanged = (databaseName: string, source = 'stock'): void =>
  send('onWarehouseStockChanged', { database: databaseName.trim(), source });

export const notifyManufacturingMovementsChanged = (
  databaseName: string,
  source = 'manufacturing-operation',
): void => send('onManufacturingMovementsChanged', { database: databaseName.trim(), source });

export const notifyCurrencyRatesChanged = (databaseName: string, currency: Currency | null = null): void =>
  send('onCurrencyRatesChanged', { database: databaseName.trim(), currency });

export const notifyJournalEntriesChanged = (change: JournalEntriesChange): void =>
  send('onJournalEntriesChanged', change);
