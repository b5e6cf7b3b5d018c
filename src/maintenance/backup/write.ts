/** Writes a backup file in pieces: the very bytes that `encodeBackupDocument` makes of the whole. */
import { createHash } from 'node:crypto';
import type { BackupManifest } from '../../contract/backups.ts';
import { CONTAINER_FORMAT, FORMAT_VERSION, stableStringify, startEncryption } from './format.ts';
import { atomicWriteFile, type OpenFile } from './storage.ts';

/**
 * Joins manifest and snapshot into one document and writes it piece by piece, so the whole is
 * never held in memory. Without a password the document stands as it is, followed by its SHA-256;
 * with one it is encrypted and written as base64. Both ways go through the document once, and
 * atomicWriteFile gives the file its name only after they succeed.
 */
export function writeBackupFile(
  targetPath: string,
  manifest: BackupManifest,
  snapshot: Iterable<Buffer>,
  password = '',
): string {
  return atomicWriteFile(targetPath, (file) =>
    password
      ? writeEncrypted(file, documentOf(manifest, snapshot), password)
      : writePlain(file, documentOf(manifest, snapshot)),
  );
}

function* documentOf(manifest: BackupManifest, snapshot: Iterable<Buffer>): Generator<Buffer> {
  yield Buffer.from(`{"manifest":${stableStringify(manifest)},"snapshot":`);
  yield* snapshot;
  yield Buffer.from('}');
}

function writePlain(file: OpenFile, document: Iterable<Buffer>): void {
  const hash = createHash('sha256');
  file.write('{"document":');
  for (const bytes of document) {
    // The hash covers the document alone, not the container around it.
    hash.update(bytes);
    file.write(bytes);
  }
  file.write(
    `,"documentChecksum":"${hash.digest('hex')}","encrypted":false,"format":"${CONTAINER_FORMAT}","version":${FORMAT_VERSION}}\n`,
  );
}

function writeEncrypted(file: OpenFile, document: Iterable<Buffer>, password: string): void {
  const { header, cipher } = startEncryption(password);
  file.write(`{"algorithm":"${header.algorithm}","authTag":"`);
  // Known only at the end.
  const tagPlace = file.size;
  // Must be exactly as long as the text that replaces it: a tag of 16 bytes makes 24 letters,
  // padding included.
  file.write('='.repeat(24));
  file.write('","ciphertext":"');
  let rest = Buffer.alloc(0);
  for (const bytes of document) {
    const ready = Buffer.concat([rest, cipher.update(bytes)]);
    // Three bytes make four letters.
    const whole = ready.length - (ready.length % 3);
    // Of 10 bytes, 9 are written as 12 letters and 1 waits for the next piece. Otherwise padding
    // would land in the middle of the text.
    file.write(ready.toString('base64', 0, whole));
    rest = ready.subarray(whole);
  }
  file.write(Buffer.concat([rest, cipher.final()]).toString('base64'));
  file.write(
    `","encrypted":true,"format":"${header.format}","iv":"${header.iv}","kdf":"${header.kdf}","salt":"${header.salt}","version":${header.version}}\n`,
  );
  // The tag exists only after cipher.final().
  file.writeAt(tagPlace, cipher.getAuthTag().toString('base64'));
}
