/** One run of a batch: what its statements work with, and the context that compiling and running see. */
import type { TableInfo } from '../check/catalogue.ts';
import type { ExecutionContext, OpenDatabase, SessionState, Variable } from '../context.ts';
import type { Owner } from '../locks.ts';
import type { Server } from '../server.ts';
import type { Transactions, Waiting } from '../transactions.ts';
import type { Statement } from '../tree/nodes.ts';
import { SqlError, type Output } from '../types.ts';
import { attach } from './server/attach.ts';

/**
 * `parts` is kept beside the context because a batch started inside this one is built from it by
 * `innerParts`.
 */
export interface Running {
  parts: ContextParts;
  server: Server;
  owner: Owner;
  transactions: Transactions;
  context: ExecutionContext;
}

export interface ContextParts {
  server: Server;
  owner: Owner;
  transactions: Transactions;
  session: SessionState;
  database: OpenDatabase;
  output: Output;
  variables: Map<string, Variable>;
  tables: Map<string, TableInfo>;
  changed: ExecutionContext['changed'];
  triggerLevel: number;
  /** @@ROWCOUNT as the statement before left it. */
  rowCount: bigint;
  /**
   * `outer` is the run that calls. The context's own `runBody` adds it, so statements pass only
   * the body and the changed rows.
   */
  runBody(body: Statement[], changed: NonNullable<ExecutionContext['changed']>, outer: Running): void;
  runText(text: string, outer: Running): Waiting;
  /** Told of every other database that a statement names: such a batch isn't kept. */
  foreign?: () => void;
}

/**
 * The context's functions refer to `running`, which is declared after it. That works because they
 * are called only once both exist.
 */
export function newRunning(parts: ContextParts): Running {
  const { server, owner, transactions, session, database } = parts;
  const context: ExecutionContext = {
    session,
    database,
    output: quietable(parts.output, session),
    variables: parts.variables,
    tables: parts.tables,
    changed: parts.changed,
    triggerLevel: parts.triggerLevel,
    rowCount: parts.rowCount,
    // A getter, so that each question sees the transaction as it is then. The answer is 0 or 1,
    // whatever the nesting.
    get transactionCount() {
      return transactions.number === 0n ? 0 : 1;
    },
    // The batch's own database is returned at once, without asking for rights. Any other is
    // reported to `foreign` before the rights are checked, so even a refused name is reported.
    findDatabase(name) {
      if (name.toLowerCase() === database.name.toLowerCase()) return database;
      parts.foreign?.();
      if (!server.databases.mayUse(session.login, name)) {
        throw new SqlError(
          916,
          `The server principal "${session.login}" is not able to access the database "${name}" under the current security context.`,
          14,
        );
      }
      return server.databases.find(name);
    },
    // How a database is called in SQLite's text: the batch's own is `main`, another is attached to
    // this connection first.
    schemaOf: (other) => (other === database ? 'main' : attach(database, other)),
    runBody: (body, changed) => parts.runBody(body, changed, running),
    // Noted twice: on the owner, that it has written at all, and in the locks, which table it was.
    // `isLong` asks the locks to keep reads of changed tables on this connection.
    markChanged(changedDatabase, table) {
      owner.written = true;
      server.locks.markChanged(owner, changedDatabase.name, table);
    },
  };
  const running: Running = { parts, server, owner, transactions, context };
  return running;
}

/** NOCOUNT takes the counts away; results stay. */
function quietable(output: Output, session: SessionState): Output {
  return {
    columns: (columns) => output.columns(columns),
    row: (values) => output.row(values),
    rows: (written) => output.rows(written),
    // NOCOUNT is looked up at each call, so a SET in the middle of a batch holds from the next
    // statement on.
    done: (count) => (session.nocount ? output.done() : output.done(count)),
    error: (error) => output.error(error),
    message: (text) => output.message(text),
  };
}

/** For a batch inside a running one: a trigger's body when `changed` is given, else a text. */
export function innerParts({ parts, context }: Running, changed: ContextParts['changed']): ContextParts {
  // Session and options are copied, so a SET inside ends with the inner batch. The output is the
  // outer one, already wrapped, and is wrapped again for the inner run: a count gets through only
  // if NOCOUNT is off in both. A trigger's body goes one level deeper, a text stays on the level
  // of its caller.
  return {
    ...parts,
    session: { ...context.session, options: new Set(context.session.options) },
    output: context.output,
    variables: new Map(),
    tables: new Map(),
    changed,
    triggerLevel: context.triggerLevel + (changed ? 1 : 0),
    rowCount: context.rowCount,
  };
}
