/** Reads that would hold the others up run in a thread of their own, and their rows are sent as they come. */
import type { LongRead, Plan } from '../context.ts';
import { Cancelled } from '../locks.ts';
import type { Told } from '../long-reads/messages.ts';
import type { Reading } from '../long-reads/threads.ts';
import { waitFor, type Waiting } from '../transactions.ts';
import type { StoredValue } from '../types.ts';
import { bindings } from './bindings.ts';
import { countGiven, mostRows, wayOf, type Way } from './length.ts';
import type { Running } from './running.ts';

/** Temporary tables, other databases and what only the server can answer are out of a thread's reach. */
const outOfReach = /\btemp\."|"db\d+"\."|\b(?:object_id|object_name|col_length|next_value|server_\w+)\b/;

/** Null: not for threads. */
const ways = new WeakMap<LongRead, Way | null>();

export function isLong({ long, reads }: Plan, { server, owner, context }: Running): boolean {
  if (!long || !reads.length || !server.threads.areThere || context.triggerLevel > 0) return false;
  let way = ways.get(long);
  if (way === undefined) {
    way = outOfReach.test(long.sql) ? null : wayOf(long.sql, bindings(context), context.database);
    ways.set(long, way);
  }
  if (!way) return false;
  const given = way.takesList ? countGiven(context.variables.values()) : 1;
  if (!server.threads.isFor(mostRows(way, given, context.database, server.threads))) return false;
  // What a transaction has changed is seen on its own connection only.
  return !server.locks.hasChanged(owner, reads);
}

/** False: the schema has changed before the read began, so the statement has to be compiled again. */
export function* readApart({ long, writes }: Plan, running: Running): Waiting<boolean> {
  const { transactions, context } = running;
  const { version } = context.database.catalogue;
  if (!writes) return yield* read(long!, version, running);
  let isDone = false;
  // A hint asks for the write turn.
  yield* transactions.alone(context.database, context.session.lockTimeout, function* () {
    isDone = yield* read(long!, version, running);
  });
  return isDone;
}

function* read({ sql, columns, finish }: LongRead, version: number, running: Running): Waiting<boolean> {
  const { server, owner, context } = running;
  const { catalogue, path } = context.database;
  const types = columns && columns.map((column) => column.type);
  const reading = server.threads.read({ path, sql, values: { ...bindings(context) }, types }, owner);
  try {
    yield* nextOf(reading); // It has begun: what is committed from now on isn't seen.
    if (catalogue.version !== version) return false;
    let count = 0;
    let last: StoredValue[] | undefined;
    for (let isLast = false; !isLast;) {
      const rows = yield* nextOf(reading);
      if (rows.kind !== 'rows') continue;
      if (columns && count === 0) context.output.columns(columns);
      const taken = columns && context.output.rows(rows.written);
      if (taken) yield* waitFor(Promise.race([taken, reading.cancelled]));
      reading.taken();
      count += rows.count;
      last = rows.values.at(-1) ?? last;
      ({ isLast } = rows);
    }
    finish(context, count, last);
    return true;
  } finally {
    reading.end();
  }
}

function* nextOf(reading: Reading): Waiting<Told> {
  const told = yield* waitFor(reading.next());
  if (!told) throw new Cancelled();
  return told;
}
