/** Reads that would hold the others up run in a thread of their own, and their rows are sent as they come. */
import type { LongRead, Plan } from '../context.ts';
import { Cancelled } from '../locks.ts';
import type { Job, Told } from '../long-reads/messages.ts';
import type { Reading } from '../long-reads/threads.ts';
import { onlyReads, waitFor, type Waiting } from '../transactions.ts';
import { SqlError, type StoredValue } from '../types.ts';
import { bindings } from './bindings.ts';
import { countGiven, mostRows, wayOf, type Way } from './length.ts';
import type { Running } from './running.ts';

/**
 * Temporary tables, other databases, numbers given out in open transactions and what only the server can answer are out
 * of a thread's reach.
 */
const outOfReach =
  /\btemp\."|"db\d+"\."|"\$counters"|\b(?:object_id|object_name|col_length|next_value|server_\w+)\(|\bserver_(?:databases|files)\b/;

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

/** A query of a transaction under snapshot isolation. */
export function* readMoment({ long, writes }: Plan, running: Running): Waiting {
  const { server, owner, transactions, context } = running;
  const { name, catalogue } = context.database;
  const moment = transactions.moment!;
  if (!long || writes || outOfReach.test(long.sql)) throw onlyReads();
  if (!server.databases.withSnapshots.has(name)) {
    throw new SqlError(
      3952,
      `Snapshot isolation transaction failed accessing database '${name}' because snapshot isolation is not allowed in this database. Use ALTER DATABASE to allow snapshot isolation.`,
    );
  }
  moment.end = () => server.threads.forget(owner);
  const { version } = catalogue;
  const isSame = moment.version === null || moment.version === version;
  const place = moment.version === null ? 'first of a moment' : 'same moment';
  moment.version = version;
  if (isSame && (yield* read(long, version, running, place))) return;
  throw new SqlError(
    3961,
    `Snapshot isolation transaction failed in database '${name}' because the object accessed by the statement has been modified by a DDL statement in another concurrent transaction since the start of this transaction. It is disallowed because the metadata is not versioned.`,
  );
}

function* read(
  { sql, columns, finish }: LongRead,
  version: number,
  running: Running,
  sees: Job['sees'] = 'now',
): Waiting<boolean> {
  const { server, owner, context } = running;
  const { catalogue, path } = context.database;
  const types = columns && columns.map((column) => column.type);
  const reading = server.threads.read({ path, sql, values: { ...bindings(context) }, types, sees }, owner);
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
