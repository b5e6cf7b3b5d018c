/** Columns as they are sent: a type in the head of the result, then one value a row. */
import type { SqlType, StoredValue } from '../types.ts';
import type { ByteWriter } from './bytes.ts';
import { dayNumber, daysBefore1900, ticksOfDay } from './dates.ts';

/** SQL_Latin1_General_CP1_CI_AS */
export const collation = Buffer.from([0x09, 0x04, 0xd0, 0x00, 0x34]);

const inPieces = 0xffff;
/**
 * A sign byte and 4, 8, 12 or 16 bytes of magnitude, by the precision.
 */
const numericLength = (precision: number): number =>
  precision <= 9 ? 5 : precision <= 19 ? 9 : precision <= 28 ? 13 : 17;

/** Bytes of a text or binary type; longer ones travel in pieces. */
function maximumBytes(type: SqlType & { length: number | 'max' }): number {
  // NVARCHAR takes two bytes a character: 4000 characters make 8000 bytes and still go at once,
  // 4001 make 8002 and go in pieces. A length of 0 is announced as 1.
  const bytes = type.length === 'max' ? inPieces : type.length * (type.name === 'nvarchar' ? 2 : 1);
  return bytes > 8000 ? inPieces : Math.max(bytes, 1);
}

/**
 * The codes are those of the nullable forms, whose values carry their own length. What is
 * announced here must agree with what valueWriter writes for the same type: a client reads the
 * rows by it, and one wrong length shifts everything after it.
 */
export function writeType(writer: ByteWriter, type: SqlType): void {
  switch (type.name) {
    case 'bit':
      return writer.bytes(Buffer.from([0x68, 1]));
    case 'smallint':
      return writer.bytes(Buffer.from([0x26, 2]));
    case 'int':
      return writer.bytes(Buffer.from([0x26, 4]));
    case 'bigint':
      return writer.bytes(Buffer.from([0x26, 8]));
    case 'float':
      return writer.bytes(Buffer.from([0x6d, 8]));
    case 'numeric':
      return writer.bytes(Buffer.from([0x6c, numericLength(type.precision), type.precision, type.scale]));
    case 'date':
      return writer.byte(0x28);
    case 'datetime':
      return writer.bytes(Buffer.from([0x6f, 8]));
    case 'datetime2':
      // The 7 is the number of decimals, which makes the time five bytes long, as `instant` writes
      // it.
      return writer.bytes(Buffer.from([0x2a, 7]));
    case 'datetimeoffset':
      // Without zones the column is announced as DATETIME2, and valueWriter leaves out the two
      // bytes of offset to match.
      return writer.bytes(Buffer.from([knowsZones ? 0x2b : 0x2a, 7]));
    case 'nvarchar':
    case 'varchar':
      writer.byte(type.name === 'nvarchar' ? 0xe7 : 0xa7);
      writer.uint16(maximumBytes(type));
      // Texts are followed by their collation; binary columns have none.
      return writer.bytes(collation);
    case 'varbinary':
      writer.byte(0xa5);
      return writer.uint16(maximumBytes(type));
  }
}

/** FreeTDS, over which the Windows driver is tried, ends its program on a DATETIMEOFFSET. */
const knowsZones = process.env['MSSQL_WITHOUT_ZONES'] !== '1';

export type ValueWriter = (writer: ByteWriter, value: StoredValue) => void;

const whole =
  (length: 2 | 4 | 8): ValueWriter =>
  (writer, value) => {
    // Room for the longest case, a length byte and eight of value, because the lines below write
    // to the buffer directly.
    writer.reserve(9);
    const { buffer } = writer;
    if (value === null) {
      buffer[writer.at++] = 0;
      return;
    }
    buffer[writer.at++] = length;
    if (length === 8) writer.at = buffer.writeBigInt64LE(BigInt(value as bigint), writer.at);
    else {
      const number = Number(value);
      // A buffer keeps the low eight bits of what it is given, so shifting also gives the right
      // bytes for negative numbers: -2 becomes fe ff.
      buffer[writer.at++] = number;
      buffer[writer.at++] = number >> 8;
      if (length === 4) {
        buffer[writer.at++] = number >> 16;
        buffer[writer.at++] = number >> 24;
      }
    }
  };

/**
 * The counterpart of exactNumber: length, sign byte, then the magnitude from its lowest byte,
 * filled up to the fixed length of the column. The value is already a whole number of the last
 * decimal, so the scale plays no part.
 */
const exact =
  (length: number): ValueWriter =>
  (writer, value) => {
    writer.reserve(length + 1);
    const { buffer } = writer;
    if (value === null) {
      buffer[writer.at++] = 0;
      return;
    }
    buffer[writer.at++] = length;
    const end = writer.at + length;
    // Text stands for numbers beyond 64 bits. MAX_VALUE is no safe integer, so it sends them to
    // the slower way with BigInt below without losing digits here.
    const number = typeof value === 'string' ? Number.MAX_VALUE : Number(value);
    if (Number.isSafeInteger(number)) {
      const magnitude = Math.abs(number);
      buffer[writer.at] = number < 0 ? 0 : 1;
      // Bit operators would cut the number to 32 bits, so it is split by division: 4,294,967,301
      // gives 5 for the low half and 1 for the high one.
      buffer.writeUInt32LE(magnitude % 0x1_0000_0000, writer.at + 1);
      // A length of 5 has room for the low half only; a high half would run into the next value.
      if (length > 5) buffer.writeUInt32LE(Math.floor(magnitude / 0x1_0000_0000), writer.at + 5);
      if (length > 9) buffer.fill(0, writer.at + 9, end);
    } else {
      const signed = BigInt(value as bigint | string);
      let magnitude = signed < 0n ? -signed : signed;
      buffer[writer.at] = signed < 0n ? 0 : 1;
      for (let at = writer.at + 1; at < end; at++) {
        buffer[at] = Number(magnitude & 0xffn);
        magnitude >>= 8n;
      }
    }
    writer.at = end;
  };

/**
 * The total, one piece that holds everything, and a length of 0 as the end. Three bytes thus take
 * 8 + 4 + 3 + 4 = 19.
 */
const inPiecesOf =
  (bytesOf: (value: StoredValue) => Uint8Array): ValueWriter =>
  (writer, value) => {
    if (value === null) return writer.uint64(0xffffffffffffffffn);
    const bytes = bytesOf(value);
    writer.uint64(BigInt(bytes.length));
    // An empty value has no piece: its length of 0 would already be the end, and the one below
    // would be read as part of the next column.
    if (bytes.length) {
      writer.uint32(bytes.length);
      writer.bytes(bytes);
    }
    writer.uint32(0);
  };

/**
 * 0xffff can stand for NULL because types of more than 8000 bytes go in pieces instead.
 */
const atOnceOf =
  (bytesOf: (value: StoredValue) => Uint8Array): ValueWriter =>
  (writer, value) => {
    if (value === null) return writer.uint16(0xffff);
    const bytes = bytesOf(value);
    writer.uint16(bytes.length);
    writer.bytes(bytes);
  };

/**
 * Does what atOnceOf does, but without a buffer for each value: the bytes in UTF-16 are twice the
 * text's length, so `abc` gives 6.
 */
const shortText: ValueWriter = (writer, value) => {
  if (value === null) return writer.uint16(0xffff);
  const text = value as string;
  writer.uint16(text.length * 2);
  writer.text(text);
};

const wideBytes = (value: StoredValue): Uint8Array => Buffer.from(value as string, 'utf16le');
/** VARCHAR holds plain literals only: whatever is no Latin letter has been refused before. */
const narrowBytes = (value: StoredValue): Uint8Array => Buffer.from(value as string, 'latin1');
const plainBytes = (value: StoredValue): Uint8Array => value as Uint8Array;

/**
 * Five bytes of ticks, then three of days. For 13:45:00.1234567 the ticks are 49,500 * 10,000,000
 * + 1,234,567 = 495,001,234,567; a whole day has 864,000,000,000, which five bytes still hold.
 */
const instant =
  (length: 8 | 10): ValueWriter =>
  (writer, value) => {
    writer.reserve(length + 1);
    if (value === null) {
      writer.buffer[writer.at++] = 0;
      return;
    }
    writer.buffer[writer.at++] = length;
    writer.at = writer.buffer.writeUIntLE(ticksOfDay(value as string), writer.at, 5);
    writer.at = writer.buffer.writeUIntLE(dayNumber(value as string), writer.at, 3);
    // The offset in minutes. It is 0 because the instant is sent in UTC.
    if (length === 10) writer.at = writer.buffer.writeInt16LE(0, writer.at);
  };

/** What writes the values of one column; chosen once per result. */
function valueWriter(type: SqlType): ValueWriter {
  switch (type.name) {
    case 'bit':
      return (writer, value) => {
        writer.reserve(2);
        if (value === null) writer.buffer[writer.at++] = 0;
        else {
          writer.buffer[writer.at++] = 1;
          writer.buffer[writer.at++] = Number(value);
        }
      };
    case 'smallint':
      return whole(2);
    case 'int':
      return whole(4);
    case 'bigint':
      return whole(8);
    case 'float':
      return (writer, value) => {
        writer.reserve(9);
        if (value === null) {
          writer.buffer[writer.at++] = 0;
          return;
        }
        writer.buffer[writer.at++] = 8;
        writer.at = writer.buffer.writeDoubleLE(Number(value), writer.at);
      };
    case 'numeric':
      return exact(numericLength(type.precision));
    case 'date':
      return (writer, value) => {
        writer.reserve(4);
        if (value === null) {
          writer.buffer[writer.at++] = 0;
          return;
        }
        writer.buffer[writer.at++] = 3;
        writer.at = writer.buffer.writeUIntLE(dayNumber(value as string), writer.at, 3);
      };
    case 'datetime':
      return (writer, value) => {
        if (value === null) return writer.byte(0);
        writer.byte(8);
        // Signed, as days before 1900 are negative: 1899-12-31 is -1.
        writer.int32(dayNumber(value as string) - daysBefore1900);
        // From ticks to 300ths of a second: one second, 10,000,000 ticks, becomes 300. 7 ms are
        // 70,000 ticks, so 2.1 is rounded to 2, which is read back as 7 ms.
        writer.uint32(Math.round((ticksOfDay(value as string) * 3) / 100_000));
      };
    case 'datetime2':
      return instant(8);
    case 'datetimeoffset':
      return instant(knowsZones ? 10 : 8);
    case 'nvarchar':
      // The same test as in writeType, so that the layout of the values follows the length that
      // was announced.
      return maximumBytes(type) === inPieces ? inPiecesOf(wideBytes) : shortText;
    case 'varchar':
      return maximumBytes(type) === inPieces ? inPiecesOf(narrowBytes) : atOnceOf(narrowBytes);
    case 'varbinary':
      return maximumBytes(type) === inPieces ? inPiecesOf(plainBytes) : atOnceOf(plainBytes);
  }
}

const rowToken = 0xd1;

/** What writes whole rows of one result. */
export function rowWriter(types: SqlType[]): (writer: ByteWriter, values: StoredValue[]) => void {
  const writers = types.map(valueWriter);
  return (writer, values) => {
    writer.byte(rowToken);
    // This kind of row has no list of its NULLs, so each column writes something even for null.
    for (let i = 0; i < writers.length; i++) writers[i]!(writer, values[i]!);
  };
}
