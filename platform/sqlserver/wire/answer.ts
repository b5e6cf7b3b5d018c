/** Writes what a batch finds as the tokens of one answer. */
import { hostname } from 'node:os';
import type { Output, SqlError, StoredValue } from '../types.ts';
import { ByteWriter } from './bytes.ts';
import { collation, rowWriter, writeType } from './write-value.ts';

/**
 * The first byte of a token tells the client how to read what follows it.
 */
const token = {
  columns: 0x81,
  error: 0xaa,
  information: 0xab,
  change: 0xe3,
  returnStatus: 0x79,
  done: 0xfd,
  doneProcedure: 0xfe,
  doneInProcedure: 0xff,
} as const;

/**
 * Flags of one field, joined with `|`: a counted statement with another after it ends with 0x10 |
 * 0x01 = 0x11.
 */
const doneStatus = { more: 0x01, error: 0x02, count: 0x10, attention: 0x20 } as const;

export const change = { database: 1, language: 2, packetSize: 4, begin: 8, commit: 9, rollback: 10 } as const;

export interface Answer extends Output {
  changed(kind: number, now: string, before: string): void;
  /** The 8 bytes that name a transaction: begun, committed or rolled back. */
  transactionChanged(kind: number, number: bigint): void;
  collation(): void;
  raw(bytes: Buffer): void;
  /** Ends the answer and gives its bytes. */
  finish(returned?: number): Buffer;
  finishAttention(): Buffer;
}

const serverName = hostname();

/**
 * `procedure`: statements end with other tokens inside a call than in a plain batch. `sendPart` takes what is written
 * before the end is.
 */
export function newAnswer(
  procedure: boolean,
  sendPart: (part: Uint8Array[]) => Promise<void> | null = () => null,
): Answer {
  const writer = new ByteWriter(512);
  // `columns` must come before `row`: it puts in a writer for the types it has just announced.
  let writeRow = rowWriter([]);
  /** The last statement's end: whether more follows is known only when it does. */
  let pending: { status: number; count: number } | null = null;
  // Stays set until the end, so a later statement that succeeds can't hide an earlier error from
  // the final status.
  let failed = false;

  const writeDone = (kind: number, status: number, count: number): void => {
    writer.byte(kind);
    writer.uint16(status);
    writer.uint16(0);
    writer.uint64(BigInt(count));
  };
  // Whoever starts a new token calls this first, because that token proves that more follows.
  // After `done(3)` and `done()`, the first end goes out as 0x11 with count 3 and the second
  // waits.
  const flush = (): void => {
    if (!pending) return;
    writeDone(
      procedure ? token.doneInProcedure : token.done,
      pending.status | doneStatus.more,
      pending.count,
    );
    pending = null;
  };
  const message = (kind: number, number: number, severity: number, text: string, line = 1): void => {
    flush();
    // Built apart because its length in bytes goes before it. The size is a first guess; the
    // writer grows.
    const body = new ByteWriter(text.length * 2 + 64);
    body.int32(number);
    body.byte(1);
    body.byte(severity);
    // 4000 units take 8000 bytes, which keeps the whole body within its two-byte length.
    body.longText(text.slice(0, 4000));
    body.shortText(serverName);
    body.shortText('');
    body.uint32(line);
    const bytes = body.take();
    writer.byte(kind);
    writer.uint16(bytes.length);
    writer.bytes(bytes);
  };
  const sendError = (error: SqlError): void => {
    // Earlier errors go first, each after its own predecessors, so the client reads them in order
    // of occurrence.
    for (const earlier of error.preceding) sendError(earlier);
    message(token.error, error.number, error.severity, error.message, error.line);
  };

  return {
    columns(columns) {
      flush();
      writer.byte(token.columns);
      writer.uint16(columns.length);
      for (const column of columns) {
        writer.uint32(0);
        writer.uint16((column.nullable ? 1 : 0) | (column.identity ? 0x10 : 0));
        writeType(writer, column.type);
        writer.shortText(column.name);
      }
      writeRow = rowWriter(columns.map((column) => column.type));
    },
    row(values: StoredValue[]) {
      writeRow(writer, values);
    },
    rows(written) {
      // Taking the writer's bytes along keeps the column heads before their rows, and leaves
      // `finish` only what comes later.
      return sendPart([writer.take(), written]);
    },
    done(count) {
      flush();
      // A count of 0 still sets the flag, so "no rows" differs from a statement that counts
      // nothing.
      pending = { status: count === undefined ? 0 : doneStatus.count, count: count ?? 0 };
    },
    error(error) {
      sendError(error);
      pending = { status: doneStatus.error, count: 0 };
      failed = true;
    },
    message(text) {
      message(token.information, 0, 0, text);
    },
    changed(kind, now, before) {
      flush();
      writer.byte(token.change);
      // The kind and two length bytes make 3, then two bytes per unit: 'master' after '' gives 15.
      writer.uint16(3 + (now.length + before.length) * 2);
      writer.byte(kind);
      writer.shortText(now);
      writer.shortText(before);
    },
    transactionChanged(kind, number) {
      flush();
      writer.byte(token.change);
      writer.uint16(11);
      writer.byte(kind);
      // A begin carries its number as the new value and an empty old one; an end has them the
      // other way round.
      if (kind === change.begin) {
        writer.byte(8);
        writer.uint64(number);
        writer.byte(0);
      } else {
        writer.byte(0);
        writer.byte(8);
        writer.uint64(number);
      }
    },
    collation() {
      writer.byte(token.change);
      // Kind, length and empty old value take 3 bytes, so 8 holds for a collation of 5.
      writer.uint16(8);
      writer.byte(7);
      writer.byte(collation.length);
      writer.bytes(collation);
      writer.byte(0);
    },
    raw(bytes) {
      flush();
      writer.bytes(bytes);
    },
    finish(returned = 0) {
      if (procedure) {
        // The return status still follows, so even the last statement ends with the `more` flag.
        flush();
        writer.byte(token.returnStatus);
        writer.int32(returned);
        writeDone(token.doneProcedure, failed ? doneStatus.error : 0, 0);
      } else {
        // In a plain batch the waiting end closes the answer, without `more`. A batch without
        // statements gets an end with status 0.
        const { status, count } = pending ?? { status: 0, count: 0 };
        writeDone(token.done, status | (failed ? doneStatus.error : 0), count);
      }
      return writer.take();
    },
    finishAttention() {
      writeDone(token.done, doneStatus.attention, 0);
      return writer.take();
    },
  };
}
