/**
 * One session's way to its database: reading waits for open changes of others, writing takes the write turn, a
 * statement that fails leaves no trace, and a commit is on the disk before it is answered.
 */
import type Sqlite from 'better-sqlite3';
import type { TableInfo } from './check/catalogue.ts';
import { catalogueTable, type OpenDatabase, type Plan, type SessionState } from './context.ts';
import { Cancelled, requireGrant, type Locks, type Owner, type WaitEnd } from './locks.ts';
import { sqliteFailure } from './run/server/failures.ts';
import { SqlError } from './types.ts';

/** Work that may have to wait for other sessions. Whoever runs it awaits what it yields. */
export type Waiting<T = void> = Generator<Promise<WaitEnd>, T, WaitEnd>;

export async function runToEnd<T>(work: Waiting<T>): Promise<T> {
  let step = work.next();
  while (!step.done) {
    let end: WaitEnd;
    try {
      end = await step.value;
    } catch (error) {
      step = work.throw(error);
      continue;
    }
    step = work.next(end);
  }
  return step.value;
}

/** Of anything else than a lock. */
export function* waitFor<T>(promise: Promise<T>): Waiting<T> {
  let result: T;
  yield promise.then((value) => {
    result = value;
    return 'granted';
  });
  return result!;
}

interface Marks {
  begin: Sqlite.Statement;
  commit: Sqlite.Statement;
  rollback: Sqlite.Statement;
  save: Sqlite.Statement;
  release: Sqlite.Statement;
  undo: Sqlite.Statement;
}

const marksOf = new WeakMap<Sqlite.Database, Marks>();

function marks(sqlite: Sqlite.Database): Marks {
  let found = marksOf.get(sqlite);
  if (!found) {
    found = {
      begin: sqlite.prepare('begin'),
      commit: sqlite.prepare('commit'),
      rollback: sqlite.prepare('rollback'),
      save: sqlite.prepare('savepoint one_statement'),
      release: sqlite.prepare('release one_statement'),
      undo: sqlite.prepare('rollback to one_statement'),
    };
    marksOf.set(sqlite, found);
  }
  return found;
}

/** Temporary tables that no session uses any more; dropped when no transaction is open on their connection. */
const forsaken = new WeakMap<Sqlite.Database, string[]>();

export function forsakeTables(database: OpenDatabase, tables: Iterable<TableInfo>): void {
  const names = forsaken.get(database.sqlite) ?? [];
  for (const table of tables) names.push(table.storedAs);
  forsaken.set(database.sqlite, names);
  if (!database.sqlite.inTransaction) dropForsaken(database.sqlite);
}

function dropForsaken(sqlite: Sqlite.Database): void {
  const names = forsaken.get(sqlite);
  if (!names?.length) return;
  forsaken.delete(sqlite);
  for (const name of names) sqlite.exec(`drop table if exists temp."${name.replaceAll('"', '""')}"`);
}

/** Of the transaction that is open on a connection: what follows its end. */
const followersOf = new WeakMap<Sqlite.Database, ((committed: boolean) => void)[]>();

/** Runs after the end of the transaction that is open there, whosesoever it is. False: none is open. */
export function afterOpenTransaction(sqlite: Sqlite.Database, work: (committed: boolean) => void): boolean {
  followersOf.get(sqlite)?.push(work);
  return followersOf.has(sqlite);
}

/** What a transaction under snapshot isolation reads from. */
export interface Moment {
  /** Of the schema; null before the first read. */
  version: number | null;
  end(): void;
}

export function onlyReads(): SqlError {
  return new SqlError(102, 'Under snapshot isolation only plain queries are supported here.', 15);
}

let lastNumber = 0n;

export type Transactions = ReturnType<typeof newTransactions>;

export function newTransactions(owner: Owner, database: OpenDatabase, session: SessionState, locks: Locks) {
  const { sqlite } = database;
  let number = 0n;
  /** A SQLite transaction of this session is open. */
  let writing = false;
  let versions = new Map<OpenDatabase, number>();
  let temporary = new Map(session.temporary);
  let closed = false;
  let moment: Moment | null = null;

  function open(databases: OpenDatabase[]): void {
    for (const one of databases) if (!versions.has(one)) versions.set(one, one.catalogue.version);
    if (writing) return;
    marks(sqlite).begin.run();
    writing = true;
    followersOf.set(sqlite, []);
    temporary = new Map(session.temporary);
  }

  function close(committed: boolean): void {
    if (writing && sqlite.inTransaction) marks(sqlite).rollback.run();
    if (!committed && writing) {
      for (const [one, version] of versions) if (one.catalogue.version !== version) one.catalogue.reload();
      session.temporary.clear();
      for (const [name, table] of temporary) session.temporary.set(name, table);
    }
    const followers = (writing && followersOf.get(sqlite)) || [];
    if (writing) followersOf.delete(sqlite);
    writing = false;
    versions = new Map();
    number = 0n;
    moment?.end();
    moment = null;
    try {
      for (const follow of followers) follow(committed);
      dropForsaken(sqlite);
    } catch (error) {
      // What follows a transaction can't change how it ended: a full disk may refuse it.
      console.error(error);
    } finally {
      locks.endTransaction(owner);
    }
  }

  function commit(): void {
    if (writing) {
      try {
        marks(sqlite).commit.run();
      } catch (error) {
        close(false);
        throw sqliteFailure(error, database.name);
      }
    }
    close(true);
  }

  /** A lock may be granted in the very moment in which the session ends. */
  function resume(end: WaitEnd): void {
    if (closed) throw new Cancelled();
    requireGrant(end, owner.id);
  }

  function* takeTurns(databases: OpenDatabase[], timeout: number): Waiting {
    for (const one of databases) {
      const end = locks.takeTurn(owner, one.name, timeout);
      if (end !== 'granted') resume(yield end);
    }
  }

  return {
    get number(): bigint {
      return number;
    },
    begin(fromOneMoment = false): void {
      if (number !== 0n) return;
      number = ++lastNumber;
      if (fromOneMoment) moment = { version: null, end() {} };
    },
    /** Of a transaction under snapshot isolation. */
    get moment(): Moment | null {
      return moment;
    },
    commit,
    rollback: () => close(false),
    /** The session is gone. */
    abandon(): void {
      closed = true;
      locks.leave(owner);
      close(false);
    },

    /** The time limit is the batch's own: `sp_executesql` may have set another. */
    *read(reads: Plan['reads'], timeout: number): Waiting {
      if (reads.length === 0) return;
      // Data is read as it was, but the schema as it is.
      const awaited = moment ? [{ database: database.name, table: catalogueTable }] : reads;
      const end = locks.read(owner, awaited, timeout);
      if (end !== 'granted') resume(yield end);
    },

    /**
     * What another session's open transaction has dropped or renamed may come back: whoever misses a name waits for
     * its end and looks again.
     */
    *compiled<T>(compile: () => T, timeout: number): Waiting<T> {
      for (;;) {
        try {
          return compile();
        } catch (error) {
          const schema = { database: database.name, table: catalogueTable };
          const end = error instanceof SqlError ? locks.read(owner, [schema], timeout) : 'granted';
          if (end === 'granted') throw error;
          resume(yield end);
        }
      }
    },

    /** Takes the write turn of each database, then runs one statement at once: all of it or nothing. */
    *write(databases: OpenDatabase[], timeout: number, statement: () => void): Waiting {
      if (moment) throw onlyReads();
      try {
        yield* takeTurns(databases, timeout);
        runWhole(databases, statement);
      } catch (error) {
        if (number === 0n) locks.endTransaction(owner);
        throw error;
      }
    },

    /** Work outside SQLite's transactions while nobody else writes to the database. */
    *alone(one: OpenDatabase, timeout: number, work: () => Waiting | void): Waiting {
      try {
        yield* takeTurns([one], timeout);
        yield* work() ?? [];
      } finally {
        if (number === 0n) locks.endTransaction(owner);
      }
    },
  };

  function runWhole(databases: OpenDatabase[], statement: () => void): void {
    const single = number === 0n;
    open(databases);
    const { save, release, undo } = marks(sqlite);
    if (!single) save.run();
    const versionsBefore = new Map([...versions.keys()].map((one) => [one, one.catalogue.version]));
    const temporaryBefore = new Map(session.temporary);
    try {
      statement();
      if (!single) release.run();
      for (const one of databases) {
        if (one.catalogue.version !== versionsBefore.get(one))
          locks.markChanged(owner, one.name, catalogueTable);
      }
    } catch (error) {
      const failure = sqliteFailure(error, database.name);
      // A full disk makes SQLite take the whole transaction back.
      if (single || !sqlite.inTransaction) close(false);
      else {
        undo.run();
        release.run();
        for (const [one, version] of versionsBefore) {
          if (one.catalogue.version !== version) one.catalogue.reload();
        }
        session.temporary.clear();
        for (const [name, table] of temporaryBefore) session.temporary.set(name, table);
      }
      throw failure;
    }
    if (single) commit();
  }
}
