/** Reading and writing the protocol's little-endian fields. */

const nothing = Buffer.alloc(0);

/** Grows as it is written; `take` hands the bytes over and starts anew. */
export class ByteWriter {
  buffer: Buffer;
  at = 0;

  constructor(size = 256) {
    this.buffer = Buffer.allocUnsafe(size);
  }

  /** Makes room for `bytes` more; writers of many small fields call it once. */
  reserve(bytes: number): void {
    if (this.at + bytes <= this.buffer.length) return;
    const larger = Buffer.allocUnsafe(Math.max(this.buffer.length * 2, this.at + bytes));
    this.buffer.copy(larger, 0, 0, this.at);
    this.buffer = larger;
  }

  byte(value: number): void {
    this.reserve(1);
    this.buffer[this.at++] = value;
  }

  uint16(value: number): void {
    this.reserve(2);
    this.at = this.buffer.writeUInt16LE(value, this.at);
  }

  uint32(value: number): void {
    this.reserve(4);
    this.at = this.buffer.writeUInt32LE(value, this.at);
  }

  int32(value: number): void {
    this.reserve(4);
    this.at = this.buffer.writeInt32LE(value, this.at);
  }

  uint64(value: bigint): void {
    this.reserve(8);
    this.at = this.buffer.writeBigUInt64LE(value, this.at);
  }

  bytes(value: Uint8Array): void {
    this.reserve(value.length);
    this.buffer.set(value, this.at);
    this.at += value.length;
  }

  /** UTF-16 text without a length. */
  text(value: string): void {
    const { length } = value;
    this.reserve(length * 2);
    if (length > 24) {
      this.at += this.buffer.write(value, this.at, 'utf16le');
      return;
    }
    // A call into the runtime costs more than a short text.
    const { buffer } = this;
    let { at } = this;
    for (let i = 0; i < length; i++) {
      const unit = value.charCodeAt(i);
      buffer[at++] = unit;
      buffer[at++] = unit >> 8;
    }
    this.at = at;
  }

  /** Text after its length in one byte. */
  shortText(value: string): void {
    const cut = value.slice(0, 255);
    this.byte(cut.length);
    this.text(cut);
  }

  /** Text after its length in two bytes. */
  longText(value: string): void {
    this.uint16(value.length);
    this.text(value);
  }

  take(): Buffer {
    const written = this.buffer.subarray(0, this.at);
    this.buffer = nothing;
    this.at = 0;
    return written;
  }
}

/** A message that breaks the protocol. Its connection is closed; no other session notices. */
export class ProtocolError extends Error {
  override name = 'ProtocolError';
}

/** Reads forward and refuses to pass the end. */
export class ByteReader {
  readonly buffer: Buffer;
  at: number;

  constructor(buffer: Buffer, at = 0) {
    this.buffer = buffer;
    this.at = at;
  }

  get left(): number {
    return this.buffer.length - this.at;
  }

  private step(bytes: number): number {
    const { at } = this;
    if (bytes < 0 || at + bytes > this.buffer.length) throw new ProtocolError('The message ends too early.');
    this.at = at + bytes;
    return at;
  }

  skip(bytes: number): void {
    this.step(bytes);
  }
  byte(): number {
    return this.buffer.readUInt8(this.step(1));
  }
  uint16(): number {
    return this.buffer.readUInt16LE(this.step(2));
  }
  int16(): number {
    return this.buffer.readInt16LE(this.step(2));
  }
  uint32(): number {
    return this.buffer.readUInt32LE(this.step(4));
  }
  int32(): number {
    return this.buffer.readInt32LE(this.step(4));
  }
  int64(): bigint {
    return this.buffer.readBigInt64LE(this.step(8));
  }
  uint64(): bigint {
    return this.buffer.readBigUInt64LE(this.step(8));
  }
  double(): number {
    return this.buffer.readDoubleLE(this.step(8));
  }
  bytes(length: number): Buffer {
    const at = this.step(length);
    return this.buffer.subarray(at, at + length);
  }
  /** UTF-16 text of so many units. */
  text(units: number): string {
    const at = this.step(units * 2);
    return this.buffer.toString('utf16le', at, at + units * 2);
  }
  shortText(): string {
    return this.text(this.byte());
  }
}
