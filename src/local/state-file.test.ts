import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CompanyFile } from '../contract/records.ts';
import { getProviderStorageHash, setLocalPlace } from './protected-storage.ts';
import { readLocalState, writeLocalStatePatch } from './state-file.ts';
import { useTemporaryLocalPlace } from './testing.ts';

const STATE = 'morvane-local-state-f0b8b68213d6d720.json';
const HASHED_CACHE = 'morvane-runtime-cache-f0b8b68213d6d720.json';
const PLAIN_CACHE = 'morvane-runtime-cache.json';

const company: CompanyFile = { name: 'شركة', file: '', database: 'MorDb001', provider: '' };
const state = { lastOpenedDatabase: company };

let place: ReturnType<typeof useTemporaryLocalPlace>;
beforeEach(() => void (place = useTemporaryLocalPlace()));
afterEach(() => place.remove());

test('files are named alike for every configured server, and otherwise before there is one', () => {
  expect(getProviderStorageHash()).toBe('f0b8b68213d6d720');
  setLocalPlace({ ...place, getRuntimeUrl: () => '' });
  expect(getProviderStorageHash()).toBe('80c00e100ce65521');
});

test('a patch replaces whole values, and only the two known keys reach the file', () => {
  place.write(STATE, { ...state, offlineLogins: { a: 1 }, invoices: [1] });
  expect(readLocalState()).toEqual({ ...state, offlineLogins: { a: 1 } });
  writeLocalStatePatch({ offlineLogins: { b: 2 }, invoices: [2] } as object);
  expect(place.read(STATE)).toMatch(/^morvane-dpapi-v1:/);
  expect(readLocalState()).toEqual({ ...state, offlineLogins: { b: 2 } });
  writeLocalStatePatch({ lastOpenedDatabase: null });
  expect(readLocalState().lastOpenedDatabase).toBeNull();
});

test('a damaged file reads as empty, and nothing is written without protection', () => {
  place.write(STATE, 'morvane-dpapi-v1:AAAA');
  expect(readLocalState()).toEqual({});
  place.protection.available = false;
  writeLocalStatePatch(state);
  expect(place.read(STATE)).toBe('morvane-dpapi-v1:AAAA');
});

const legacyCases: {
  name: string;
  hashed?: unknown;
  plain?: unknown;
  available?: boolean;
  kept: boolean;
  remaining: string[];
}[] = [
  {
    name: 'the values move and the old file goes',
    plain: { ...state, invoices: [] },
    kept: true,
    remaining: [STATE],
  },
  { name: 'the file of this server comes first', hashed: state, plain: {}, kept: true, remaining: [STATE] },
  {
    name: 'a first file without such values ends the search',
    hashed: { invoices: [] },
    plain: state,
    kept: false,
    remaining: [],
  },
  {
    name: 'old files stay while their values have no safe place',
    plain: state,
    available: false,
    kept: false,
    remaining: [PLAIN_CACHE],
  },
  { name: 'a damaged old file stays', plain: 'no json', kept: false, remaining: [PLAIN_CACHE] },
];
test.each(legacyCases)(
  'files of earlier releases: $name',
  ({ hashed, plain, available = true, kept, remaining }) => {
    if (hashed) place.write(HASHED_CACHE, hashed);
    if (plain) place.write(PLAIN_CACHE, plain);
    place.protection.available = available;
    expect(readLocalState()).toEqual(kept ? state : {});
    expect([STATE, HASHED_CACHE, PLAIN_CACHE].filter(place.exists)).toEqual(remaining);
  },
);

test('before start-up has given the folder there is no state', () => {
  setLocalPlace(null);
  const warn = vi.spyOn(console, 'warn');
  writeLocalStatePatch(state);
  expect(readLocalState()).toEqual({});
  expect(warn).not.toHaveBeenCalled();
});
