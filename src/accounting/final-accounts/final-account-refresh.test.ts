import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestCompany, type TestCompany } from '../../../tests/company.ts';
import type { FinalAccountRefreshOptions } from '../../contract/engine-reports.ts';
import { prepareEntries, saveEntry } from '../../documents/testing/entries.ts';
import { refreshFinalAccountData } from './final-account-refresh.ts';

let company: TestCompany;
beforeAll(async () => {
  company = await openTestCompany({ complete: true });
  prepareEntries();
});
afterAll(() => company.close());

test('a refresh counts for a minute, until something changes on whichever desktop', async () => {
  const start = Date.parse('2026-05-14T08:00:00Z');
  const refresh = async (second: number, options?: FinalAccountRefreshOptions) => {
    const { refreshedAt, cached } = await refreshFinalAccountData(options, () => start + second * 1000);
    return [(Date.parse(refreshedAt) - start) / 1000, cached];
  };
  expect(await refresh(0)).toEqual([0, false]);
  expect(await refresh(59)).toEqual([0, true]);
  expect(await refresh(60)).toEqual([60, false]);
  expect(await refresh(70, { maxAgeMs: 0 })).toEqual([70, false]);
  expect(await refresh(80, { force: true })).toEqual([80, false]);
  expect(await refresh(90)).toEqual([80, true]);
  await saveEntry();
  expect(await refresh(100)).toEqual([100, false]);
  await company.query("UPDATE opening_entries SET description = N'x'; UPDATE account_cards SET notes = N'x'");
  expect(await refresh(110)).toEqual([110, false]);
});
