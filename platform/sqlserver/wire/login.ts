/** The two messages that open a connection. */
import type { Credentials } from '../sign-in.ts';
import { ByteReader, ByteWriter, ProtocolError } from './bytes.ts';

/**
 * Answers the client's opening message, takes the credentials out of its login, and builds the
 * token that confirms the login. The functions share no state and only turn bytes into values or
 * values into bytes; sending is left to the caller. Numbers in the answers have mixed byte order,
 * as the protocol wants it.
 */
const encryptionNotSupported = 2;

/** Version 13.0.5026, no encryption, no second active result set. */
export function preloginAnswer(): Buffer {
  const options: [code: number, value: number[]][] = [
    [0, [13, 0, 5026 >> 8, 5026 & 0xff, 0, 0]],
    [1, [encryptionNotSupported]],
    [2, [0]],
    [3, []],
    [4, [0]],
  ];
  const head: number[] = [];
  const values: number[] = [];
  // Each option takes five bytes of head, and 0xff ends the list: 5 * 5 + 1 = 26. Offsets count
  // from the start of the answer, so the first value stands at 26 and the second, after six bytes,
  // at 32.
  const headLength = options.length * 5 + 1;
  for (const [code, value] of options) {
    const offset = headLength + values.length;
    head.push(code, offset >> 8, offset & 0xff, 0, value.length);
    values.push(...value);
  }
  return Buffer.from([...head, 0xff, ...values]);
}

export function readLogin(data: Buffer): Credentials {
  const fixedLength = 94;
  if (data.length < fixedLength || data.readUInt32LE(0) > data.length) {
    throw new ProtocolError('The login message is incomplete.');
  }
  // The fixed part holds an offset and a length for each text. The length counts UTF-16 units,
  // hence the doubling.
  const field = (at: number): Buffer => {
    const length = data.readUInt16LE(at + 2) * 2;
    return length === 0 ? Buffer.alloc(0) : new ByteReader(data, data.readUInt16LE(at)).bytes(length);
  };
  const text = (at: number): string => field(at).toString('utf16le');
  const password = Buffer.from(field(44));
  for (let i = 0; i < password.length; i++) {
    // The client swaps the halves of each byte and then XORs it with 0xa5; this goes backwards. An
    // `a`, 0x61, arrives as 0xb3: the XOR gives 0x16, the swap 0x61.
    const byte = password[i]! ^ 0xa5;
    password[i] = ((byte << 4) | (byte >> 4)) & 0xff;
  }
  return {
    user: text(40),
    password: password.toString('utf16le'),
    database: text(68),
  };
}

const protocolVersion = 0x74000004;

export function loginAcknowledgement(): Buffer {
  const body = new ByteWriter(64);
  body.byte(1);
  body.reserve(4);
  body.at = body.buffer.writeUInt32BE(protocolVersion, body.at);
  body.shortText('Microsoft SQL Server');
  body.bytes(Buffer.from([13, 0, 5026 >> 8, 5026 & 0xff]));
  // The body is finished first, since the token states its length before it.
  const data = body.take();
  const token = new ByteWriter(data.length + 3);
  token.byte(0xad);
  token.uint16(data.length);
  token.bytes(data);
  return token.take();
}
