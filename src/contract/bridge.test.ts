import { expect, test } from 'vitest';
import { applicationRequests } from './application.ts';
import { bridgeMembers, requests } from './bridge.ts';
import { companyRequests } from './company.ts';
import { engineReportRequests } from './engine-reports.ts';
import { invoiceRequests } from './invoices.ts';
import { journalRequests } from './journal.ts';
import { ledgerRequests } from './ledger.ts';
import { masterDataRequests } from './master-data.ts';
import { offlineRequests } from './offline.ts';
import { orderInboxRequests } from './order-inbox.ts';
import { stockDocumentRequests } from './stock-documents.ts';
import { openingRequests } from './window-openings.ts';

/** The finished families and how many requests each must have. */
const families = [
  { name: 'windows and application', requests: applicationRequests, count: 32 },
  { name: 'openings of windows', requests: openingRequests, count: 65 },
  { name: 'company files, sign-in and users', requests: companyRequests, count: 22 },
  { name: 'invoices', requests: invoiceRequests, count: 15 },
  { name: 'journal entries and vouchers', requests: journalRequests, count: 16 },
];
/** Those that still grow. A finished one moves up. */
const unfinished = [
  engineReportRequests,
  ledgerRequests,
  masterDataRequests,
  offlineRequests,
  orderInboxRequests,
  stockDocumentRequests,
];

test.each(families)('$name: $count requests', (family) => {
  expect(Object.keys(family.requests)).toHaveLength(family.count);
});

test('no two families use the same name', () => {
  const names = [...families.map((family) => family.requests), ...unfinished].flatMap(Object.keys);
  expect(Object.keys(requests)).toHaveLength(names.length);
});

test('the desktop gets 39 events, and the conversions', () => {
  expect(bridgeMembers.events).toHaveLength(39);
  expect(bridgeMembers.events).toContainEqual(['onMenuOverlayClosed', 'none']);
  expect(bridgeMembers.events).toContainEqual(['onDatabaseSelectionStateChanged', 'boolean']);
  expect(bridgeMembers.requests).toContainEqual(['setInvoiceDirtyState', 1, 'boolean']);
  expect(bridgeMembers.requests).toContainEqual(['getMinimizedWindows', 0]);
});
