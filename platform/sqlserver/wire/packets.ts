/** Messages travel as packets: 8 bytes of head, then data. Here they are joined, cut and sent. */
import type { Socket } from 'node:net';
import { ProtocolError } from './bytes.ts';

export const packetType = {
  batch: 0x01,
  procedure: 0x03,
  answer: 0x04,
  attention: 0x06,
  transaction: 0x0e,
  login: 0x10,
  prelogin: 0x12,
} as const;

const headLength = 8;
const lastPacket = 0x01;
const ignoreMessage = 0x02;

export interface Message {
  type: number;
  /** The sender gave up half-way: what it holds is not to be run. */
  ignored: boolean;
  data: Buffer;
}

export interface MessageJoiner {
  /** Takes what came from the socket and answers the messages that it completes. */
  push(chunk: Buffer): Message[];
}

/** `limit`: bytes that a message may hold. */
export function joinMessages(limit: number): MessageJoiner {
  let pending: Buffer[] = [];
  let pendingLength = 0;
  let parts: Buffer[] = [];
  let partsLength = 0;

  const joiner: MessageJoiner = {
    push(chunk) {
      pending.push(chunk);
      pendingLength += chunk.length;
      const messages: Message[] = [];
      if (pendingLength < headLength) return messages;

      let data = pending.length === 1 ? chunk : joinWhenComplete();
      while (data && data.length >= headLength) {
        const type = data.readUInt8(0);
        const status = data.readUInt8(1);
        const length = data.readUInt16BE(2);
        if (length < headLength) throw new ProtocolError('A packet is shorter than its head.');
        if (data.length < length) break;
        partsLength += length - headLength;
        if (partsLength > limit) throw new ProtocolError('The message is too large.');
        if (length > headLength) parts.push(data.subarray(headLength, length));
        data = data.subarray(length);
        if (status & lastPacket) {
          messages.push({
            type,
            ignored: (status & ignoreMessage) !== 0,
            data: parts.length === 1 ? parts[0]! : Buffer.concat(parts, partsLength),
          });
          parts = [];
          partsLength = 0;
        }
      }
      if (data) {
        pending = data.length ? [data] : [];
        pendingLength = data.length;
      }
      return messages;
    },
  };

  /** Joins what is pending once the packet at its front is whole, so that small pieces are not copied again and again. */
  function joinWhenComplete(): Buffer | null {
    if (pending[0]!.length < headLength) pending = [Buffer.concat(pending, pendingLength)];
    if (pendingLength < pending[0]!.readUInt16BE(2)) return null;
    return pending.length === 1 ? pending[0]! : Buffer.concat(pending, pendingLength);
  }

  return joiner;
}

function writeHead(packets: Buffer, at: number, length: number, number: number, isLast: boolean): void {
  packets[at] = packetType.answer;
  packets[at + 1] = isLast ? lastPacket : 0;
  packets.writeUInt16BE(length, at + 2);
  packets.writeUInt16BE(0, at + 4);
  packets[at + 6] = number & 0xff;
  packets[at + 7] = 0;
}

/** Cuts an answer, or what is left of it after `before` packets, into packets ready for the socket. */
export function cutAnswer(data: Buffer, packetSize: number, before = 0): Buffer {
  const room = packetSize - headLength;
  const count = Math.max(1, Math.ceil(data.length / room));
  const packets = Buffer.allocUnsafe(data.length + count * headLength);
  let at = 0;
  for (let i = 0; i < count; i++) {
    const from = i * room;
    const to = Math.min(from + room, data.length);
    const length = to - from + headLength;
    writeHead(packets, at, length, before + i + 1, i === count - 1);
    data.copy(packets, at + headLength, from, to);
    at += length;
  }
  return packets;
}

/** A client that takes nothing for so long gets the rest without being waited for: others need the thread. */
const longestWait = 10_000;

/** Sends one answer while it grows, no faster than the client takes it. */
export function sendInParts(socket: Socket, packetSize: number) {
  const room = packetSize - headLength;
  /** Less than a packet. */
  let rest: Uint8Array[] = [];
  let restLength = 0;
  let packets = 0;
  let waits = true;

  const clientTakes = (): Promise<void> =>
    new Promise((resolve) => {
      const timer = setTimeout(() => {
        waits = false;
        go();
      }, longestWait);
      const go = (): void => {
        clearTimeout(timer);
        socket.off('drain', go).off('close', go);
        resolve();
      };
      socket.on('drain', go).on('close', go);
    });

  return {
    /** Whole packets, without copying their rows; what is left goes with what follows. */
    part(data: Uint8Array[]): Promise<void> | null {
      socket.cork();
      for (const bytes of data) {
        let at = 0;
        while (restLength + bytes.length - at >= room) {
          const head = Buffer.allocUnsafe(headLength);
          writeHead(head, 0, packetSize, ++packets, false);
          const end = at + room - restLength;
          for (const piece of [head, ...rest, bytes.subarray(at, end)]) socket.write(piece);
          rest = [];
          restLength = 0;
          at = end;
        }
        rest.push(bytes.subarray(at));
        restLength += bytes.length - at;
      }
      socket.uncork();
      return socket.writableNeedDrain && waits && !socket.destroyed ? clientTakes() : null;
    },
    end(data: Buffer): void {
      socket.write(cutAnswer(restLength ? Buffer.concat([...rest, data]) : data, packetSize, packets));
    },
  };
}
