import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { applicationRequests } from './application.ts';
import { bridgeMembers, requests, type RequestName } from './bridge.ts';
import { companyRequests } from './company.ts';
import { invoiceRequests } from './invoices.ts';
import { journalRequests } from './journal.ts';
import { openingRequests } from './window-openings.ts';

/** The finished families and how many requests each must have. */
const families = [
  { name: 'windows and application', requests: applicationRequests, count: 32 },
  { name: 'openings of windows', requests: openingRequests, count: 65 },
  { name: 'company files, sign-in and users', requests: companyRequests, count: 23 },
  { name: 'invoices', requests: invoiceRequests, count: 15 },
  { name: 'journal entries and vouchers', requests: journalRequests, count: 16 },
];

test.each(families)('$name: $count requests', (family) => {
  expect(Object.keys(family.requests)).toHaveLength(family.count);
});

test('every family is in the bridge, and no two use the same name', async () => {
  const files = readdirSync(import.meta.dirname).filter((file) => /^[\w-]+\.ts$/.test(file));
  for (const file of files) {
    const exported = (await import(/* @vite-ignore */ join(import.meta.dirname, file))) as Record<
      string,
      object
    >;
    for (const family of Object.keys(exported).filter((name) => name.endsWith('Requests'))) {
      // Of two requests with one name the bridge holds the last.
      for (const [name, form] of Object.entries(exported[family]!)) {
        expect([family, name, requests[name as RequestName] === form]).toEqual([family, name, true]);
      }
    }
  }
});

test('the desktop gets 41 events, and the conversions', () => {
  expect(bridgeMembers.events).toHaveLength(41);
  expect(bridgeMembers.events).toContainEqual(['onMenuOverlayClosed', 'none']);
  expect(bridgeMembers.events).toContainEqual(['onDatabaseSelectionStateChanged', 'boolean']);
  expect(bridgeMembers.requests).toContainEqual(['setInvoiceDirtyState', 1, 'boolean']);
  expect(bridgeMembers.requests).toContainEqual(['getMinimizedWindows', 0]);
});
