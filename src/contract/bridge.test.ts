import { expect, test } from 'vitest';
import { applicationRequests } from './application.ts';
import { bridgeMembers, requests } from './bridge.ts';

/** The finished families and how many requests each must have. */
const families = [{ name: 'windows and application', requests: applicationRequests, count: 32 }];

test.each(families)('$name: $count requests', (family) => {
  expect(Object.keys(family.requests)).toHaveLength(family.count);
});

test('no two families use the same name', () => {
  const ofAllFamilies = families.reduce((sum, family) => sum + family.count, 0);
  expect(Object.keys(requests)).toHaveLength(ofAllFamilies);
});

test('the desktop gets 39 events, and the conversions', () => {
  expect(bridgeMembers.events).toHaveLength(39);
  expect(bridgeMembers.events).toContainEqual(['onMenuOverlayClosed', 'none']);
  expect(bridgeMembers.events).toContainEqual(['onDatabaseSelectionStateChanged', 'boolean']);
  expect(bridgeMembers.requests).toContainEqual(['setInvoiceDirtyState', 1, 'boolean']);
  expect(bridgeMembers.requests).toContainEqual(['getMinimizedWindows', 0]);
});
