/** Which windows hear what the services tell. */
import type { DesktopWindow } from '../../platform/desktop/types.ts';
import type { EventName } from '../contract/bridge.ts';
import type { WindowRoute } from '../contract/screens.ts';
import type { EventSender } from '../data/notices.ts';
import { getDesktop, state } from './state.ts';
import { getChildWindows, getOpenWindows } from './windows/children.ts';

const everyWindow = () => getDesktop().windows;
const mainWindow = () => [state.mainWindow];
const mainAndChildren = () => [state.mainWindow, ...getChildWindows().map((child) => child.window)];
const opened =
  (...routes: WindowRoute[]) =>
  () =>
    getOpenWindows(...routes);

/** Events that are missing here have one receiver, named by whoever sends them. */
const receivers: Partial<Record<EventName, () => readonly (DesktopWindow | null)[]>> = {
  onAccountingDocumentsChanged: everyWindow,
  onMaterialGroupCacheChanged: everyWindow,
  onMaterialCardCacheChanged: everyWindow,
  onAccountCardCacheChanged: everyWindow,
  onWarehouseCardCacheChanged: everyWindow,
  onManufacturingBomsChanged: everyWindow,
  onOfflineSyncStatus: everyWindow,
  onOfflineRecordSynced: everyWindow,

  onJournalEntriesChanged: opened('journal-entry'),
  onWarehouseStockChanged: opened('warehouse-stock'),
  onManufacturingMovementsChanged: opened('manufacturing-movements'),
  onCurrencyRatesChanged: opened('currency-rates'),
  onFileMaintenanceStarted: opened('file-maintenance'),
  onAccountPartyRenamed: opened(
    'purchase-invoice',
    'sales-invoice',
    'return-purchase-invoice',
    'return-sales-invoice',
  ),

  onDocumentPatternsChanged: () => [...mainAndChildren(), state.menuOverlayWindow],
  onActiveDatabaseChanged: mainWindow,
  onDatabaseSelectionStateChanged: mainWindow,
  onUpdateStatus: mainWindow,
};

export const sendToWindows: EventSender = (name, payload) => {
  if (name === 'onDatabaseSelectionStateChanged') state.databaseSelectionInProgress = payload === true;
  for (const window of receivers[name]?.() ?? []) window?.send(name, payload);
};
