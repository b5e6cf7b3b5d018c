/**
 * A thread that reads beside the one that serves everybody: one statement at a time, on a connection of its own, and
 * a little ahead of the client.
 */
import { parentPort } from 'node:worker_threads';
import Sqlite from 'better-sqlite3';
import type { SqlType, StoredValue } from '../types.ts';
import { registerFunctions } from '../values/register.ts';
import { ByteWriter } from '../wire/bytes.ts';
import { rowWriter } from '../wire/write-value.ts';
import { momentGone, toFailure, type Job, type Order, type Rows, type Told } from './messages.ts';

const partsAhead = 2;
/** Bytes. The first rows are sent soon. */
const firstPart = 32 * 1024;
const largestPart = 256 * 1024;
const valuesTogether = 1000;
const mostStatements = 300;
/** Kilobytes. With 32,000 the stock of 500,000 movements takes three times as long. */
const pageMemory = 256_000;

type Row = StoredValue[];
type Part = Omit<Rows, 'kind'>;

interface OpenFile {
  path: string;
  sqlite: Sqlite.Database;
  statements: Map<string, Sqlite.Statement<[Job['values']], Row>>;
}

interface Reading {
  rows: IterableIterator<Row>;
  takePart(): Part;
}

const port = parentPort!;
let file: OpenFile | null = null;
let reading: Reading | null = null;
let partsFree = 0;
/** More reads of the same moment will follow. */
let keepsMoment = false;

function tell(told: Told): void {
  port.postMessage(told, told.kind === 'rows' ? [told.written.buffer as ArrayBuffer] : []);
}

port.on('message', (order: Order) => {
  try {
    if (order.kind === 'read') {
      partsFree = partsAhead;
      begin(order.job);
      sendParts();
    } else if (order.kind === 'more') {
      partsFree += 1;
      sendParts();
    } else {
      keepsMoment = false;
      end();
      if (order.kind === 'close') closeFile();
      tell({ kind: 'free' });
    }
  } catch (error) {
    end();
    tell({ kind: 'failed', failure: toFailure(error) });
  }
});

function begin({ path, sql, values, types, sees }: Job): void {
  const { sqlite, statements } = openFile(path);
  keepsMoment = sees !== 'now';
  if (sees !== 'same moment') sqlite.exec('begin; select 1 from "$objects" limit 1');
  else if (!sqlite.inTransaction) throw momentGone();
  tell({ kind: 'begun' });
  let statement = statements.get(sql);
  if (!statement) {
    if (statements.size === mostStatements) statements.clear();
    statement = sqlite.prepare<[Job['values']], Row>(sql).raw().safeIntegers();
    statements.set(sql, statement);
  }
  const rows = statement.iterate(values);
  reading = {
    rows,
    takePart: types ? writtenPart(rows, types) : () => valuesPart(rows),
  };
}

function sendParts(): void {
  while (reading && partsFree > 0) {
    partsFree -= 1;
    const part = reading.takePart();
    if (part.isLast) end();
    tell({ kind: 'rows', ...part });
  }
}

function end(): void {
  reading?.rows.return?.();
  reading = null;
  if (file?.sqlite.inTransaction && !keepsMoment) file.sqlite.exec('rollback');
}

function writtenPart(rows: Iterator<Row>, types: SqlType[]): () => Part {
  const write = rowWriter(types);
  let size = firstPart;
  return () => {
    const writer = new ByteWriter(size + 4096);
    let count = 0;
    let next = rows.next();
    for (; !next.done; next = rows.next()) {
      write(writer, next.value);
      count += 1;
      if (writer.at >= size) break;
    }
    size = largestPart;
    return { written: writer.take(), values: [], count, isLast: Boolean(next.done) };
  };
}

function valuesPart(rows: Iterator<Row>): Part {
  const values: Row[] = [];
  let next = rows.next();
  for (; !next.done; next = rows.next()) {
    values.push(next.value);
    if (values.length === valuesTogether) break;
  }
  return { written: new Uint8Array(), values, count: values.length, isLast: Boolean(next.done) };
}

function openFile(path: string): OpenFile {
  if (file?.path === path) return file;
  closeFile();
  const sqlite = new Sqlite(path, { readonly: true, fileMustExist: true, timeout: 10_000 });
  file = { path, sqlite, statements: new Map() };
  sqlite.pragma('temp_store = memory');
  // Mapped into memory, a page that the disk can't read would end the whole server.
  sqlite.pragma(`cache_size = -${pageMemory}`);
  registerFunctions(sqlite);
  return file;
}

function closeFile(): void {
  file?.sqlite.close();
  file = null;
}
