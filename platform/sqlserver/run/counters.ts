/**
 * Identity columns and sequences. The last value given lives in memory and goes into the file with the statement
 * that used it; a rollback takes the row back but not the memory, so the number is written once more afterwards.
 */
import type Sqlite from 'better-sqlite3';
import type { Catalogue, TableInfo } from '../check/catalogue.ts';
import type { ExecutionContext, OpenDatabase } from '../context.ts';
import { afterOpenTransaction } from '../transactions.ts';
import { SqlError, type SqlType } from '../types.ts';

const limits: Partial<Record<SqlType['name'], bigint>> = {
  smallint: 2n ** 15n,
  int: 2n ** 31n,
  bigint: 2n ** 63n,
};

/** The first value above the type's range. */
function wholeLimit(type: SqlType): bigint {
  return type.name === 'numeric' ? 10n ** BigInt(type.precision) : (limits[type.name] ?? 2n ** 63n);
}

function next(catalogue: Catalogue, id: number, first: bigint, increment: bigint): bigint {
  const last = catalogue.counters.get(id) ?? null;
  const value = last === null ? first : last + increment;
  catalogue.counters.set(id, value);
  if (id > 0) catalogue.changedCounters.add(id); // temporary tables have numbers below 0 and no row in the file
  return value;
}

export function nextIdentity(table: TableInfo, catalogue: Catalogue): bigint {
  const column = table.columns.find((each) => each.identity)!;
  const value = next(catalogue, table.id, column.identity!.seed, column.identity!.increment);
  if (value >= wholeLimit(column.type)) {
    throw new SqlError(
      8115,
      `Arithmetic overflow error converting IDENTITY to data type ${column.type.name}.`,
    );
  }
  return value;
}

/** A value that a statement gave itself, under IDENTITY_INSERT, moves the counter forward. */
export function noteIdentity(table: TableInfo, value: bigint, catalogue: Catalogue): void {
  const last = catalogue.counters.get(table.id) ?? null;
  const { increment } = table.columns.find((each) => each.identity)!.identity!;
  if (last !== null && (increment > 0n ? value <= last : value >= last)) return;
  catalogue.counters.set(table.id, value);
  if (table.id > 0) catalogue.changedCounters.add(table.id);
}

/** Gives a database's own SQLite connection the function behind NEXT VALUE FOR. */
export function registerCounters(sqlite: Sqlite.Database, catalogue: Catalogue): void {
  sqlite.function('next_value', { safeIntegers: true }, (id: unknown) => {
    const sequence = catalogue.byId(Number(id));
    if (sequence?.kind !== 'sequence') throw new SqlError(208, 'Invalid object name.');
    const value = next(catalogue, sequence.id, sequence.start, sequence.increment);
    const limit = wholeLimit(sequence.type);
    if (value >= limit || value < -limit) {
      throw new SqlError(
        11728,
        `The sequence object '${sequence.name}' has reached its minimum or maximum value. Restart the sequence object to allow new values to be generated.`,
      );
    }
    return value;
  });
}

/** Numbers given out by the transaction that is open on a database. */
const givenOut = new WeakMap<Catalogue, Set<number>>();

/**
 * Writes what statements used since the last call; every statement that takes numbers ends with it. A number is drawn
 * without waiting for anybody, so it may travel with the open transaction of another session.
 */
export function writeCounters(context: ExecutionContext, database: OpenDatabase = context.database): void {
  const { catalogue } = database;
  if (catalogue.changedCounters.size === 0) return;
  const ids = [...catalogue.changedCounters];
  catalogue.changedCounters.clear();
  writeRows(database, ids, context.database.sqlite, context.schemaOf(database));
  const known = givenOut.get(catalogue);
  if (known) {
    for (const id of ids) known.add(id);
    return;
  }
  const all = new Set(ids);
  givenOut.set(catalogue, all);
  const isOpen = afterOpenTransaction(context.database.sqlite, (committed) => {
    givenOut.delete(catalogue);
    if (!committed) writeRows(database, all, database.sqlite, 'main');
  });
  if (!isOpen) givenOut.delete(catalogue);
}

function writeRows(
  database: OpenDatabase,
  ids: Iterable<number>,
  sqlite: Sqlite.Database,
  schema: string,
): void {
  const write = counterStatement(sqlite, schema);
  for (const id of ids) {
    const last = database.catalogue.counters.get(id);
    if (last !== undefined) write.run(id, last, id);
  }
}

const statements = new WeakMap<Sqlite.Database, Map<string, Sqlite.Statement>>();

function counterStatement(sqlite: Sqlite.Database, schema: string): Sqlite.Statement {
  let known = statements.get(sqlite);
  if (!known) statements.set(sqlite, (known = new Map<string, Sqlite.Statement>()));
  let statement = known.get(schema);
  if (!statement) {
    // A table that the rollback took away takes its counter along.
    statement = sqlite.prepare(
      `insert or replace into "${schema}"."$counters" (id, last)
       select ?, ? where exists (select 1 from "${schema}"."$objects" where id = ?)`,
    );
    known.set(schema, statement);
  }
  return statement;
}

/** DBCC CHECKIDENT: a table that never held a row starts with the value itself, any other with the one after it. */
export function reseed(context: ExecutionContext, table: TableInfo, value: bigint): void {
  const database = context.findDatabase(table.database) ?? context.database;
  const { counters, changedCounters } = database.catalogue;
  const { increment } = table.columns.find((each) => each.identity)!.identity!;
  const unused = (counters.get(table.id) ?? null) === null;
  counters.set(table.id, unused ? value - increment : value);
  changedCounters.add(table.id);
  writeCounters(context, database);
}
