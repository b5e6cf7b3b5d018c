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

/** Cuts an answer, or the part of it behind `before` packets, into packets ready for the socket. */
export function cutAnswer(data: Buffer, packetSize: number, before = 0, isEnd = true): Buffer {
  const room = packetSize - headLength;
  const count = Math.max(1, Math.ceil(data.length / room));
  const packets = Buffer.allocUnsafe(data.length + count * headLength);
  let at = 0;
  for (let i = 0; i < count; i++) {
    const from = i * room;
    const to = Math.min(from + room, data.length);
    const length = to - from + headLength;
    packets[at] = packetType.answer;
    packets[at + 1] = isEnd && i === count - 1 ? lastPacket : 0;
    packets.writeUInt16BE(length, at + 2);
    packets.writeUInt16BE(0, at + 4);
    packets[at + 6] = (before + i + 1) & 0xff;
    packets[at + 7] = 0;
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
  let rest: Buffer = Buffer.alloc(0);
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
    /** Whole packets; the rest goes with what follows. */
    part(data: Buffer): Promise<void> | null {
      const all = rest.length ? Buffer.concat([rest, data]) : data;
      const count = Math.floor(all.length / room);
      rest = all.subarray(count * room);
      if (count === 0) return null;
      const isTaken = socket.write(cutAnswer(all.subarray(0, count * room), packetSize, packets, false));
      packets += count;
      return isTaken || !waits || socket.destroyed ? null : clientTakes();
    },
    end(data: Buffer): void {
      const all = rest.length ? Buffer.concat([rest, data]) : data;
      socket.write(cutAnswer(all, packetSize, packets));
    },
  };
}
