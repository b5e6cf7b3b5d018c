/** Signed-in connections: what the wire calls to run, begin, commit and end. */
import { nameParts } from './check/names.ts';
import type { OpenDatabase, SessionState } from './context.ts';
import { Cancelled, type Owner } from './locks.ts';
import { insideBatches, runBatch, withOwnTables } from './run/batch.ts';
import { takesTransaction } from './run/steps.ts';
import { newRunning, type ContextParts } from './run/running.ts';
import { sqliteFailure } from './run/server/failures.ts';
import { callProcedure } from './run/server/procedures.ts';
import type { Server } from './server.ts';
import { newTransactions, runToEnd } from './transactions.ts';
import { SqlError, type Output, type Parameter, type Session } from './types.ts';

/** What the driver and ODBC switch on for every connection. */
const optionsAtStart = [
  'ANSI_NULLS',
  'ANSI_PADDING',
  'ANSI_WARNINGS',
  'ARITHABORT',
  'CONCAT_NULL_YIELDS_NULL',
  'QUOTED_IDENTIFIER',
];
/** Smaller process ids belong to the system. */
const firstId = 51;

export function newSession(server: Server, login: string, database: OpenDatabase, cut: () => void): Session {
  let id = firstId;
  // Takes the lowest free id: with 51 and 53 in use, 52. Nothing is awaited before `sessions.set`
  // below, so two sign-ins can't get the same one.
  while (server.sessions.has(id)) id++;
  const owner: Owner = { id, written: false };
  const state: SessionState = {
    id,
    login,
    nocount: false,
    identityInsert: null,
    lockTimeout: -1,
    options: new Set(optionsAtStart),
    temporary: new Map(),
  };
  const transactions = newTransactions(owner, database, state, server.locks);
  let closed = false;
  let rowCount = 0n;

  // Each batch gets new variables and tables, but the same owner, transactions and database.
  // `rowCount` carries the count of the last batch into the next.
  const partsFor = (session: SessionState, output: Output): ContextParts => ({
    server,
    owner,
    transactions,
    session,
    database,
    output,
    variables: new Map(),
    tables: new Map(),
    changed: null,
    triggerLevel: 0,
    rowCount,
    ...insideBatches,
  });

  /** Errors that end the batch are told to the client, and may end its transaction. */
  function report(error: unknown, output: Output, options: ReadonlySet<string>): void {
    if (error instanceof Cancelled || closed) return;
    const failure = sqliteFailure(error, database.name);
    // What isn't an SQL failure goes on to the caller of `run` or `call`.
    if (!(failure instanceof SqlError)) throw failure;
    // Rolls back before the client hears of the error, so `transaction` is up to date by then.
    if (transactions.number !== 0n && takesTransaction(failure, options)) transactions.rollback();
    output.error(failure);
  }

  const session: Session = {
    id,
    get database() {
      return database.name;
    },
    get transaction() {
      return transactions.number;
    },

    async run(text, parameters, output) {
      // `report` needs the options in force where the error arose, so this variable moves on to
      // the inner set below.
      let { options } = state;
      try {
        if (parameters === null) {
          ({ rowCount } = await runToEnd(runBatch(text, [], partsFor(state, output))));
          return;
        }
        // With parameters the text runs on a copy of the state, so its settings end with it. The
        // spread alone would share the Set, hence the new one.
        const inner = { ...state, options: new Set(state.options) };
        options = inner.options;
        const parts = partsFor(inner, output);
        const work = withOwnTables(inner, database, () => runBatch(text, parameters, parts));
        ({ rowCount } = await runToEnd(work));
      } catch (error) {
        // A failed batch leaves no count for the next.
        rowCount = 0n;
        report(error, output, options);
      }
    },

    async call(procedure, parameters: Parameter[], output) {
      try {
        const running = newRunning(partsFor(state, output));
        const name = { at: 0, parts: nameParts(procedure) };
        return { returned: await runToEnd(callProcedure(name, parameters, running)) };
      } catch (error) {
        report(error, output, state.options);
        return { returned: -6 };
      }
    },

    async begin(fromOneMoment = false) {
      transactions.begin(fromOneMoment);
    },
    async commit() {
      transactions.commit();
    },
    async rollback() {
      transactions.rollback();
    },
    cancel() {
      // The work may be waiting for a lock or running on a reading thread, so both are told.
      server.locks.cancel(owner);
      server.threads.cancel(owner);
    },
    close() {
      if (closed) return;
      // Set before anything is cancelled, so that `report` keeps quiet about errors that the
      // ending itself causes. A second call does nothing.
      closed = true;
      server.sessions.delete(id);
      server.threads.cancel(owner);
      transactions.abandon();
    },
  };

  server.sessions.set(id, {
    id,
    database,
    // Closing comes first: if cutting the connection leads to another `close`, that one finds the
    // session already ended.
    drop() {
      session.close();
      cut();
    },
  });
  return session;
}
