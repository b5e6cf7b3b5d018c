/** Texts too large to be held: files, and a place on the disk for what is not yet finished. */
import { createCipheriv, randomBytes, type Cipher } from 'node:crypto';
import {
  closeSync,
  fdatasyncSync,
  fsyncSync,
  fstatSync,
  mkdirSync,
  openSync,
  readSync,
  writeSync,
} from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { moveFile, removeFile } from '../../local/files.ts';

export const CHUNK = 1024 * 1024;

export interface ByteSource {
  readonly size: number;
  read(position: number, length: number): Buffer;
}

export function* chunksOf(source: ByteSource, start = 0, end = source.size, size = CHUNK): Generator<Buffer> {
  for (let position = start; position < end; position += size) {
    yield source.read(position, Math.min(size, end - position));
  }
}

function readFrom(file: number, position: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  let filled = 0;
  while (filled < length) {
    const count = readSync(file, bytes, filled, length - filled, position + filled);
    if (count === 0) break;
    filled += count;
  }
  return bytes.subarray(0, filled);
}

export class FileSource implements ByteSource {
  readonly #file: number;
  readonly size: number;

  constructor(path: string) {
    this.#file = openSync(resolve(path), 'r');
    this.size = fstatSync(this.#file).size;
  }

  read(position: number, length: number): Buffer {
    return readFrom(this.#file, position, length);
  }

  close(): void {
    closeSync(this.#file);
  }
}

const BLOCK = 16;

/**
 * Holds a company's figures for a moment, so they are encrypted with a key that nobody keeps. The file has lost its name
 * before anything is in it: it ends with the process, however that ends.
 */
export class Spool implements ByteSource {
  readonly #file: number;
  readonly #key = randomBytes(32);
  readonly #cipher: Cipher = this.#cipherAt(0);
  size = 0;

  constructor(folder: string) {
    const path = join(folder, `.${process.pid}.${randomBytes(6).toString('hex')}.tmp`);
    this.#file = openSync(path, 'wx+', 0o600);
    removeFile(path);
  }

  append(bytes: Buffer): void {
    const encrypted = this.#cipher.update(bytes);
    for (let written = 0; written < encrypted.length;) {
      written += writeSync(this.#file, encrypted, written, encrypted.length - written, this.size + written);
    }
    this.size += bytes.length;
  }

  read(position: number, length: number): Buffer {
    const before = position % BLOCK;
    const cipher = this.#cipherAt((position - before) / BLOCK);
    cipher.update(Buffer.alloc(before));
    return cipher.update(readFrom(this.#file, position, length));
  }

  close(): void {
    this.#key.fill(0);
    closeSync(this.#file);
  }

  /** Counter mode: the same operation encrypts and decrypts, from any block on. */
  #cipherAt(block: number): Cipher {
    const counter = Buffer.alloc(BLOCK);
    counter.writeBigUInt64BE(BigInt(block), 8);
    return createCipheriv('aes-256-ctr', this.#key, counter);
  }
}

export interface OpenFile {
  write(content: string | Buffer): void;
  /** Fills a place that was left open. */
  writeAt(position: number, content: string): void;
  readonly size: number;
}

/** So much waits for the disk at most: all of a large file at its end would hold up whoever saves at that moment. */
const UNSYNCED = 32 * CHUNK;

/** A reader never sees half a file: it takes its name once it is whole and on the disk. */
export function atomicWriteFile(targetPath: string, write: (file: OpenFile) => void): string {
  const target = resolve(targetPath);
  mkdirSync(dirname(target), { recursive: true });
  const temporary = join(
    dirname(target),
    `.${basename(target)}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`,
  );
  let file: number | null = openSync(temporary, 'wx', 0o600);
  try {
    let size = 0;
    let synced = 0;
    const writeAt = (position: number, content: string | Buffer) => {
      const bytes = typeof content === 'string' ? Buffer.from(content) : content;
      for (let written = 0; written < bytes.length;) {
        written += writeSync(file!, bytes, written, bytes.length - written, position + written);
      }
      return bytes.length;
    };
    write({
      write(content) {
        size += writeAt(size, content);
        if (size - synced < UNSYNCED) return;
        fdatasyncSync(file!);
        synced = size;
      },
      writeAt,
      get size() {
        return size;
      },
    });
    fsyncSync(file);
    closeSync(file);
    file = null;
    moveFile(temporary, target);
    return target;
  } catch (error) {
    try {
      if (file !== null) closeSync(file);
    } catch {
      // The first error tells what went wrong.
    }
    removeFile(temporary);
    throw error;
  }
}
