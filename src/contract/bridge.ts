/** All families together: the bridge object `morvaneWindow`, and the list from which the desktop builds it. */

import { applicationRequests, popupRequests } from './application.ts';
import { backupRequests } from './backups.ts';
import { balanceRolloverRequests } from './balance-rollover.ts';
import { companyRequests } from './company.ts';
import { engineReportRequests } from './engine-reports.ts';
import { hostEvents } from './events.ts';
import { fileMaintenanceRequests } from './file-maintenance.ts';
import type { EventForm, EventMembers, RequestForm, RequestMembers } from './forms.ts';
import { invoiceRequests } from './invoices.ts';
import { journalRequests } from './journal.ts';
import { ledgerRequests } from './ledger.ts';
import { manufacturingRequests } from './manufacturing.ts';
import { masterDataRequests } from './master-data.ts';
import { offlineRequests } from './offline.ts';
import { orderInboxRequests } from './order-inbox.ts';
import type { RequestsOfKinds } from './saved-documents.ts';
import { stockDocumentRequests } from './stock-documents.ts';
import { stockReportRequests } from './stock-reports.ts';
import { openingRequests } from './window-openings.ts';

export const requests = {
  ...applicationRequests,
  ...companyRequests,
  ...backupRequests,
  ...balanceRolloverRequests,
  ...invoiceRequests,
  ...journalRequests,
  ...engineReportRequests,
  ...fileMaintenanceRequests,
  ...ledgerRequests,
  ...manufacturingRequests,
  ...masterDataRequests,
  ...offlineRequests,
  ...orderInboxRequests,
  ...stockDocumentRequests,
  ...stockReportRequests,
  ...openingRequests,
} satisfies RequestsOfKinds;
export const events = hostEvents;

export type BridgeRequests = typeof requests;
export type BridgeEvents = typeof events;
export type RequestName = keyof BridgeRequests;
export type EventName = keyof BridgeEvents;

export type Bridge = RequestMembers<BridgeRequests> & EventMembers<BridgeEvents>;

/** Name, number of arguments and conversion of every member, and which of them open a window or close their own. */
export const bridgeMembers = {
  requests: Object.entries<RequestForm<never, unknown>>(requests).map(
    ([name, { args, as }]): [name: string, args: 0 | 1, as?: 'boolean'] =>
      as ? [name, args, as] : [name, args],
  ),
  events: Object.entries<EventForm<unknown>>(events).map(
    ([name, { as }]): [name: string, as?: 'boolean' | 'none'] => (as ? [name, as] : [name]),
  ),
  // The calendar takes the keyboard from its field: a day typed there meanwhile belongs to it as a whole.
  opens: [...Object.keys(openingRequests), 'openDatePickerWindow' satisfies RequestName],
  closes: [
    ...(['close', 'minimize', 'hideDatePickerWindow'] satisfies RequestName[]),
    ...Object.keys(popupRequests).filter((name) => name.startsWith('select')), // with a choice
  ],
};
