/**
 * Opens a backup file and checks all of it before anything is answered. Files that this program wrote are read in
 * pieces, whatever their size; one in another spelling is held whole.
 */
import { createHash } from 'node:crypto';
import type { BackupManifest } from '../../contract/backups.ts';
import {
  assertManifestFormat,
  assertSameCounts,
  checksumMismatch,
  decodeBackupBuffer,
  decryptionFailure,
  invalidTable,
  isValidTable,
  passwordRequired,
  startDecryption,
  timingSafeHexEqual,
  type BackupRow,
  type SnapshotForeignKey,
  type TableHead,
} from './format.ts';
import { chunksOf, CHUNK, FileSource, Spool, type ByteSource } from './storage.ts';

export interface OpenBackup {
  encrypted: boolean;
  manifest: BackupManifest;
  foreignKeys: SnapshotForeignKey[];
  tables: BackupTable[];
}

export interface BackupTable extends TableHead {
  /** In the order of the backup, some hundreds at a time. */
  readRows(): Iterable<BackupRow[]>;
}

/** `folder` is for what has to be decrypted first. The tables can be read as long as `use` runs. */
export async function withBackup<Result>(
  path: string,
  { password = '', folder }: { password?: string; folder: string },
  use: (backup: OpenBackup) => Result | Promise<Result>,
): Promise<Result> {
  const file = new FileSource(path);
  let spool: Spool | null = null;
  try {
    const outline = readOutline(file);
    if (!outline) return await use(readWhole(file, password));
    if (!outline.encryption) {
      const { start, end, checksum } = outline;
      return await use(readDocument(file, start, end, checksum) ?? readWhole(file, password));
    }
    if (!password) throw passwordRequired();
    spool = new Spool(folder);
    decrypt(file, outline, outline.encryption, password, spool);
    return await use({
      ...(readDocument(spool, 0, spool.size) ?? readWhole(file, password)),
      encrypted: true,
    });
  } finally {
    spool?.close();
    file.close();
  }
}

/** Above it a text can't be held, nor was it written by a program that held it. */
const WHOLE_LIMIT = 400 * 1024 * 1024;

function readWhole(file: ByteSource, password: string): OpenBackup {
  if (file.size > WHOLE_LIMIT) throw checksumMismatch();
  const { encrypted, manifest, snapshot } = decodeBackupBuffer(file.read(0, file.size), password);
  return {
    encrypted,
    manifest,
    foreignKeys: snapshot.foreignKeys,
    tables: snapshot.tables.map((table) => ({ ...table, readRows: () => [table.rows] })),
  };
}

interface Outline {
  start: number;
  end: number;
  checksum?: string;
  encryption?: { authTag: string; iv: string; salt: string };
}

const plainEnd =
  /,"documentChecksum":"([0-9a-f]{64})","encrypted":false,"format":"morvane-logical-backup-container","version":1\}\n$/;
const encryptedStart = /^\{"algorithm":"aes-256-gcm","authTag":"([^"]{24})","ciphertext":"/;
const encryptedEnd =
  /","encrypted":true,"format":"morvane-logical-backup-container","iv":"([^"]*)","kdf":"scrypt","salt":"([^"]*)","version":1\}\n$/;

/** Null: not in the spelling of this program. */
function readOutline(file: ByteSource): Outline | null {
  const head = file.read(0, 100).toString('latin1');
  const tail = file.read(Math.max(0, file.size - 250), 250).toString('latin1');
  const plain = head.startsWith('{"document":') && plainEnd.exec(tail);
  if (plain) {
    return { start: '{"document":'.length, end: file.size - plain[0].length, checksum: plain[1]! };
  }
  const [start, authTag] = encryptedStart.exec(head) ?? [];
  const [end, iv, salt] = encryptedEnd.exec(tail) ?? [];
  if (!start || !authTag || !end || !iv || !salt) return null;
  return { start: start.length, end: file.size - end.length, encryption: { authTag, iv, salt } };
}

function decrypt(
  file: ByteSource,
  { start, end }: Outline,
  encryption: NonNullable<Outline['encryption']>,
  password: string,
  spool: Spool,
): void {
  try {
    const decipher = startDecryption(encryption, password);
    // A whole number of groups of four letters.
    for (const letters of chunksOf(file, start, end, CHUNK)) {
      spool.append(decipher.update(Buffer.from(letters.toString('latin1'), 'base64')));
    }
    spool.append(decipher.final());
  } catch {
    throw decryptionFailure();
  }
}

const SNAPSHOT = ',"snapshot":{"foreignKeys":';
const TABLES = ',"sequences":[],"tables":[';

/** Null: the checksums don't fit these bytes, which may still say the same in another spelling. */
function readDocument(source: ByteSource, start: number, end: number, checksum?: string): OpenBackup | null {
  const head = source.read(start, Math.min(end - start, 4 * CHUNK));
  const manifestEnd = head.indexOf(SNAPSHOT);
  if (manifestEnd < 0 || !head.toString('latin1', 0, 12).startsWith('{"manifest":')) return null;
  const manifest: unknown = JSON.parse(head.toString('utf8', '{"manifest":'.length, manifestEnd));
  assertManifestFormat(manifest);
  const snapshotStart = start + manifestEnd + ',"snapshot":'.length;

  const documentHash = createHash('sha256').update(head.subarray(0, snapshotStart - start));
  const snapshotHash = createHash('sha256');
  for (const bytes of chunksOf(source, snapshotStart, end - 1)) {
    documentHash.update(bytes);
    snapshotHash.update(bytes);
  }
  documentHash.update(source.read(end - 1, 1));
  if (checksum && !timingSafeHexEqual(checksum, documentHash.digest('hex'))) return null;
  if (!timingSafeHexEqual(manifest.snapshotChecksum, snapshotHash.digest('hex'))) return null;

  const tablesStart = head.indexOf(TABLES, manifestEnd);
  if (tablesStart < 0) return null;
  const foreignKeys = JSON.parse(
    head.toString('utf8', manifestEnd + SNAPSHOT.length, tablesStart),
  ) as SnapshotForeignKey[];
  const tables = readTables(new TextReader(source, start + tablesStart + TABLES.length));
  assertSameCounts(
    manifest,
    tables.map(({ rowCount, name, schema }) => ({ count: rowCount, name, schema })),
  );
  return { encrypted: false, manifest, foreignKeys, tables };
}

function readTables(reader: TextReader): BackupTable[] {
  const tables: BackupTable[] = [];
  while (reader.peek() !== ']') {
    reader.skip(',');
    const head = reader.until('"rows":[');
    const rowsStart = reader.position;
    let rows = 0;
    for (const some of readRows(reader, false)) rows += some.length;
    const table = JSON.parse(`${head}"rows":[]${reader.until('}')}}`) as TableHead;
    if (!isValidTable(table, rows)) throw invalidTable();
    tables.push({ ...table, readRows: () => readRows(reader.from(rowsStart), true) });
  }
  return tables;
}

const ROWS_TOGETHER = 500;

/** Up to the end of the list. Without `parse` the rows are only counted. */
function* readRows(reader: TextReader, parse: boolean): Generator<BackupRow[]> {
  while (reader.peek() !== ']') {
    reader.skip(',');
    const { text, count } = reader.values(ROWS_TOGETHER, parse);
    yield parse ? (JSON.parse(`[${text}]`) as BackupRow[]) : Array<BackupRow>(count);
  }
  reader.skip(']');
}

const QUOTE = 0x22;
const ESCAPE = 0x5c;
const COMMA = 0x2c;
/** With this bit set, [ and { are alike, and so are ] and }. */
const CURLY = 0x20;
const OPENING = 0x7b;
const CLOSING = 0x7d;

/** Walks over a JSON text whose checksum was right, without holding more than a piece of it. */
class TextReader {
  readonly #source: ByteSource;
  #bytes: Buffer = Buffer.alloc(0);
  #start: number;
  #at = 0;

  constructor(source: ByteSource, position: number) {
    this.#source = source;
    this.#start = position;
  }

  get position(): number {
    return this.#start + this.#at;
  }

  from(position: number): TextReader {
    return new TextReader(this.#source, position);
  }

  peek(): string {
    if (this.#at >= this.#bytes.length) this.#readMore();
    return String.fromCharCode(this.#bytes[this.#at]!);
  }

  skip(character: string): void {
    if (this.peek() === character) this.#at += 1;
  }

  /** The text before the mark; goes on behind it. */
  until(mark: string): string {
    let found: number;
    while ((found = this.#bytes.indexOf(mark, this.#at)) < 0) this.#readMore();
    const text = this.#bytes.toString('utf8', this.#at, found);
    this.#at = found + mark.length;
    return text;
  }

  /** So many of the lists or objects that stand here one after the other. */
  values(most: number, wanted: boolean): { text: string; count: number } {
    let bytes = this.#bytes;
    let at = this.#at;
    let depth = 0;
    let isText = false;
    let count = 0;
    for (;;) {
      if (at >= bytes.length) {
        at = this.#readMore(at);
        bytes = this.#bytes;
      }
      const byte = bytes[at]!;
      if (isText) {
        if (byte === ESCAPE) at += 1;
        else if (byte === QUOTE) isText = false;
      } else if (byte === QUOTE) isText = true;
      else if ((byte | CURLY) === OPENING) depth += 1;
      else if ((byte | CURLY) === CLOSING && depth === 0) break;
      else if ((byte | CURLY) === CLOSING && (depth -= 1) === 0) count += 1;
      else if (byte === COMMA && depth === 0 && count === most) break;
      at += 1;
    }
    const text = wanted ? bytes.toString('utf8', this.#at, at) : '';
    this.#at = at;
    return { text, count };
  }

  /** Keeps what has not been passed; answers where the given place is now. */
  #readMore(place = this.#at): number {
    const position = this.#start + this.#bytes.length;
    const next = this.#source.read(position, Math.min(CHUNK, this.#source.size - position));
    if (next.length === 0) throw invalidTable();
    const passed = this.#at;
    this.#bytes = Buffer.concat([this.#bytes.subarray(passed), next]);
    this.#start += passed;
    this.#at = 0;
    return place - passed;
  }
}
