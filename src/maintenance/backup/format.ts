/**
 * The form of backup files: a JSON text in one fixed spelling, so that checksums can be compared, either plain or
 * encrypted with a password. What is written and read in pieces elsewhere is defined here for a text held whole.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  randomBytes,
  scryptSync,
  timingSafeEqual,
} from 'node:crypto';
import type { BackupManifest, TableCount } from '../../contract/backups.ts';
import { isRecord } from '../../shared/values.ts';

export const CONTAINER_FORMAT = 'morvane-logical-backup-container';
export const BACKUP_FORMAT = 'morvane-logical-backup';
export const FORMAT_VERSION = 1;

export type BackupCell = { type: 'null' } | { type: string; value?: unknown };
export type BackupRow = BackupCell[];

export interface SnapshotColumn {
  dataType: string;
  identity: boolean;
  name: string;
  nullable: boolean;
  udtName: string;
}

export interface TableHead {
  columns: SnapshotColumn[];
  name: string;
  rowCount: number;
  schema: string;
}

export interface TableSnapshot extends TableHead {
  rows: BackupRow[];
}

/** The child refers to the parent. */
export interface SnapshotForeignKey {
  childSchema: string;
  childTable: string;
  deferrable: false;
  parentSchema: string;
  parentTable: string;
}

export interface DatabaseSnapshot {
  foreignKeys: SnapshotForeignKey[];
  sequences: unknown[];
  tables: TableSnapshot[];
}

export interface BackupDocument {
  manifest: BackupManifest;
  snapshot: DatabaseSnapshot;
}

const MISMATCH = 'Backup checksum mismatch; the backup may be damaged or tampered with';
export const checksumMismatch = (): Error => new Error(MISMATCH);
export const decryptionFailure = (): Error =>
  new Error('Backup decryption failed; the password is wrong or the backup was tampered with');

// ---- The one spelling

function stableValue(value: unknown): unknown {
  if (value == null) return null;
  if (typeof value === 'bigint') return { __morvaneBackupType: 'bigint', value: value.toString() };
  if (value instanceof Date) return { __morvaneBackupType: 'date', value: value.toISOString() };
  if (value instanceof Uint8Array) {
    return { __morvaneBackupType: 'buffer', value: Buffer.from(value).toString('base64') };
  }
  if (Array.isArray(value)) return Array.from(value, stableValue);
  if (typeof value === 'number' && !Number.isFinite(value)) return String(value);
  if (typeof value !== 'object') return value;
  const members = value as Record<string, unknown>;
  return Object.fromEntries(
    Object.keys(members)
      .sort()
      .map((name) => [name, stableValue(members[name])]),
  );
}

export const stableStringify = (value: unknown): string => JSON.stringify(stableValue(value));

export const sha256 = (data: string | Uint8Array): string => createHash('sha256').update(data).digest('hex');

export function timingSafeHexEqual(left: unknown, right: unknown): boolean {
  const [one, other] = [String(left), String(right)];
  const isDigest = (text: string) => /^[0-9a-f]{64}$/i.test(text);
  return (
    isDigest(one) && isDigest(other) && timingSafeEqual(Buffer.from(one, 'hex'), Buffer.from(other, 'hex'))
  );
}

// ---- Cells

/** Members stand in the order of the fixed spelling, so that a row can be written as it is. */
export function encodeCell(value: unknown): BackupCell {
  if (value == null) return { type: 'null' };
  if (value instanceof Uint8Array) return { type: 'buffer', value: Buffer.from(value).toString('base64') };
  if (value instanceof Date) return { type: 'date', value: value.toISOString() };
  if (typeof value === 'bigint') return { type: 'bigint', value: value.toString() };
  if (typeof value === 'string' || typeof value === 'boolean') return { type: typeof value, value };
  if (typeof value === 'number') {
    return Number.isFinite(value)
      ? { type: 'number', value }
      : { type: 'number-special', value: String(value) };
  }
  return { type: 'json', value: stableValue(JSON.parse(JSON.stringify(value))) };
}

/** What is bound as a parameter: the server turns texts into dates and exact numbers by itself. */
export function decodeCell(cell: BackupCell): unknown {
  const value = 'value' in cell ? cell.value : undefined;
  switch (cell?.type) {
    case 'null':
      return null;
    case 'buffer':
      return Buffer.from(asText(value), 'base64');
    case 'date':
    case 'string':
      return asText(value);
    case 'bigint':
      return asText(value ?? '0');
    case 'boolean':
      return Boolean(value);
    case 'number':
    case 'number-special':
      return Number(value);
    case 'json':
      return value;
    default:
      throw new Error(`Unsupported backup cell type: ${String(cell?.type)}`);
  }
}

const asText = (value: unknown): string => (value == null ? '' : String(value));

// ---- The document

export function normalizeSnapshot(snapshot: unknown): DatabaseSnapshot {
  const given = isRecord(snapshot) ? snapshot : {};
  const list = (value: unknown) => (Array.isArray(value) ? value : []);
  return {
    foreignKeys: list(given.foreignKeys),
    sequences: list(given.sequences),
    tables: list(given.tables),
  };
}

export const getTableCounts = (snapshot: unknown): TableCount[] =>
  normalizeSnapshot(snapshot).tables.map((table) => ({
    count: Number(table.rowCount ?? table.rows?.length ?? 0),
    name: table.name,
    schema: table.schema,
  }));

export interface DocumentOptions {
  databaseName?: string;
  companyName?: string;
  appVersion?: string;
  createdAt?: Date | string;
}

export const createManifest = (
  snapshotChecksum: string,
  tableCounts: TableCount[],
  { databaseName = '', companyName = '', appVersion = '', createdAt = new Date() }: DocumentOptions,
): BackupManifest => ({
  appVersion,
  checksumAlgorithm: 'sha256',
  companyName,
  createdAt: new Date(createdAt).toISOString(),
  databaseName,
  excludedArtifacts: ['local-runtime-cache', 'offline-outbox'],
  format: BACKUP_FORMAT,
  scope: 'sqlserver-dbo-base-tables',
  snapshotChecksum,
  tableCounts,
  version: FORMAT_VERSION,
});

export function createBackupDocument(given: unknown, options: DocumentOptions = {}): BackupDocument {
  const snapshot = normalizeSnapshot(given);
  return {
    manifest: createManifest(sha256(stableStringify(snapshot)), getTableCounts(snapshot), options),
    snapshot,
  };
}

export function assertManifestFormat(manifest: unknown): asserts manifest is BackupManifest {
  if (!isRecord(manifest) || manifest.format !== BACKUP_FORMAT || manifest.version !== FORMAT_VERSION) {
    throw new Error('Unsupported Morvane backup format');
  }
}

/** Of a table without its rows, and how many rows were found. */
export const isValidTable = (table: unknown, rows: number): table is TableHead =>
  isRecord(table) &&
  table.schema === 'dbo' &&
  typeof table.name === 'string' &&
  table.name !== '' &&
  Array.isArray(table.columns) &&
  Number(table.rowCount) === rows;

export const invalidTable = (): Error => new Error('Backup table snapshot is invalid');

export function assertSameCounts(manifest: BackupManifest, counts: TableCount[]): void {
  if (stableStringify(manifest.tableCounts) !== stableStringify(counts)) {
    throw new Error('Backup table counts do not match the snapshot');
  }
}

export function validateBackupDocument(document: unknown): BackupDocument {
  if (!isRecord(document) || !document.manifest || !document.snapshot) {
    throw new Error('Backup document is incomplete');
  }
  const { manifest } = document;
  assertManifestFormat(manifest);
  const snapshot = normalizeSnapshot(document.snapshot);
  for (const table of snapshot.tables) {
    if (!Array.isArray(table?.rows) || !isValidTable(table, table.rows.length)) throw invalidTable();
  }
  if (!timingSafeHexEqual(manifest.snapshotChecksum, sha256(stableStringify(snapshot)))) {
    throw checksumMismatch();
  }
  assertSameCounts(manifest, getTableCounts(snapshot));
  return { manifest, snapshot };
}

// ---- The container

export interface EncryptionHeader {
  algorithm: 'aes-256-gcm';
  encrypted: true;
  format: string;
  iv: string;
  kdf: 'scrypt';
  salt: string;
  version: number;
}

/** Also authenticated, so that nothing of it can be changed. */
export const encryptionHeader = ({ iv, salt }: { iv: string; salt: string }): EncryptionHeader => ({
  algorithm: 'aes-256-gcm',
  encrypted: true,
  format: CONTAINER_FORMAT,
  iv,
  kdf: 'scrypt',
  salt,
  version: FORMAT_VERSION,
});

const deriveEncryptionKey = (password: string, salt: Buffer): Buffer =>
  scryptSync(password, salt, 32, { N: 16_384, r: 8, p: 1, maxmem: 64 * 1024 * 1024 });

function withKey<Result>(password: string, salt: Buffer, use: (key: Buffer) => Result): Result {
  const key = deriveEncryptionKey(password, salt);
  try {
    return use(key);
  } finally {
    key.fill(0);
  }
}

export function startEncryption(password: string) {
  const salt = randomBytes(16);
  const iv = randomBytes(12);
  const header = encryptionHeader({ iv: iv.toString('base64'), salt: salt.toString('base64') });
  const cipher = withKey(password, salt, (key) => createCipheriv('aes-256-gcm', key, iv));
  cipher.setAAD(Buffer.from(stableStringify(header)));
  return { header, cipher };
}

/** Fails for fields of a wrong length; a wrong password shows only at the end of the text. */
export function startDecryption(
  { iv, salt, authTag }: { iv: string; salt: string; authTag: string },
  password: string,
) {
  const [saltBytes, ivBytes, tag] = [salt, iv, authTag].map((text) => Buffer.from(text, 'base64'));
  if (saltBytes?.length !== 16 || ivBytes?.length !== 12 || tag?.length !== 16) throw decryptionFailure();
  const decipher = withKey(password, saltBytes, (key) => createDecipheriv('aes-256-gcm', key, ivBytes));
  decipher.setAAD(Buffer.from(stableStringify(encryptionHeader({ iv, salt }))));
  decipher.setAuthTag(tag);
  return decipher;
}

export function encodeBackupDocument(document: BackupDocument, password = ''): Buffer {
  validateBackupDocument(document);
  const text = stableStringify(document);
  if (!password) {
    const container = {
      document,
      documentChecksum: sha256(text),
      encrypted: false,
      format: CONTAINER_FORMAT,
      version: FORMAT_VERSION,
    };
    return Buffer.from(`${stableStringify(container)}\n`);
  }
  const { header, cipher } = startEncryption(password);
  const ciphertext = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]).toString('base64');
  const authTag = cipher.getAuthTag().toString('base64');
  return Buffer.from(`${stableStringify({ ...header, authTag, ciphertext })}\n`);
}

export function parseContainer(bytes: Uint8Array): Record<string, unknown> {
  let container: unknown;
  try {
    container = JSON.parse(Buffer.from(bytes).toString('utf8'));
  } catch {
    throw new Error('Backup container is not valid JSON');
  }
  if (!isRecord(container) || container.format !== CONTAINER_FORMAT || container.version !== FORMAT_VERSION) {
    throw new Error('Unsupported Morvane backup container');
  }
  return container;
}

export const passwordRequired = (): Error => new Error('This backup is encrypted and requires a password');

export interface DecodedBackup {
  encrypted: boolean;
  document: unknown;
  manifest: BackupManifest;
  snapshot: DatabaseSnapshot;
}

/** Everything is checked before anything is answered. */
export function decodeBackupBuffer(bytes: Uint8Array, password = ''): DecodedBackup {
  const container = parseContainer(bytes);
  const encrypted = Boolean(container.encrypted);
  const document = encrypted ? decryptDocument(container, password) : checkDocument(container);
  return { encrypted, document, ...validateBackupDocument(document) };
}

function checkDocument({ document, documentChecksum }: Record<string, unknown>): unknown {
  if (!document || !documentChecksum) throw new Error('Unencrypted backup container is incomplete');
  if (!timingSafeHexEqual(documentChecksum, sha256(stableStringify(document)))) throw checksumMismatch();
  return document;
}

function decryptDocument(container: Record<string, unknown>, password: string): unknown {
  if (!password) throw passwordRequired();
  if (container.algorithm !== 'aes-256-gcm' || container.kdf !== 'scrypt') {
    throw new Error('Unsupported backup encryption settings');
  }
  const [salt, iv, authTag, ciphertext] = ['salt', 'iv', 'authTag', 'ciphertext'].map((name) =>
    asText(container[name]),
  ) as [string, string, string, string];
  try {
    const decipher = startDecryption({ salt, iv, authTag }, password);
    const bytes = Buffer.from(ciphertext, 'base64');
    if (bytes.length === 0) throw decryptionFailure();
    return JSON.parse(Buffer.concat([decipher.update(bytes), decipher.final()]).toString('utf8'));
  } catch {
    throw decryptionFailure();
  }
}
