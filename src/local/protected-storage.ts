/** Where this desktop keeps its own files, and how what stands in them is protected. Start-up gives both once. */
import { createHash } from 'node:crypto';

/** The operating system's protection of secrets for the current user. */
export interface ProtectedStorage {
  isAvailable(): boolean;
  protect(text: string): Buffer;
  unprotect(bytes: Buffer): string;
  /** Said before many are opened: what an earlier release left to Windows itself takes half a second, one or all. */
  openTogether(values: readonly Buffer[]): void;
}

/** How whatever Windows itself has protected begins, in base64. */
export const BY_WINDOWS = 'AQAAANCMnd8B';

export interface LocalPlace {
  userDataFolder: string;
  protectedStorage: ProtectedStorage;
  /** Address of the SQL Server in use, empty while there is none. */
  getRuntimeUrl: () => string;
  now: () => Date;
}

let place: LocalPlace | null = null;

/** Local files can be read and written from now on; null ends that. */
export function setLocalPlace(given: LocalPlace | null): void {
  place = given;
}

export const isLocalPlaceReady = (): boolean => place !== null;

export function getLocalPlace(): LocalPlace {
  if (!place) throw new Error('The application is not ready for local storage');
  return place;
}

export const currentTime = (): string => getLocalPlace().now().toISOString();

/**
 * Names the files of one SQL Server. Every configured server has the same address here (its own name travels
 * in the query), so there are two names in all: one for configured desktops, one for the others.
 */
export function getProviderStorageHash(): string {
  return createHash('sha256')
    .update(storageIdentity(getLocalPlace().getRuntimeUrl()))
    .digest('hex')
    .slice(0, 16);
}

function storageIdentity(address: string): string {
  if (!URL.canParse(address)) return 'unconfigured';
  const url = new URL(address);
  // 5432 stands in the names of files that exist, though it never was SQL Server's port.
  return `${url.protocol}//${url.hostname.toLowerCase()}:${url.port || '5432'}`;
}

export const PROTECTED_PREFIX = 'morvane-dpapi-v1:';

export function serializeStoredJson(value: unknown): string {
  const { protectedStorage } = getLocalPlace();
  if (!protectedStorage.isAvailable()) {
    throw new Error('Windows secure storage is unavailable; local financial data cannot be encrypted safely');
  }
  return PROTECTED_PREFIX + protectedStorage.protect(JSON.stringify(value)).toString('base64');
}

const protectedBytes = (text: string): Buffer => Buffer.from(text.slice(PROTECTED_PREFIX.length), 'base64');

/** Texts of earlier releases are plain JSON. */
export function readStoredJson(text: string): unknown {
  if (!text.startsWith(PROTECTED_PREFIX)) return JSON.parse(text);
  return JSON.parse(getLocalPlace().protectedStorage.unprotect(protectedBytes(text)));
}

/** Before each of them is read. */
export const openStoredJson = (texts: readonly string[]): void =>
  getLocalPlace().protectedStorage.openTogether(
    texts.filter((text) => text.startsWith(PROTECTED_PREFIX)).map(protectedBytes),
  );

export function parseStoredJson<Fallback>(text: unknown, fallback: Fallback): unknown {
  try {
    return readStoredJson(String(text ?? ''));
  } catch {
    return fallback;
  }
}
