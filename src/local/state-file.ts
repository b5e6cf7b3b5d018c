/** What this desktop remembers of its user between runs: the last company, and who may sign in without the server. */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { CompanyFile } from '../contract/records.ts';
import { isRecord } from '../shared/values.ts';
import { replaceFile } from './files.ts';
import {
  getLocalPlace,
  getProviderStorageHash,
  isLocalPlaceReady,
  readStoredJson,
  serializeStoredJson,
} from './protected-storage.ts';

export interface LocalState {
  lastOpenedDatabase?: CompanyFile | null;
  /** By company database name, "::" and the user name in lower case. */
  offlineLogins?: Record<string, unknown>;
}

const LOCAL_STATE_KEYS = ['lastOpenedDatabase', 'offlineLogins'] as const;

const inUserData = (fileName: string): string => join(getLocalPlace().userDataFolder, fileName);

export const getLocalStatePath = (): string =>
  inUserData(`morvane-local-state-${getProviderStorageHash()}.json`);

export const getLegacyRuntimeCachePaths = (): string[] => [
  inUserData(`morvane-runtime-cache-${getProviderStorageHash()}.json`),
  inUserData('morvane-runtime-cache.json'),
];

export function sanitizeLocalState(value: unknown): LocalState {
  if (!isRecord(value)) return {};
  return Object.fromEntries(LOCAL_STATE_KEYS.filter((key) => key in value).map((key) => [key, value[key]]));
}

/** A missing file is an empty object; a damaged one throws. */
export function readProtectedJsonFile(path: string): unknown {
  return existsSync(path) ? readStoredJson(readFileSync(path, 'utf8')) : {};
}

export function readLocalState(): LocalState {
  if (!isLocalPlaceReady()) return {};
  try {
    const allKept = migrateLegacyRuntimeCache();
    const state = sanitizeLocalState(readProtectedJsonFile(getLocalStatePath()));
    if (allKept) removeLegacyRuntimeCacheFiles();
    return state;
  } catch {
    return {};
  }
}

export function writeLocalStatePatch(patch: LocalState): void {
  if (!isLocalPlaceReady()) return;
  try {
    writeLocalState(sanitizeLocalState({ ...readLocalState(), ...patch }));
  } catch {
    // What is remembered here only saves typing: a sign-in or a change of company goes on without it.
  }
}

/** Older releases kept these values among cached lists. Answers whether nothing of worth is left in those files. */
export function migrateLegacyRuntimeCache(): boolean {
  if (existsSync(getLocalStatePath())) return true;
  const legacyPath = getLegacyRuntimeCachePaths().find((path) => existsSync(path));
  if (!legacyPath) return true;
  const state = sanitizeLocalState(readProtectedJsonFile(legacyPath));
  if (Object.keys(state).length === 0) return true;
  if (!getLocalPlace().protectedStorage.isAvailable()) return false;
  writeLocalState(state);
  return true;
}

export function removeLegacyRuntimeCacheFiles(): void {
  for (const path of getLegacyRuntimeCachePaths()) {
    try {
      rmSync(path, { force: true });
    } catch (error) {
      console.warn(`Could not remove legacy runtime cache ${path}:`, error);
    }
  }
}

const writeLocalState = (state: LocalState): void =>
  replaceFile(getLocalStatePath(), serializeStoredJson(state));
