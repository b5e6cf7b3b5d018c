/** What windows are told. Which windows there are, and which of them listens to what, the host knows. */
import type { BridgeEvents, EventName } from '../contract/bridge.ts';
import type { AccountingDocumentChangeNotice, JournalEntriesChange } from '../contract/events.ts';
import type { PayloadOf } from '../contract/forms.ts';
import type { Currency } from '../contract/records.ts';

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

export const broadcastAccountingDocumentChange = (notice: AccountingDocumentChangeNotice): void =>
  send('onAccountingDocumentsChanged', notice);

/** Lists and reports on this desktop read again. Those of others learn of it by the counters of the tables. */
export const notifyDerivedRowsChanged = (database: string): void =>
  broadcastAccountingDocumentChange({ documentType: 'accounting-engine', database, action: 'refreshed' });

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

export const notifyManufacturingBomsChanged = (
  change: PayloadOf<BridgeEvents['onManufacturingBomsChanged']>,
): void => send('onManufacturingBomsChanged', change);
