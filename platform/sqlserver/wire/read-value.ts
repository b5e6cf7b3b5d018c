/** Parameters as they arrive: a type, then a value. */
import { SqlError, type SqlType, type StoredValue } from '../types.ts';
import { ProtocolError, type ByteReader } from './bytes.ts';
import { daysBefore1900, storedDate, storedInstant } from './dates.ts';

/**
 * Turns the bytes of one parameter into a type and a stored value. The type's code and its details
 * are read first and yield a decoder, which then continues on the same reader; as the reader only
 * moves forward, each branch must consume exactly its own details or the value is read from the
 * wrong place. NULL becomes null, whole numbers become bigint, and dates become the text that the
 * database stores. An unknown type is a SqlError, while a number of impossible length is a
 * ProtocolError.
 */
const inPieces = 0xffff;
const latin = new TextDecoder('windows-1252');

interface ReadType {
  type: SqlType;
  value(reader: ByteReader): StoredValue;
}

/** Values after a length of one byte; 0 is NULL. */
const sized =
  (read: (reader: ByteReader, length: number) => StoredValue) =>
  (reader: ByteReader): StoredValue => {
    const length = reader.byte();
    return length === 0 ? null : read(reader, length);
  };

/**
 * A single byte is read without a sign, as TINYINT runs from 0 to 255; the longer forms are
 * signed.
 */
function wholeNumber(reader: ByteReader, length: number): bigint {
  if (length === 1) return BigInt(reader.byte());
  if (length === 2) return BigInt(reader.int16());
  if (length === 4) return BigInt(reader.int32());
  if (length === 8) return reader.int64();
  throw new ProtocolError('A whole number has an impossible length.');
}

/**
 * A sign byte, where 0 means negative, then the magnitude with its lowest byte first. The scale is
 * not applied: 12.34 with scale 2 arrives as 01 d2 04 00 00 and becomes 1234n. What doesn't fit
 * into 64 signed bits is returned as decimal text.
 */
function exactNumber(reader: ByteReader, length: number): StoredValue {
  const positive = reader.byte() !== 0;
  const bytes = reader.bytes(length - 1);
  let magnitude = 0n;
  for (let i = bytes.length - 1; i >= 0; i--) magnitude = (magnitude << 8n) | BigInt(bytes[i]!);
  const value = positive ? magnitude : -magnitude;
  return BigInt.asIntN(64, value) === value ? value : String(value);
}

/**
 * Two layouts, told apart by the maximum in the type. A short value has a length of two bytes,
 * where 0xffff is NULL; a MAX value has a total of eight bytes and then pieces, each with its own
 * length.
 */
function long(reader: ByteReader, maximum: number): Buffer | null {
  if (maximum !== inPieces) {
    const length = reader.uint16();
    return length === 0xffff ? null : reader.bytes(length);
  }
  // The total serves only to recognise NULL. The end is found by the piece of length 0, so a
  // sender that doesn't know the total is understood too.
  if (reader.uint64() === 0xffffffffffffffffn) return null;
  const pieces: Buffer[] = [];
  for (let length = reader.uint32(); length !== 0; length = reader.uint32())
    pieces.push(reader.bytes(length));
  return pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces);
}

/** Units of 100 ns from a time that was sent with `scale` decimals. */
function ticks(reader: ByteReader, scale: number): number {
  // The time takes fewer bytes when it has fewer decimals. With scale 3, 1.5 seconds arrive as
  // 1500 in four bytes and become 1500 * 10^4 = 15,000,000 ticks.
  const bytes = scale <= 2 ? 3 : scale <= 4 ? 4 : 5;
  return reader.bytes(bytes).readUIntLE(0, bytes) * 10 ** (7 - scale);
}

const day = (reader: ByteReader): number => reader.bytes(3).readUIntLE(0, 3);

function readType(reader: ByteReader): ReadType {
  const code = reader.byte();
  switch (code) {
    case 0x26: {
      const length = reader.byte();
      // Lengths 1 and 2 both become SMALLINT, which holds all values of either.
      const name = length === 8 ? 'bigint' : length === 4 ? 'int' : 'smallint';
      return { type: { name }, value: sized(wholeNumber) };
    }
    case 0x68:
      // The maximum length is not needed, as each value brings its own.
      reader.skip(1);
      return { type: { name: 'bit' }, value: sized((from) => (from.byte() === 0 ? 0n : 1n)) };
    case 0x6d:
      reader.skip(1);
      return {
        type: { name: 'float' },
        value: sized((from, length) => (length === 4 ? from.bytes(4).readFloatLE(0) : from.double())),
      };
    case 0x6a:
    case 0x6c: {
      reader.skip(1);
      const precision = reader.byte();
      // The scale follows the precision on the wire, so the precision has to be read in a
      // statement before this one.
      return { type: { name: 'numeric', precision, scale: reader.byte() }, value: sized(exactNumber) };
    }
    case 0xe7:
    case 0xef: {
      const maximum = reader.uint16();
      // Five bytes of collation: the text is UTF-16 whatever they say.
      reader.skip(5);
      // The maximum is in bytes, the type's length in characters: 8000 becomes 4000. A maximum of
      // 0 becomes 1, the shortest length that a type is given here.
      return {
        type: { name: 'nvarchar', length: maximum === inPieces ? 'max' : Math.max(1, maximum / 2) },
        value: (from) => long(from, maximum)?.toString('utf16le') ?? null,
      };
    }
    // The long texts of old, which FreeTDS still sends.
    case 0x63:
    case 0x23: {
      const isWide = code === 0x63;
      // Four bytes of maximum length and five of collation.
      reader.skip(9);
      return {
        type: { name: isWide ? 'nvarchar' : 'varchar', length: 'max' },
        value(from) {
          const length = from.uint32();
          if (length === 0xffffffff) return null;
          const bytes = from.bytes(length);
          return isWide ? bytes.toString('utf16le') : latin.decode(bytes);
        },
      };
    }
    case 0xa7:
    case 0xaf: {
      const maximum = reader.uint16();
      reader.skip(5);
      return {
        type: { name: 'varchar', length: maximum === inPieces ? 'max' : Math.max(1, maximum) },
        value(from) {
          const bytes = long(from, maximum);
          return bytes && latin.decode(bytes);
        },
      };
    }
    case 0xa5:
    case 0xad: {
      const maximum = reader.uint16();
      return {
        type: { name: 'varbinary', length: maximum === inPieces ? 'max' : Math.max(1, maximum) },
        value: (from) => long(from, maximum),
      };
    }
    case 0x28:
      return { type: { name: 'date' }, value: sized((from) => storedDate(day(from))) };
    case 0x2a: {
      const scale = reader.byte();
      return {
        type: { name: 'datetime2' },
        value: sized((from) => {
          // The time comes before the day, while storedInstant takes the day first. Reading both
          // inside the call would swap them.
          const time = ticks(from, scale);
          return storedInstant(day(from), time);
        }),
      };
    }
    case 0x2b: {
      const scale = reader.byte();
      return {
        type: { name: 'datetimeoffset' },
        value: sized((from) => {
          const time = ticks(from, scale);
          const days = day(from);
          from.skip(2); // the instant is sent in UTC; the offset is for display only
          return storedInstant(days, time);
        }),
      };
    }
    case 0x6f:
      if (reader.byte() !== 8) throw unsupported('smalldatetime');
      return {
        type: { name: 'datetime' },
        value: sized((from) => {
          const days = from.int32() + daysBefore1900;
          // DATETIME counts in 300ths of a second: 1 becomes 3 ms, 2 becomes 7 ms and 300 becomes
          // 1000 ms. Rounding to whole milliseconds gives the usual endings 0, 3 and 7.
          const milliseconds = Math.round((from.uint32() * 10) / 3);
          return storedInstant(days, milliseconds * 10_000);
        }),
      };
    default:
      throw unsupported(`0x${code.toString(16).padStart(2, '0')}`);
  }
}

function unsupported(type: string): SqlError {
  return new SqlError(8009, `The incoming parameter has the unsupported data type ${type}.`);
}

export function readTypedValue(reader: ByteReader): { type: SqlType; value: StoredValue } {
  const { type, value } = readType(reader);
  return { type, value: value(reader) };
}
